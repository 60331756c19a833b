export interface NoticeItem {
  id: string
  title: string
  /** Pieces of one paragraph; an emphasized one stands in a list of its own. */
  segments: ReadonlyArray<string | readonly [emphasized: string]>
  bullets?: readonly string[]
  tags?: readonly string[]
}

/** What everybody confirms before they begin, one after the other. A change of meaning needs a new content version. */
export const USAGE_NOTICE_ITEMS: readonly NoticeItem[] = [
  {
    id: 'legal-compliance',
    title: '合法合规使用',
    segments: ['本产品不得用于', ['违法或违规'], '用途，例如编写游戏外挂、生成淫秽或有害内容、非法获取他人信息。'],
  },
  {
    id: 'platform-detection',
    title: '平台检测风险',
    segments: ['部分平台会进行', [' AI 行为检测'], '，批量自动化操作可能导致账号被封禁。'],
    tags: ['抖音', '小红书', '淘宝', 'B站', '微博'],
  },
  {
    id: 'generated-content-copyright',
    title: 'AI 生成内容版权',
    segments: ['使用 Seedance 等工具生成的视频如', ['侵犯肖像权或著作权'], '，法律责任', ['由用户本人承担'], '。'],
  },
  {
    id: 'hallucination-and-configuration',
    title: 'AI 幻觉与系统风险',
    segments: [
      '大模型存在',
      ['幻觉风险'],
      '，可能给出看似合理却错误的结果。请不要让智能体执行以下操作，否则可能造成',
      ['系统异常、软件损坏或数据丢失'],
      '：',
    ],
    bullets: [
      '修改本软件的配置文件或系统设置',
      '移动或更改本软件的安装目录',
      '读取、写入或更改 C 盘（系统盘）中的数据',
    ],
  },
  {
    id: 'community-content',
    title: '社区内容规范',
    segments: [
      '发布的帖子和上传的智能体须遵守平台规则，禁止',
      ['违法、虚假或侵权'],
      '内容，以及扰乱社区秩序的内容。违规账号会被限制使用或封禁。',
    ],
  },
  {
    id: 'points-consumption',
    title: '积分消耗规则',
    segments: [
      'AI 生成图片和视频带有',
      ['概率性'],
      '，就像抽卡，不能保证一次就得到想要的结果。每次生成都会',
      ['消耗真实算力'],
      '，所用积分',
      ['不予退还'],
      '。活动赠送的积分有',
      ['有效期'],
      '，到期后自动失效。',
    ],
  },
  {
    id: 'numeric-calculation',
    title: '数字计算',
    segments: [
      'AI 在数字计算中同样可能出现',
      ['幻觉或错误'],
      '。涉及',
      ['真实金额、账目或关键数据'],
      '时，建议再核对一遍。',
    ],
  },
]
