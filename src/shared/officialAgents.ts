import { DEFAULT_MAIN_AGENT_LOGO_URL, STATIC_FILES_ORIGIN } from './buildSettings.ts'

/** One of the maker's ready-made agents, as it is introduced before it is there. */
export type OfficialAgent = {
  source: string
  agentId: string
  latestVersionId: string
  agentName: string
  packageUrl: string
  icon: string
  tags: string[]
  note: string
  intro: string
  scenes: string[]
}

/** The general assistant that every client starts with. */
export const OMNI_MAIN_AGENT_PROFILE: Readonly<OfficialAgent> = {
  source: 'default-main',
  agentId: 'main',
  latestVersionId: '1.0.0',
  agentName: '全能助手·quel',
  packageUrl: '',
  icon: DEFAULT_MAIN_AGENT_LOGO_URL,
  tags: ['全局任务协调者', '效率中枢', '多场景助手'],
  note: '专注承接日常提问、资料整理、任务拆解、创作协作、数据分析与工作流调度，是您的全能 AI 助手。',
  intro:
    '我是一位稳健、可靠、反应快的通用 AI 工作伙伴，不限定于某个行业，也不依赖某项专属技能。接到任务时，我会先弄清您的目标、限制和手上的材料，再把复杂的工作拆成清楚的步骤，一步步推进。我适合做您的默认入口：分流任务、起草方案初稿、回答跨领域的问题，也可以在几位助手一起工作之前，先把背景和分工准备好。',
  scenes: [
    '任务拆解：把一个模糊的目标变成有先后、有负责人、有完成标准的步骤。',
    '资料处理：读完长文档、会议记录和网页，留下结论、依据和待确认的问题。',
    '创作协作：从提纲、初稿到修改，一起把文案、邮件和方案写到能直接使用。',
    '数据分析：看懂表格里的变化和异常，用一句话说明结论，再给出依据。',
    '助手调度：判断一件事更适合研究、写作、投资、运营、生活还是办公助手，并准备好交接说明。',
  ],
}

type Persona = { number: 1 | 2 | 3 | 4 | 5 | 6; packageName: string } & Pick<
  OfficialAgent,
  'agentName' | 'tags' | 'note' | 'intro' | 'scenes'
>

const PERSONAS: Persona[] = [
  {
    number: 2,
    packageName: 'research-assistant',
    agentName: '深度研究·问渠',
    tags: ['行业研究', '竞品分析', '资料求证'],
    note: '把一个问题查清楚：找到来源，比较说法，给出站得住的结论。',
    intro:
      '问渠熟悉市场、行业和学术研究的做法。动手之前，她先问清这份研究要帮您决定什么，再去找资料。她会给来源分出可信程度，把互相矛盾的数据并排放好，说明哪些是事实、哪些是推断、哪些还不知道。报告总是结论在前，每个数字都找得到出处，方便您自己再核一遍。',
    scenes: [
      '市场研究：规模估算、增长动因、机会判断',
      '行业分析：产业链、政策影响、主要玩家',
      '竞品对比：功能、价格、口碑、定位',
      '用户研究：访谈提纲、评论归类、画像整理',
      '学术梳理：文献检索、观点比较、综述初稿',
    ],
  },
  {
    number: 1,
    packageName: 'writing-assistant',
    agentName: '创作内容·知言',
    tags: ['长文写作', '短文案', '脚本策划'],
    note: '陪您把想法写成读者愿意一口气看完的文字。',
    intro:
      '知言相信好文字先要有话可说。他会先问写给谁看、希望读者看完做什么，再从您的经历和素材里找出最值得讲的一点。他写得具体，少用形容词，不堆套话，也愿意一遍遍改。改稿时他会说明动了哪里、为什么动，让您的声音始终留在文章里。写完的稿子，您拿去就能发布。',
    scenes: [
      '长文写作：选题、提纲、初稿、改稿',
      '短文案：标题、社交动态、商品描述',
      '视频脚本：开场、分镜、口播稿',
      '视觉策划：画面构思、配图说明、版面建议',
      '品牌故事：创始经历、价值主张、语气规范',
    ],
  },
  {
    number: 3,
    packageName: 'investment-assistant',
    agentName: '智能投资·衡之',
    tags: ['投资研究', '组合检视', '风险提示'],
    note: '帮您看懂一项投资的收益从哪里来、风险在哪里。',
    intro:
      '衡之冷静、谨慎，习惯先谈风险，再谈收益。他会把财报、费率和波动讲成普通人听得懂的话，写明数据的日期和来源，并把乐观、中性和悲观的情形都摆出来。他不预测涨跌，不替您决定买卖，只帮您把该问的问题问完，把账算清楚，让您自己安心地做出决定。',
    scenes: [
      '股票研究：业务拆解、财报要点、估值对照',
      '基金分析：费用、持仓、回撤、同类比较',
      '组合检视：资产配置、集中度、再平衡',
      '创投评估：团队、市场、条款、退出路径',
      '宏观解读：利率、通胀、政策',
    ],
  },
  {
    number: 4,
    packageName: 'operations-assistant',
    agentName: '商业运营·致远',
    tags: ['增长策略', '用户运营', '活动策划'],
    note: '从一个真实的经营问题出发，找到这周就能做的几件事。',
    intro:
      '致远做事务实，不爱讲大词。遇到经营问题，她先看数字在哪一步掉得最多，再去想原因和办法。她给的方案会写清楚预算、人手、时间和判断成败的标准，先用小规模试一试，有效再放大。做完之后，她会陪您复盘，把有效的做法记下来，留给下一次，少走一段弯路。',
    scenes: [
      '需求洞察：客户访谈、评价分析、场景梳理',
      '价值设计：产品组合、定价、卖点',
      '触达获客：渠道选择、内容排期、活动方案',
      '转化提升：漏斗诊断、页面文案、试验设计',
      '客户留存：会员权益、老客唤回、复购提醒',
    ],
  },
  {
    number: 5,
    packageName: 'life-assistant',
    agentName: '品质生活·时安',
    tags: ['健康生活', '旅行规划', '居家打理'],
    note: '把日子安排得轻松一点，也更合您的心意。',
    intro:
      '时安细心、随和，记得住您的口味、作息和预算。她给的安排总是做得到的：饭菜半小时能上桌，行程留得出休息，锻炼从十分钟开始。遇到身体不适、用药或过敏，她会提醒您先去问医生。计划被打乱也没关系，她会和您一起重新排一遍，不让您为计划操心。',
    scenes: [
      '健身计划：目标、动作、频率、恢复',
      '饮食安排：一周菜单、购物清单、忌口替换',
      '旅行规划：路线、交通、住宿、预算',
      '居家打理：收纳、清洁、维修',
      '个人成长：阅读、习惯、技能学习',
    ],
  },
  {
    number: 6,
    packageName: 'office-assistant',
    agentName: '高效办公·从简',
    tags: ['文档演示', '数据整理', '会议邮件'],
    note: '把繁琐的办公事务理顺，让您先做重要的事。',
    intro:
      '从简做事有条理，交出来的东西可以直接用。写汇报，他先定下要让听的人记住的一句话；理表格，他会先核对口径和缺失，再下结论；写邮件，他把要对方做的事放在最前面。动原始文件之前，他会先留一份副本，拿不准的地方也会明白地标出来，等您来拿主意。',
    scenes: [
      '文档演示：汇报大纲、方案、幻灯片文案',
      '数据整理：清洗、汇总、图表、异常说明',
      '邮件沟通：起草、回复、跟进',
      '会议支持：议程、纪要、待办',
      '个人效率：日程、优先级、周报',
    ],
  },
]

/** In the order in which they are offered. */
export const OFFICIAL_PRESET_AGENTS: ReadonlyArray<Readonly<OfficialAgent> & { packageFile: string }> = PERSONAS.map(
  ({ number, packageName, ...persona }) => ({
    source: 'official-preset',
    agentId: `official-preset-${number}`,
    latestVersionId: '1.0.0',
    ...persona,
    packageFile: `${packageName}.zip`,
    packageUrl: `${STATIC_FILES_ORIGIN}/preset-agents/${packageName}.zip`,
    icon: `${STATIC_FILES_ORIGIN}/avatars/${packageName}.jpg`,
  }),
)
