import type { Placement } from '../look/spotlight.ts'

/** What a new user may try, and a tour past the places where it is done. */

/** The tour is switched off for the time being; what the user has tried is noted all the same. */
export const IS_TOUR_ENABLED: boolean = false

export interface OnboardingTask {
  id: string
  title: string
  description: string
  actionLabel: string
  routePath?: string
  selector?: string
  tourStepId?: string
}
export interface TourStep {
  id: string
  routePath: string
  selector: string
  title: string
  description: string
  placement?: Placement
  padding?: number
  radius?: number
}

const anchor = (name: string) => `[data-onboarding-anchor="${name}"]`
const CHAT = '/dashboard/chat'
const SKILLS = '/dashboard/skills'
const MARKET = '/dashboard/market'

export const ONBOARDING_TASK_GROUPS: readonly {
  key: string
  title: string
  description: string
  tasks: readonly OnboardingTask[]
}[] = [
  {
    key: 'essentials',
    title: '快速上手',
    description: '先完成这 4 步，你就能把控制台真正用起来。',
    tasks: [
      {
        id: 'chat-first-message',
        title: '发起第一次聊天',
        description: '先和默认智能体聊一句，让工作台真正开始工作。',
        actionLabel: '打开聊天',
        routePath: CHAT,
        selector: anchor('chat-composer'),
        tourStepId: 'chat-composer',
      },
      {
        id: 'create-agent',
        title: '创建一个智能体',
        description: '把常用角色拆出来，后续装技能和接办公通道会更清晰。',
        actionLabel: '查看位置',
        routePath: CHAT,
        selector: anchor('create-agent'),
        tourStepId: 'create-agent',
      },
      {
        id: 'install-skill',
        title: '给智能体添加技能',
        description: '技能决定智能体能调用哪些专业能力，建议先装一个试试。',
        actionLabel: '查看位置',
        routePath: CHAT,
        selector: anchor('add-skill'),
        tourStepId: 'add-skill',
      },
      {
        id: 'bind-office',
        title: '绑定飞书或微信',
        description: '把消息入口接进来，后续就能在办公软件里直接用智能体。',
        actionLabel: '查看位置',
        routePath: CHAT,
        selector: anchor('connect-office'),
        tourStepId: 'bind-office',
      },
    ],
  },
  {
    key: 'explore',
    title: '继续探索',
    description: '这些入口会帮你更快发现现成能力和官方资源。',
    tasks: [
      {
        id: 'search-skills',
        title: '在技能页搜索技能',
        description: '去技能广场搜一搜，看下官方技能库里都有什么。',
        actionLabel: '去技能页',
        routePath: SKILLS,
        selector: anchor('skill-search'),
      },
      {
        id: 'install-market-agent',
        title: '从市场安装智能体',
        description: '市场里有已经封装好的角色，适合直接拿来用。',
        actionLabel: '去市场',
        routePath: MARKET,
        selector: anchor('market-hire'),
      },
      {
        id: 'view-activity',
        title: '打开活动中心',
        description: '签到、活动、福利都在这里，顺手点开看看。',
        actionLabel: '打开活动',
      },
      {
        id: 'open-community',
        title: '联系客服',
        description: '扫码关注公众号，获取产品更新、使用交流及问题反馈支持。',
        actionLabel: '联系客服',
      },
      {
        id: 'view-case',
        title: '查看案例',
        description: '看看别人怎么用，通常比看说明文档更快进入状态。',
        actionLabel: '打开案例',
      },
    ],
  },
]

export const ONBOARDING_TOUR_STEPS: readonly TourStep[] = [
  {
    id: 'chat-composer',
    routePath: CHAT,
    selector: anchor('chat-composer'),
    title: '这里是聊天主工作区',
    description: '所有日常提问、文件分析和对话协作，都会从这里开始。它是整个控制台最核心的入口。',
  },
  {
    id: 'create-agent',
    routePath: CHAT,
    selector: anchor('create-agent'),
    title: '从这里创建新的智能体',
    description: '如果你有多个使用场景，可以在这里新建不同角色的智能体，比如运营、销售、项目管理等。',
  },
  {
    id: 'add-skill',
    routePath: CHAT,
    selector: anchor('add-skill'),
    title: '给当前智能体补专业能力',
    description: '这里可以把技能直接挂到当前智能体上，让它具备更具体的专业能力。',
  },
  {
    id: 'bind-office',
    routePath: CHAT,
    selector: anchor('connect-office'),
    title: '把办公软件入口接进来',
    description: '这里负责把飞书、微信这些消息入口接进来，后面就可以在办公软件里直接调用智能体。',
  },
  {
    id: 'nav-skills',
    routePath: CHAT,
    selector: anchor('nav-skills'),
    title: '这里是技能入口',
    description: '从这里进入技能页后，可以浏览和安装平台技能。其中全局技能安装后，所有智能体都可以共享使用。',
    placement: 'right',
    padding: 0,
  },
  {
    id: 'skill-create',
    routePath: SKILLS,
    selector: anchor('skill-create'),
    title: '这里可以创建技能',
    description: '如果你想补自己的能力，可以从这里直接创建技能，支持通过对话生成，也支持导入现成技能包。',
    placement: 'right',
  },
  {
    id: 'skill-plaza',
    routePath: SKILLS,
    selector: anchor('skill-plaza'),
    title: '进入技能页后，这里会展示可安装能力',
    description: '这里就是技能市场，系统会集中展示官方技能。安装成全局技能后，所有智能体都可以共享使用。',
  },
  {
    id: 'skill-search',
    routePath: SKILLS,
    selector: anchor('skill-search'),
    title: '这里可以进一步搜索技能',
    description: '如果技能比较多，可以直接按关键词搜索，快速找到适合当前业务场景的能力。',
  },
  {
    id: 'nav-market',
    routePath: SKILLS,
    selector: anchor('nav-market'),
    title: '这里是智能体市场入口',
    description: '从这里进入市场后，可以浏览已经封装好的现成智能体，不用每次都从零创建。',
    placement: 'right',
    padding: 0,
  },
  {
    id: 'market-plaza',
    routePath: MARKET,
    selector: anchor('market-plaza'),
    title: '进入市场后，这里会展示现成智能体',
    description: '如果你不想从零开始配置，也可以直接到市场里浏览已经封装好的智能体角色。',
  },
  {
    id: 'activity',
    routePath: MARKET,
    selector: anchor('activity'),
    title: '这个宝箱是活动与福利入口',
    description: '签到、活动、福利之类的内容都会从这个宝箱进入，后续可以偶尔点开看看。',
    placement: 'right',
    padding: 0,
  },
  {
    id: 'community',
    routePath: MARKET,
    selector: anchor('community'),
    title: '这里可以联系官方客服',
    description: '扫码关注公众号，获取产品更新、使用交流及问题反馈支持。',
    placement: 'right',
    padding: 0,
  },
  {
    id: 'case',
    routePath: MARKET,
    selector: anchor('case'),
    title: '这里可以查看案例',
    description: '案例会帮助用户更快理解“别人是怎么用起来的”，通常比读长文档更直观。',
    placement: 'right',
    padding: 0,
  },
]
