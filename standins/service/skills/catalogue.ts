import { existsSync } from 'node:fs'
import path from 'node:path'
import { archive, readFiles, type Files } from '../content/archive.ts'
import type { World } from '../core/world.ts'
import { INSTRUCTION_SKILLS, writeInstructions } from './instructions.ts'

export interface Skill {
  id: number
  slug: string
  title: string
  description: string
  intro: string
  points: string[]
  prompt: string
  type: string
  badge: string
  version: string
  capabilityCodes: string[]
  isComing?: boolean
}

const FOLDER = path.join(import.meta.dirname, '../content/skills')

export const SKILL_TYPES = [
  { id: 1, name: '办公效率', description: '文档、表格、会议与邮件' },
  { id: 2, name: '内容生成', description: '写作、配图与页面' },
  { id: 3, name: '数据分析', description: '读懂表格与数字' },
  { id: 4, name: '信息检索', description: '搜索、抽取与整理资料' },
]

/** The catalogue. Packages with files of their own are folders of `content/skills` named by the slug. */
export const SKILLS: Skill[] = [
  {
    id: 101,
    slug: 'web-search-extraction',
    title: '网页搜索与抽取',
    type: '信息检索',
    badge: '官方推荐',
    version: '1.2.0',
    capabilityCodes: [],
    description: '搜索网页，并把页面正文抽取成干净的文字',
    intro: '用一条命令搜索网页、读取正文，保留原始标题与链接，方便在报告里引用。',
    points: ['返回标题、链接和摘要', '把页面正文转成 Markdown', '不需要任何密钥'],
    prompt: '帮我查一下最近关于电动自行车新国标的消息，并列出来源',
  },
  {
    id: 102,
    slug: 'skills-search',
    title: '技能搜索',
    type: '信息检索',
    badge: '官方推荐',
    version: '1.1.0',
    capabilityCodes: [],
    description: '在技能市场里按关键词查找可以安装的技能',
    intro: '当现有技能做不到时，先用一个关键词在技能市场里找一找。',
    points: ['一次搜索一个概念', '结果可直接安装', '支持 JSON 输出'],
    prompt: '看看有没有能做海报的技能',
  },
  {
    id: 103,
    slug: 'meeting-notes',
    title: '会议纪要',
    type: '办公效率',
    badge: '精选技能',
    version: '1.0.2',
    capabilityCodes: [],
    description: '把零散的会议记录整理成决议、待办和风险',
    intro: '贴上聊天记录或速记，得到一份能直接发出去的纪要：谁在什么时间之前做什么，一目了然。',
    points: ['区分决议、待办与未决问题', '每条待办都有负责人和期限', '缺少的信息会标出来，不会编造'],
    prompt: '把下面的会议记录整理成纪要',
  },
  {
    id: 104,
    slug: 'table-brief',
    title: '表格简报',
    type: '数据分析',
    badge: '精选技能',
    version: '1.0.1',
    capabilityCodes: [],
    description: '读一份 CSV 表格，给出关键数字、异常和结论',
    intro: '先核对数据，再说结论：行数、缺失、异常值、分组对比，一页读完。',
    points: ['自带统计脚本，数字不靠猜', '标出缺失和异常', '给出三条可执行的建议'],
    prompt: '分析工作区里的 销售.csv，写一页简报',
  },
  {
    id: 105,
    slug: 'one-page-site',
    title: '单页网站',
    type: '内容生成',
    badge: '三方技能',
    version: '1.0.0',
    capabilityCodes: [],
    description: '把一段介绍做成可以直接打开的单页网站',
    intro: '产出一个自包含的 HTML 文件，手机和电脑上都好看。',
    points: ['一个文件，双击即开', '自动适配手机', '深色与浅色两种外观'],
    prompt: '为我的咖啡馆做一个单页网站',
  },
  {
    id: 106,
    slug: 'svg-poster',
    title: '矢量海报',
    type: '内容生成',
    badge: '三方技能',
    version: '1.0.0',
    capabilityCodes: ['image_generation'],
    description: '用 SVG 画活动海报和社交配图',
    intro: '不依赖图片模型：用清晰的版式和几何图形画出可以无限放大的海报。',
    points: ['三种常用尺寸', '文字不会变形', '随时可以改'],
    prompt: '为周六的读书会画一张海报',
  },
  {
    id: 107,
    slug: 'mail-reply',
    title: '邮件回复',
    type: '办公效率',
    badge: '三方技能',
    version: '1.0.0',
    capabilityCodes: [],
    description: '按你想要的语气起草得体的邮件回复',
    intro: '先弄清对方要什么，再写不啰嗦的回复。',
    points: ['给出简短和正式两版', '不替你承诺日期与价格', '中英文均可'],
    prompt: '帮我婉拒这封合作邮件',
  },
  {
    id: 108,
    slug: 'lesson-tune',
    title: '童谣作曲',
    type: '内容生成',
    badge: '三方技能',
    version: '0.9.0',
    capabilityCodes: ['music_generation'],
    description: '为孩子写一段简谱旋律，并导出可播放的 WAV',
    intro: '写歌词、配简谱，再用自带脚本合成一段可以播放的旋律。',
    points: ['简谱一看就会', '本机合成，不用联网', '可以调整速度'],
    prompt: '写一首关于刷牙的童谣',
  },
  ...INSTRUCTION_SKILLS,
]

export const RECOMMENDED = ['web-search-extraction', 'skills-search', 'meeting-notes', 'table-brief']

/** A skill's files. The search asks this service, so it learns the address of this run. */
export function skillFiles(world: World, slug: string, prefix = `${slug}/`): Files {
  const folder = path.join(FOLDER, slug)
  const known = SKILLS.find((skill) => skill.slug === slug)
  if (!existsSync(folder))
    return known ? { [`${prefix}SKILL.md`]: writeInstructions({ ...known, ...world.script.skills[slug] }) } : {}
  const files = readFiles(folder, prefix)
  if (slug === 'skills-search') {
    files[`${prefix}env.json`] = `${JSON.stringify({ API_KEY: '', SERVICE_URL: world.apiUrl }, null, 2)}\n`
  }
  return files
}

export const skillPackage = (world: World, slug: string): Promise<Buffer> => archive(skillFiles(world, slug))

export function recommendedPackage(world: World): Promise<Buffer> {
  return archive(
    Object.assign({}, ...RECOMMENDED.map((slug) => skillFiles(world, slug, `recomendSkills/${slug}/`))) as Files,
  )
}

export function describeSkill(world: World, skill: Skill) {
  const { type: typeName, isComing, ...fields } = { ...skill, ...world.script.skills[skill.slug] }
  const sign = encodeURIComponent([...skill.title][0] ?? '')
  return {
    ...fields,
    typeName,
    typeId: SKILL_TYPES.find(({ name }) => name === typeName)?.id,
    logo: `${world.filesUrl}/static/skills/${skill.slug}.svg?t=${sign}`,
    packageUrl: isComing ? '' : `${world.filesUrl}/packages/skills/${skill.slug}.zip`,
  }
}
