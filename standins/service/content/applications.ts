/** Outside web applications of the market. Each has a page in `content/apps`. */
export interface SoldApplication {
  id: number
  /**
   * Names the page to open and is not unique: every edition keeps the page of the application it
   * is derived from, so only `id` tells them apart.
   */
  page: string
  name: string
  category: string
  summary: string
  introduction: string
  /**
   * Pairs of a short title and its explanation, in that order.
   */
  features: [string, string][]
  security: string[]
  price: number
  /**
   * Zero in the free entries below; the paid one combines a price of 9.9 with 30 days and 3 trial
   * days.
   */
  days: number
  trialDays: number
  supplier: string
  users: number
}

export const APPLICATION_CATEGORIES = [
  { code: 'efficiency', label: '效率工具' },
  { code: 'creative', label: '创意设计' },
  { code: 'life', label: '生活记录' },
]

/**
 * The number of entries is the step between editions in the id formula, so adding one renumbers
 * the editions and needs a first edition id above the new entry's.
 */
const MADE_BY_HAND: SoldApplication[] = [
  {
    id: 501,
    page: 'focus',
    name: '专注时钟',
    category: 'efficiency',
    price: 0,
    days: 0,
    trialDays: 0,
    supplier: '晨光软件',
    users: 18_420,
    summary: '二十五分钟专注，五分钟休息',
    introduction: '一个安静的番茄钟：开始、专注、休息，今天完成了几轮一目了然。',
    features: [
      ['一键开始', '没有多余的设置'],
      ['今日轮数', '记录保存在应用里'],
      ['温和提醒', '到点时页面轻轻变色'],
    ],
    security: ['不读取本机文件', '数据只保存在本机'],
  },
  {
    id: 502,
    page: 'board',
    name: '随手白板',
    category: 'creative',
    price: 9.9,
    days: 30,
    trialDays: 3,
    supplier: '方寸工作室',
    users: 7311,
    summary: '打开就能画的白板',
    introduction: '讨论问题时，画出来往往比说清楚更快。支持鼠标、触控和导出图片。',
    features: [
      ['五种颜色', '深浅背景都清楚'],
      ['撤销', '画错一笔也不怕'],
      ['导出图片', '保存为 PNG'],
    ],
    security: ['不上传你画的内容'],
  },
  {
    id: 503,
    page: 'diary',
    name: '三行日记',
    category: 'life',
    price: 0,
    days: 0,
    trialDays: 0,
    supplier: '晨光软件',
    users: 5120,
    summary: '每天三行，记住这一天',
    introduction: '一件做成的事、一件感谢的事、一件明天要做的事。',
    features: [
      ['每天三行', '两分钟写完'],
      ['按日期回看', '最近的在最前面'],
    ],
    security: ['日记只保存在本机'],
  },
]

/**
 * Seven editions of three applications take the ids 504 to 524: the last is 504 + 6 * 3 + 2. The
 * id 599 is written by hand after them, so the generated range must stay below it. User counts
 * shrink with each edition, from 18,420 to 9,210 in the first.
 */
const EDITIONS = ['儿童版', '团队版', '极简版', '夜间版', '大字版', '假日版', '校园版']

export const APPLICATIONS: SoldApplication[] = [
  ...MADE_BY_HAND,
  ...EDITIONS.flatMap((edition, index) =>
    MADE_BY_HAND.map((app, place): SoldApplication => ({
      ...app,
      id: 504 + index * MADE_BY_HAND.length + place,
      name: `${app.name} ${edition}`,
      users: Math.round(app.users / (index + 2)),
    })),
  ),
  {
    id: 599,
    page: 'limits',
    name: '边界自检',
    category: 'efficiency',
    price: 0,
    days: 0,
    trialDays: 0,
    supplier: '方寸工作室',
    users: 96,
    summary: '看看一个应用在这里碰得到什么',
    introduction: '它会试着越过应用的边界，并把每一次尝试的结果写下来。',
    features: [['七次尝试', '位置、文件、桥接、网关、窗口、下载']],
    security: ['结果只显示在页面上'],
  },
]
