/**
 * Builds the sample cases and demands that the service shows, all of it at module load. A few
 * entries are written by hand, and each list is then lengthened with variants that carry a
 * person's or a shop's name in brackets. Handwritten entries come first in both exported lists, so
 * the first page holds the most varied ones. Cases point to a category by its code and to an agent
 * by its slug, so renaming either has to be done here too.
 */
export const CASE_CATEGORIES = [
  { code: 'all', name: '全部', publishable: false },
  { code: 'office', name: '办公提效', publishable: true },
  { code: 'design', name: '视觉设计', publishable: true },
  { code: 'web', name: '网页与应用', publishable: true },
  { code: 'life', name: '生活灵感', publishable: true },
]

/** Shown cases: which sold agent made them, by its slug. Pictures, unless they say otherwise. */
const CASES_BY_HAND: {
  title: string
  category: string
  agent: string
  tags: string[]
  text: string
  mediaType?: number
}[] = [
  {
    title: '四天三夜的泉州慢游',
    category: 'life',
    agent: 'travel-planner',
    tags: ['旅行', '行程'],
    text: '给出预算三千元和“不想赶路”，得到了每天只去两个地方的行程，还留了雨天备选。',
  },
  {
    title: '一页纸的季度经营简报',
    category: 'office',
    mediaType: 2,
    agent: 'sales-analyst',
    tags: ['数据', '汇报'],
    text: '上传三张门店表格，十分钟后拿到了带口径说明的结论和三条建议。',
  },
  {
    title: '咖啡馆的单页网站',
    category: 'web',
    mediaType: 3,
    agent: 'landing-page-maker',
    tags: ['网页', '咖啡'],
    text: '一句话需求，来回改了两次，最后得到一个手机上也好看的网页。',
  },
  {
    title: '读书会系列海报',
    category: 'design',
    agent: 'short-video-writer',
    tags: ['海报', '活动'],
    text: '用同一套版式做出了四期海报，放大打印依然清晰。',
  },
  {
    title: '把十二条会议记录变成一份周报',
    category: 'office',
    agent: 'weekly-report',
    tags: ['周报'],
    text: '零碎的记录按成果、风险和需要的支持重新组织，领导第一次读完了。',
  },
]

const DEMANDS_BY_HAND = [
  {
    name: '整理两百份客户反馈',
    text: '- 按问题类型归类\n- 找出提到最多的三个问题\n- 给出原话摘录',
    rewardType: 1,
    rewardAmount: 3000,
    tag: '热门',
  },
  {
    name: '制作新品发布会网页',
    text: '- 单页网站，突出报名入口\n- 手机端优先\n- 三天内完成',
    rewardType: 2,
    rewardAmount: 200,
    tag: '高预算',
  },
  {
    name: '每周自动汇总行业新闻',
    text: '- 每周一早上八点生成\n- 保留来源链接\n- 一千字以内',
    rewardType: 1,
    rewardAmount: 1200,
    tag: '紧急',
  },
]

const PEOPLE = ['阿宁', '老周', '小鹿', '程野', '苏木']
const SHOPS = ['茶饮门店', '社区书店', '户外品牌', '民宿', '花店', '健身房', '宠物医院', '舞蹈教室']

/**
 * Five handwritten cases plus five people times five copies make 30. The spread stands first so
 * that title and media type override it: the café site has media type 3 by hand and 1 in its
 * copies.
 */
export const SHOWN_CASES = [
  ...CASES_BY_HAND,
  ...PEOPLE.flatMap((name) => CASES_BY_HAND.map((one) => ({ ...one, title: `${one.title}（${name}）`, mediaType: 1 }))),
]

/**
 * Three handwritten demands plus 22 of the 8 × 3 = 24 variants make 25, so the last shop keeps
 * just its first demand. Rewards rise by 100 per shop: 3000 becomes 3100 for the first shop and
 * 3800 for the eighth. Copies lose the tag, which leaves the highlights to the handwritten three.
 */
export const SHOWN_DEMANDS = [
  ...DEMANDS_BY_HAND,
  ...SHOPS.flatMap((shop, index) =>
    DEMANDS_BY_HAND.map((one) => ({
      ...one,
      name: `${one.name}（${shop}）`,
      rewardAmount: one.rewardAmount + 100 * (index + 1),
      tag: '',
    })),
  ).slice(0, 22),
]
