/** The way of an agent into the market: checked, introduced, packed, sent. What is sent is what was checked, whatever is typed meanwhile. */
import { ref } from 'vue'
import { readText } from '#shared/values.ts'
import { resolveApiBaseUrl } from '../../launcher/buildValues.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { callOff, noteSession } from '../../look/act.ts'
import { expectArrived } from '../../service/lostAnswer.ts'
import { publishAgentMarketEntry, updateAgentMarketVersion, type AgentMarketEntry } from '../../market/publishApi.ts'
import { fetchMyPublishedAgentEntries, findMyPublishedAgentEntry } from '../../market/publishedEntries.ts'
import { runAgentIntroductionWorkflow } from '../../service/workflow.ts'
import { useUserStore } from '../../session/user.ts'
import type { PublishDraft, Upload } from './draft.ts'
import { buildMarketEntry } from './entry.ts'
import { extractAgentIntroductionResult } from './workflowAnswers.ts'

/** Rises with everything that was submitted, from wherever. */
export const agentSubmissions = ref(0)

const OUTDATED = '当前客户端桥接未更新，请重启客户端后再试'
const WAITS: readonly [upload: Upload, what: string][] = [
  ['logo', '图标'],
  ['cover', '封面图'],
  ['video', '演示视频'],
  ['descriptionImage', '详情图片'],
  ['attachment', '附件'],
]

/** An agent is packed and sent once at a time, from however many forms. */
const underWay = new Set<string>()

export async function submitDraft(draft: PublishDraft): Promise<string> {
  const { agentId } = draft
  if (underWay.has(agentId)) throw new Error('这个智能体正在提交，请稍后再试')
  underWay.add(agentId)
  try {
    return await submit(draft)
  } finally {
    underWay.delete(agentId)
  }
}

async function submit(draft: PublishDraft): Promise<string> {
  const waitsFor = WAITS.find(([upload]) => draft.uploads[upload])
  if (waitsFor) throw new Error(`${waitsFor[1]}上传中，请稍后再提交`)
  const { agentId, target } = draft
  if (!agentId) throw new Error('请先选择一个智能体')
  const { marketAgentId = '' } = target ?? {}
  if (target && !marketAgentId) throw new Error('当前发布记录缺少市场智能体 ID')
  const entry = buildMarketEntry(draft, useUserStore().nickname)
  const releaseNotes = draft.form.releaseNotes.trim()

  const expectSameUser = followUser()
  await writeIntroduction(agentId, expectSameUser)
  const packageUrl = await exportPackage(agentId, entry)
  expectSameUser()
  const sent = { ...entry, packageUrl }
  try {
    await (target
      ? updateAgentMarketVersion({ agentId: marketAgentId, releaseNotes, ...sent })
      : publishAgentMarketEntry(sent))
  } catch (error) {
    expectSameUser()
    await expectArrived(error, () => hasArrived(packageUrl, marketAgentId), '我发布的智能体')
  }
  agentSubmissions.value += 1
  return target ? '已提交更新版本' : '已提交发布申请'
}

/** Nothing of one account goes out under the next. */
function followUser(): () => void {
  const isSameUser = noteSession()
  return () => {
    if (!isSameUser()) throw callOff(new Error('the account has changed'))
  }
}

export async function readAgentMemory(agentId: string): Promise<string> {
  const asked = launcher().agentCoreMemory?.(agentId)
  if (!asked) throw new Error(OUTDATED)
  return readText((await expectAnswer(asked, '读取智能体记忆失败')).content)
}

/** Buyers are greeted with it; it travels in the package. */
async function writeIntroduction(agentId: string, expectSameUser: () => void): Promise<void> {
  const { agentSessionIntroSummaryWrite: write } = launcher()
  if (!write) throw new Error(OUTDATED)
  const content = await readAgentMemory(agentId)
  expectSameUser()
  const summary = extractAgentIntroductionResult(
    await runAgentIntroductionWorkflow({ content, user: String(useUserStore().userId) }),
  )
  expectSameUser()
  if (!summary) throw new Error('工作流未返回可用的智能体介绍')
  await expectAnswer(write({ agentId, summary }), '写入智能体 quelvar.json 失败')
  expectSameUser()
}

/** The host refuses what is too large before it goes up. */
async function exportPackage(
  agentId: string,
  { agentName, icon }: Pick<AgentMarketEntry, 'agentName' | 'icon'>,
): Promise<string> {
  const { userId, token } = useUserStore()
  const { packageUrl } = await expectAnswer(
    launcher().agentMarketExportPackage?.({
      agentId,
      publisherUserId: String(userId).trim(),
      packageDisplayName: agentName,
      packageAvatar: icon,
      apiBaseUrl: resolveApiBaseUrl(),
      token: token.trim(),
    }),
    '导出智能体安装包失败',
  )
  if (!packageUrl.trim()) throw new Error('导出智能体安装包失败')
  return packageUrl.trim()
}

/** Each submission has a package of its own, by which it is known. */
async function hasArrived(packageUrl: string, marketAgentId: string): Promise<boolean> {
  const entries = marketAgentId
    ? [await findMyPublishedAgentEntry(marketAgentId)]
    : (await fetchMyPublishedAgentEntries({ pageSize: 20 })).records
  return entries.some((entry) => entry?.versions.some((version) => readText(version.packageUrl) === packageUrl))
}
