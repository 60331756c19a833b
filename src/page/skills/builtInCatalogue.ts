/** Three skills for a build without the maker's service, with the same searching and paging as there. */
import { resolveBuiltInSkillPackageUrl } from '../launcher/buildValues.ts'
import { normalizeSkillItem } from './catalogueRecords.ts'
import type { CatalogueSkill } from './slices.ts'

/**
 * Expects values that the caller has already trimmed and given defaults. An empty string switches
 * its filter off.
 */
export interface BuiltInQuery {
  keyword: string
  typeName: string
  capabilityCode: string
  unclassified: boolean
  pageNum: number
  pageSize: number
  installedIds: readonly unknown[]
}

/** One letter on a coloured tile, as an image address. */
function buildLogoDataUrl(label: string, background: string, foreground = '#f8fafc'): string {
  // Escaping keeps the label from being read as SVG markup. The encoding of the whole picture is
  // needed as well, because the '#' of a colour would otherwise start the address's fragment:
  // '#2457FF' becomes '%232457FF'.
  const sign = label.replace(/[&<>]/g, (mark) => `&#${mark.charCodeAt(0)};`)
  return `data:image/svg+xml;charset=UTF-8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="96" viewBox="0 0 96 96" fill="none"><rect width="96" height="96" rx="28" fill="${background}"/>` +
      `<text x="48" y="54" text-anchor="middle" font-family="PingFang SC, SF Pro Display, Arial" font-size="34" font-weight="700" fill="${foreground}">${sign}</text></svg>`,
  )}`
}

/**
 * Builds new records on each call and passes them through the same normalizer as the service's
 * records, so callers need not tell the two sources apart.
 */
export const listBuiltInSkills = (): CatalogueSkill[] =>
  [
    {
      id: 1,
      typeId: 1,
      typeName: '内容生成',
      slug: 'image-gen',
      title: '文生图',
      logo: buildLogoDataUrl('图', '#2457FF'),
      badge: '官方推荐',
      packageUrl: resolveBuiltInSkillPackageUrl(),
      description: '把一段文字描述变成图片',
      intro: '说出画面里有什么、是什么风格，得到可以直接使用的配图。',
      points: ['描述主体、场景和光线', '写明用途和尺寸', '不满意时只说要改的地方'],
      prompt: '画一张雨后老街的插画，暖色灯光，横版',
    },
    {
      id: 2,
      typeId: 2,
      typeName: '办公效率',
      slug: 'ppt-outline',
      title: 'PPT 大纲',
      logo: buildLogoDataUrl('纲', '#14B8A6'),
      badge: '即将上线',
      description: '从主题和听众生成演示文稿的大纲',
      intro: '给出每一页的标题、要点和讲述顺序。',
      points: ['说明听众是谁', '给出时长和页数', '附上必须出现的数据'],
      prompt: '为新品发布会准备一份十页的 PPT 大纲',
    },
    {
      id: 3,
      typeId: 3,
      typeName: '数据分析',
      slug: 'data-brief',
      title: '数据简报',
      logo: buildLogoDataUrl('数', '#F97316'),
      badge: '精选技能',
      description: '把一张表格写成一页简报',
      intro: '先说结论，再列出关键数字和异常。',
      points: ['上传表格或贴上数据', '说明最关心的指标', '需要对比时给出上期数据'],
      prompt: '用这张销售表写一份本周简报',
    },
  ].map(normalizeSkillItem)

export function queryBuiltInSkills({
  keyword,
  typeName,
  capabilityCode,
  unclassified,
  pageNum,
  pageSize,
  installedIds,
}: BuiltInQuery) {
  // An empty keyword keeps every skill, since any text includes the empty string.
  const wanted = keyword.toLowerCase()
  // Installed skills come first, in the order of `installedIds`; the others share the rank after
  // them and keep their listed order because sorting is stable. With [3] the ranks of skills 1, 2
  // and 3 are 1, 1 and 0, which gives 3, 1, 2.
  const rankOf = ({ id }: CatalogueSkill) =>
    installedIds.includes(Number(id)) ? installedIds.indexOf(Number(id)) : installedIds.length
  const found = listBuiltInSkills()
    .filter((skill) => {
      // A skill without codes fails any `capabilityCode` filter and is the only kind that
      // `unclassified` lets through.
      const codes = skill.capabilityCodes ?? []
      const words = [skill.slug, skill.title, skill.summary, skill.description, skill.intro].join(' ').toLowerCase()
      return (
        words.includes(wanted) &&
        (!typeName || skill.typeName === typeName) &&
        (!capabilityCode || codes.includes(capabilityCode)) &&
        !(unclassified && codes.length > 0)
      )
    })
    .sort((one, other) => rankOf(one) - rankOf(other))
  // Page numbers below 1 count as the first page. Page 2 with a size of 24 starts at 24, so three
  // matches give no records, a total of 3 and no further page.
  const start = Math.max(pageNum - 1, 0) * pageSize
  const records = found.slice(start, start + pageSize)
  return {
    records,
    total: found.length,
    pageNum,
    pageSize,
    hasMore: start + records.length < found.length,
    capabilitySummary: null,
  }
}
