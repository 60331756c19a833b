/*
 * Manages a user's media materials, the groups they are sorted into, generation tasks and
 * complaints. Records carry the owner's id, and lookups by id treat someone else's record as not
 * found. The default group and the sample tasks are created the first time they are needed, so
 * even a read can write to the store. Tasks don't move on by themselves: their stage changes when
 * the client asks for a refresh.
 */
import type { User } from '../account/users.ts'
import { page, Refusal, required, route, text, wholeNumber, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'

interface Group {
  id: bigint
  userId: number
  name: string
  isDefault: boolean
  sort: number
}

interface Material {
  id: bigint
  userId: number
  groupId: bigint
  name: string
  assetType: string
  ossUrl: string
  status: 'active' | 'failed'
  createdAt: number
  updatedAt: number
}

interface Task {
  id: bigint
  userId: number
  taskType: 'IMAGE_TASK' | 'VIDEO_TASK'
  modelVendor: string
  /**
   * The one progress value stored; both status words sent to the client are looked up from it.
   */
  stage: keyof typeof STAGES
  /** Told once the task is done. */
  result: string
  createdAt: number
  agentId: string
}

/** Each refresh finds a task one stage further. */
const STAGES = {
  waiting: { status: 'PENDING', taskStatus: 'PENDING', next: 'running' },
  running: { status: 'PROCESSING', taskStatus: 'RUNNING', next: 'done' },
  done: { status: 'SETTLED', taskStatus: 'SUCCEEDED', next: 'done' },
  failed: { status: 'RELEASED', taskStatus: 'FAILED', next: 'failed' },
} as const

const groups = (world: World) => world.store.of<Group>('material-group')
const materials = (world: World) => world.store.of<Material>('material')
const tasks = (world: World) => world.store.of<Task>('generation')

const TYPES = ['Image', 'Video', 'Audio']

/**
 * The result is never empty, because a user without groups gets the default one here. That happens
 * only while the user has no group at all, so another group must not be stored first.
 */
function groupsOf(world: World, user: User): Group[] {
  const own = groups(world).filter(({ userId }) => userId === user.id)
  return own.length
    ? own
    : [groups(world).put({ id: world.store.nextId(), userId: user.id, name: '默认分组', isDefault: true, sort: 0 })]
}

/**
 * Without an id the default group is meant. The search covers the user's own groups, so a foreign
 * id ends in the same 404 as an unknown one.
 */
function groupOf(world: World, user: User, id: unknown): Group {
  const found = groupsOf(world, user).find((group) => (id ? String(group.id) === text(id) : group.isDefault))
  if (!found) throw new Refusal('分组不存在', 404)
  return found
}

function materialOf(world: World, user: User, id: unknown): Material {
  const found = materials(world).get(text(id))
  // A missing record gives undefined here, which differs from the user's id, so one test covers
  // both missing and foreign materials.
  if (found?.userId !== user.id) throw new Refusal('素材不存在', 404)
  return found
}

/**
 * Repeats the id in the forms clients read: material 12 also appears as cloudMaterialId "12" and
 * thirdAssetId "asset-12". The owner's id is left out.
 */
const describe = (world: World, { userId: _userId, createdAt, updatedAt, ...material }: Material): Fields => ({
  ...material,
  materialId: material.id,
  cloudMaterialId: String(material.id),
  cloudMaterialAssetType: material.assetType,
  thirdAssetId: `asset-${material.id}`,
  groupName: groups(world).get(material.groupId)?.name,
  createTime: beijingTime(createdAt),
  updateTime: beijingTime(updatedAt),
})

/**
 * The position picks the picture, material-0.svg for the first name, so inserting a name shifts
 * the files of all that follow. The first entry is also the one seeded as failed.
 */
const PEOPLE = [
  '老陈_门口',
  '沈老师_侧脸',
  '陆衡_半身',
  '小满_工牌照',
  '乔木_正面',
  '林序_示范冲煮',
  '温禾_开店问候',
  '乔木_旁白',
  '林序_正面',
  '温禾_正面',
  '陆衡_正面',
]

/** What the demo account has uploaded so far. The outside service could not use the oldest one. */
export function seedMaterials(world: World, user: User): void {
  // Must come before the put below. If the second group were stored first, groupsOf would find a
  // group and never create the default one.
  const group = groupsOf(world, user)[0]!
  const people = groups(world).put({
    id: world.store.nextId(),
    userId: user.id,
    name: '门店人物',
    isDefault: false,
    sort: 1,
  })
  const own = [
    ...PEOPLE.map((name, index) => ({
      name: `${name}.svg`,
      groupId: people.id,
      assetType: 'Image',
      file: `avatars/material-${index}.svg`,
    })),
    { name: '怎样开始.webm', groupId: group.id, assetType: 'Video', file: 'videos/tutorial.webm' },
  ]
  for (const [index, { file, ...material }] of own.entries()) {
    // Ages run from oldest to newest: of the 12 entries the first is 12 days old and the last one
    // day.
    const createdAt = Date.now() - (own.length - index) * DAY_MS
    materials(world).put({
      id: world.store.nextId(),
      userId: user.id,
      ossUrl: `${world.filesUrl}/static/${file}`,
      status: index === 0 ? 'failed' : 'active',
      createdAt,
      updatedAt: createdAt,
      ...material,
    })
  }
}

/** Pictures and a film of this service's own stand for what a cloud model would have made. */
function tasksOf(world: World, user: User): Task[] {
  const own = tasks(world).filter(({ userId }) => userId === user.id)
  // Samples are made once per user. Later calls return the stored tasks, so stages reached by
  // refreshing are kept.
  if (own.length) return own
  const film = { taskType: 'VIDEO_TASK', result: `${world.filesUrl}/static/videos/tutorial.webm` } as const
  const made = [
    { ...film, stage: 'running' },
    { ...film, stage: 'waiting' },
    { ...film, stage: 'failed' },
    ...['清晨的山谷', '雨后的街道', '窗边的书桌'].map(
      (title, index) =>
        ({
          taskType: 'IMAGE_TASK',
          result: `${world.filesUrl}/static/covers/task-${index}.svg?t=${encodeURIComponent(title)}`,
          stage: 'done',
        }) as const,
    ),
  ] as const
  // The first sample is one day old and the sixth six days.
  return made.map((task, index) =>
    tasks(world).put({
      id: world.store.nextId(),
      userId: user.id,
      modelVendor: '演示',
      agentId: 'main',
      createdAt: Date.now() - (index + 1) * DAY_MS,
      ...task,
    }),
  )
}

/**
 * The result's address is held back until the stage is done; waiting, running and failed tasks
 * show an empty one. The internal stage name isn't sent.
 */
function describeTask({ id, userId: _userId, createdAt, stage, result, ...task }: Task): Fields {
  const { status, taskStatus } = STAGES[stage]
  return {
    id,
    taskId: `task-${id}`,
    ...task,
    status,
    taskStatus,
    ossUrl: stage === 'done' ? result : '',
    createTime: beijingTime(createdAt),
  }
}

export const materialRoutes: Route[] = [
  route('GET /material/group/list', ({ world, user }) =>
    groupsOf(world, user).map(({ userId: _userId, ...group }) => group),
  ),
  route('POST /material/group', ({ world, user, body }) => {
    // Cut to 30 characters before the duplicate check, so the comparison uses the name as it would
    // be stored.
    const name = required(body.name, '请输入分组名称').slice(0, 30)
    const own = groupsOf(world, user)
    if (own.some((group) => group.name === name)) throw new Refusal('分组名称已存在', 409)
    return {
      id: groups(world).put({ id: world.store.nextId(), userId: user.id, name, isDefault: false, sort: own.length }).id,
    }
  }),
  route('PUT /material/group/:id', ({ world, user, params, body }) => {
    groups(world).change(groupOf(world, user, params.id).id, {
      name: required(body.name, '请输入分组名称').slice(0, 30),
    })
  }),
  route('DELETE /material/group/:id', ({ world, user, params }) => {
    const group = groupOf(world, user, params.id)
    // groupOf falls back on the default group when no id is given, so removing it would leave
    // materials without a target.
    if (group.isDefault) throw new Refusal('默认分组不能删除', 409)
    // Materials point to their group by id, and removing a group in use would leave them pointing
    // at nothing.
    if (materials(world).find(({ groupId }) => groupId === group.id))
      throw new Refusal('分组内还有素材，请先移动或删除素材', 409)
    groups(world).remove(group.id)
  }),
  route('GET /material/list', ({ world, user, query }) => {
    // All given filters must match, and an empty one is skipped. The name search ignores case, and
    // an empty search text is contained in every name.
    const own = materials(world).filter(
      (material) =>
        material.userId === user.id &&
        (!query.get('groupId') || String(material.groupId) === query.get('groupId')) &&
        (!query.get('assetType') || material.assetType === query.get('assetType')) &&
        material.name.toLowerCase().includes(text(query.get('name')).toLowerCase()),
    )
    return page(
      own.reverse().map((material) => describe(world, material)),
      query,
      20,
    )
  }),
  route('POST /material', ({ world, user, body }) => {
    const assetType = text(body.assetType)
    if (!TYPES.includes(assetType)) throw new Refusal('不支持的素材类型', 400)
    const ossUrl = required(body.ossUrl, '缺少素材地址')
    if (!ossUrl.startsWith('https://')) throw new Refusal('素材地址无效', 400)
    const now = Date.now()
    // The group and the name are checked while the record is being built, so a refusal there
    // leaves nothing stored.
    return describe(
      world,
      materials(world).put({
        id: world.store.nextId(),
        userId: user.id,
        groupId: groupOf(world, user, body.groupId).id,
        name: required(body.name, '请输入素材名称').slice(0, 64),
        assetType,
        ossUrl,
        status: 'active',
        createdAt: now,
        updatedAt: now,
      }),
    )
  }),
  route('PUT /material/:id', ({ world, user, params, body }) => {
    const material = materialOf(world, user, params.id)
    // A partial update: an empty name or a missing groupId keeps the present value. A new group
    // must be one of the user's own.
    return describe(
      world,
      materials(world).change(material.id, {
        name: text(body.name).slice(0, 64) || material.name,
        groupId: body.groupId ? groupOf(world, user, body.groupId).id : material.groupId,
        updatedAt: Date.now(),
      }),
    )
  }),
  route('DELETE /material/:id', ({ world, user, params }) =>
    materials(world).remove(materialOf(world, user, params.id).id),
  ),

  route('GET /llm/video-task/page', ({ world, user, query }) => {
    // An unlisted type such as "audio" gives undefined, which switches the filter off instead of
    // returning an empty page.
    const wanted = { image: 'IMAGE_TASK', video: 'VIDEO_TASK' }[text(query.get('taskType'))]
    const own = tasksOf(world, user).filter(
      (task) =>
        (!wanted || task.taskType === wanted) && (!query.get('agentId') || task.agentId === query.get('agentId')),
    )
    // The paging fields are renamed, because this endpoint answers with current and size.
    const { records, total, pageNum, pageSize } = page(own.map(describeTask), query, 10)
    return { records, total, current: pageNum, size: pageSize }
  }),
  route('GET /llm/video-task/refresh/:id', ({ world, user, params }) => {
    const task = tasks(world).get(params.id)
    if (task?.userId !== user.id) throw new Refusal('任务不存在', 404)
    // Although a GET, this writes. A waiting task needs two refreshes to be done, while done and
    // failed lead back to themselves, so further calls change nothing.
    return describeTask(tasks(world).change(task.id, { stage: STAGES[task.stage].next }))
  }),

  route('POST /complaint-record', ({ world, user, body }) => {
    const complaintContent = required(body.complaintContent, '请填写投诉内容')
    // Images are stored as sent, or as an empty list if there are none, and the answer holds just
    // the new id.
    const { id } = world.store.of<{ id: bigint } & Fields>('complaint').put({
      id: world.store.nextId(),
      userId: user.id,
      complaintType: wholeNumber(body.complaintType, 1),
      complaintBizId: text(body.complaintBizId),
      complaintContent,
      complaintImageList: body.complaintImageList ?? [],
      createdAt: Date.now(),
    })
    return { id }
  }),
]
