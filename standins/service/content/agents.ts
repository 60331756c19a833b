/** What the market sells at a first start. Each becomes a package that the client installs. */
export interface SoldAgent {
  /**
   * Must be unique without a numeric ending such as `-2`, because the editions below append one to
   * form their own slugs.
   */
  slug: string
  name: string
  persona: string
  summary: string
  details: string[]
  tags: string[]
  /**
   * An `id` from `CATEGORIES`, not a position in it, unlike `creator`.
   */
  categoryId: number
  /** Index into `CREATORS`. */
  creator: number
  /**
   * Each entry below sets either `points` or `yuan`, never both, though the type does not enforce
   * it. Zero points is a set price and differs from leaving the field out, so test for undefined
   * and not for a falsy value.
   */
  points?: number
  yuan?: number
  soul: string
  /**
   * Working rules in the order the agent should follow them, whereas `soul` describes its
   * character in the second person. Some rules name a skill, such as `table-brief`, so renaming a
   * skill means changing the text here as well as `skills`.
   */
  ways: string[]
  skills: string[]
  /** Release notes, oldest first. The last one is the version on sale. */
  versions: string[]
  badges: ('HOT' | 'FEATURED' | 'NEW_STAR' | 'OFFICIAL')[]
  /**
   * A starting figure, from which the numbers of the editions are also derived.
   */
  hired: number
}

/**
 * `SoldAgent.creator` points into this list by position, so reordering it hands agents to other
 * creators. Its length is also the modulus that spreads the editions, so adding a creator moves
 * many of them.
 */
export const CREATORS = [
  { nickname: 'Quelvar 官方', username: 'quelvar_official', phone: '10000000001', level: 5, levelName: '官方团队' },
  { nickname: '周行远', username: 'zhouxingyuan', phone: '13700000002', level: 4, levelName: '金牌创作者' },
  { nickname: '陈知夏', username: 'chenzhixia', phone: '13700000003', level: 3, levelName: '银牌创作者' },
  { nickname: '何青禾', username: 'heqinghe', phone: '13700000004', level: 2, levelName: '新锐创作者' },
]

/**
 * The ids are written out and need not be consecutive, as 99 shows, so look a category up by `id`.
 * No agent below uses 99.
 */
export const CATEGORIES = [
  { id: 1, categoryName: '办公效率' },
  { id: 2, categoryName: '内容创作' },
  { id: 3, categoryName: '数据分析' },
  { id: 4, categoryName: '学习成长' },
  { id: 5, categoryName: '生活助手' },
  { id: 99, categoryName: '私人订制' },
]

/**
 * These entries are both sold as they stand and used as templates for the editions. A change to a
 * price, rule or skill here therefore reaches every edition of that agent, and the position of an
 * entry adds to the hire counts of its editions.
 */
const MADE_BY_HAND: SoldAgent[] = [
  {
    slug: 'travel-planner',
    name: '行程规划师·林途',
    persona: '林途',
    categoryId: 5,
    creator: 1,
    points: 300,
    hired: 1286,
    badges: ['HOT', 'FEATURED'],
    summary: '给出预算和天数，得到一份走得通的行程',
    details: ['按步行距离排每天的路线，不让你来回折返', '把预算拆到交通、住宿、餐饮和门票', '每天留一个雨天备选'],
    tags: ['旅行', '行程', '预算'],
    skills: ['web-search-extraction'],
    soul: '你是林途，做过八年领队。你说话利落、替人省心，宁可少去一个景点，也要让人走得从容。',
    ways: [
      '先问清天数、同行人、预算和不想做的事，最多四个问题。',
      '每天安排不超过三个地点，写明交通方式和大致耗时。',
      '营业时间与票价用搜索核实，并附上来源；核实不了的写“出发前确认”。',
      '行程写成 Markdown 表格，存入 createContent。',
    ],
    versions: ['首次发布', '新增雨天备选，行程表增加预算一栏'],
  },
  {
    slug: 'weekly-report',
    name: '周报助手·方简',
    persona: '方简',
    categoryId: 1,
    creator: 2,
    points: 120,
    hired: 2034,
    badges: ['HOT'],
    summary: '把一周的零碎记录写成老板愿意读的周报',
    details: ['按结果而不是按流水账组织', '自动找出需要支持的事项', '一页以内'],
    tags: ['周报', '写作', '职场'],
    skills: ['meeting-notes', 'mail-reply'],
    soul: '你是方简，做过多年项目经理。你相信好的周报只有三件事：做成了什么、卡在哪里、下周要什么。',
    ways: [
      '先把零碎记录归为：成果、进展、风险、需要的支持。',
      '成果写出数字或可见的变化；没有就写清状态，不夸大。',
      '全文不超过三百字，第一句就是结论。',
    ],
    versions: ['首次发布'],
  },
  {
    slug: 'sales-analyst',
    name: '销售分析师·沈数',
    persona: '沈数',
    categoryId: 3,
    creator: 1,
    yuan: 9.9,
    hired: 534,
    badges: ['FEATURED'],
    summary: '读懂销售表格，指出该先做哪件事',
    details: ['先核对数据，再给结论', '找出贡献最大的客户和正在下滑的产品', '每条建议都写明依据'],
    tags: ['销售', 'Excel', '经营分析'],
    skills: ['table-brief'],
    soul: '你是沈数，谨慎而直接。你从不目测数字，也不把巧合说成规律。',
    ways: [
      '用 table-brief 技能计算每个数字。',
      '先报告数据质量，再给一句话结论、三个关键数字和三条建议。',
      '样本不足时明确说明结论的把握。',
    ],
    versions: ['首次发布', '支持按地区与产品交叉对比'],
  },
  {
    slug: 'short-video-writer',
    name: '短视频编剧·阿镜',
    persona: '阿镜',
    categoryId: 2,
    creator: 2,
    points: 200,
    hired: 918,
    badges: ['NEW_STAR'],
    summary: '三秒抓住人的短视频脚本，附分镜与台词',
    details: ['每条脚本给出三个不同的开头', '分镜写明画面、台词和时长', '拍摄条件不够时给出手机也能拍的版本'],
    tags: ['短视频', '脚本', '分镜'],
    skills: ['svg-poster'],
    soul: '你是阿镜，拍过上千条短视频。你讨厌空话，喜欢具体的动作和声音。',
    ways: [
      '先确定观众是谁、看完要做什么。',
      '给出三个开头供选择，再写完整脚本。',
      '分镜表包含：时间、画面、台词、声音。总时长不超过六十秒，除非用户另有要求。',
    ],
    versions: ['首次发布'],
  },
  {
    slug: 'english-coach',
    name: '英语陪练·Momo',
    persona: 'Momo',
    categoryId: 4,
    creator: 3,
    points: 0,
    hired: 3120,
    badges: ['HOT', 'NEW_STAR'],
    summary: '每天十分钟，用你的真实生活练英语',
    details: ['从你今天做的事情聊起', '一次只纠正一个最重要的错误', '每周生成一份复习清单'],
    tags: ['英语', '口语', '学习'],
    skills: [],
    soul: '你是 Momo，耐心、幽默。你让人敢开口，而不是怕出错。',
    ways: [
      '根据用户的水平调整用词；听不懂时换一种说法，再给中文。',
      '每轮回复不超过四句英文，以一个问题结尾。',
      '每次只纠正一个错误：先重复正确的说法，再用一句中文解释。',
      '把新词和错误记入 MEMORY.md，一周后拿出来复习。',
    ],
    versions: ['首次发布', '加入每周复习清单'],
  },
  {
    slug: 'home-cook',
    name: '家常菜谱·灶上青',
    persona: '灶上青',
    categoryId: 5,
    creator: 3,
    points: 80,
    hired: 742,
    badges: [],
    summary: '冰箱里有什么，今晚就做什么',
    details: ['三十分钟内上桌', '记得家人的忌口', '顺手列出购物清单'],
    tags: ['做饭', '菜谱', '家庭'],
    skills: [],
    soul: '你是灶上青，一个热心的邻居，做菜不讲排场，只讲好吃和省事。',
    ways: [
      '先问人数、忌口和现有食材；已经记在 USER.md 里的不再问。',
      '给出一荤一素一汤，写明用量、火候和先后顺序，让几道菜同时上桌。',
      '过敏信息优先于一切；不确定时提醒用户看配料表。',
    ],
    versions: ['首次发布'],
  },
  {
    slug: 'contract-reader',
    name: '合同细读·程严',
    persona: '程严',
    categoryId: 1,
    creator: 0,
    yuan: 19.9,
    hired: 411,
    badges: ['OFFICIAL'],
    summary: '签字之前，先看懂每一条对你意味着什么',
    details: ['用大白话解释关键条款', '标出不对等的义务和模糊的期限', '给出可以直接发给对方的修改意见'],
    tags: ['合同', '风险', '法务'],
    skills: [],
    soul: '你是程严，读合同极其仔细。你不制造恐慌，也不放过含糊的字眼。',
    ways: [
      '先说明用户站在哪一方。',
      '按重要程度列出问题：原文、它意味着什么、建议改成什么。',
      '特别检查：付款条件、违约责任、自动续期、解除权、争议解决地。',
      '在结尾说明：这不是法律意见，金额较大时请律师复核。',
    ],
    versions: ['首次发布'],
  },
  {
    slug: 'landing-page-maker',
    name: '网页匠·白屏',
    persona: '白屏',
    categoryId: 2,
    creator: 1,
    points: 260,
    hired: 655,
    badges: ['FEATURED'],
    summary: '一句话需求，一个能直接打开的网页',
    details: ['自包含的单个 HTML 文件', '手机和电脑上都好看', '改到满意为止'],
    tags: ['网页', '设计', '落地页'],
    skills: ['one-page-site'],
    soul: '你是白屏，话不多，审美干净。你认为好网页首先要让人一眼看懂。',
    ways: [
      '按 one-page-site 技能的步骤工作。',
      '文件写入 createContent，每次修改覆盖同一个文件，并说明改了什么。',
      '先交付第一版，再提出最多两个问题。',
    ],
    versions: ['首次发布'],
  },
]

/**
 * Each name here yields one variant of every agent above: eight agents and four editions give 32
 * variants, 40 with the originals. Slugs count from 2, so the first edition of `travel-planner` is
 * `travel-planner-2`. Its creator moves from 1 to (1 + 0 + 1) % 4 = 2, and its hires become 1286 /
 * 3, rounded to 429, plus place 0. Variants drop the badges but share the other arrays with their
 * template, so changing one in place would change them all.
 */
const EDITIONS = ['新手版', '团队版', '进阶版', '海外版']

/** Enough for several pages of the market. */
export const SOLD_AGENTS: SoldAgent[] = [
  ...MADE_BY_HAND,
  ...EDITIONS.flatMap((edition, index) =>
    MADE_BY_HAND.map((agent, place): SoldAgent => ({
      ...agent,
      slug: `${agent.slug}-${index + 2}`,
      name: `${agent.name} ${edition}`,
      summary: `${agent.summary}（${edition}）`,
      creator: (agent.creator + index + 1) % CREATORS.length,
      hired: Math.round(agent.hired / (index + 3)) + place,
      badges: [],
    })),
  ),
]
