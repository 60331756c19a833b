import type { WorkflowSettings } from '#bridge/index.ts'
import { readRecord, readText } from '#shared/values.ts'
import { launcher } from '../launcher/launcher.ts'
import { RequestError } from './envelope.ts'
import { describeRefusal, describeTransportError, parseBody } from './request.ts'

/** Texts that an outside service writes, in one request each. What their outputs mean is the caller's business. */

const RUN_TIMEOUT_MS = 30_000

type Inputs<Names extends string> = Partial<Record<Names | 'user', unknown>>

/** The host hands the settings over at run time: a key in the build would be in everybody's hands. */
const readSettings = (): WorkflowSettings => launcher().buildValues?.workflows ?? {}
const textOf = (value: unknown) => String(value ?? '')

export const runSkillRecommendationWorkflow = ({
  content,
  query,
  installed_skills,
  user,
}: Inputs<'content' | 'query' | 'installed_skills'>) =>
  runDifyWorkflow(readSettings().skillRecommendation, { content, query, installed_skills }, user, '推荐技能失败')

export const runAgentIntroductionWorkflow = ({ content, user }: Inputs<'content'>) =>
  runDifyWorkflow(readSettings().agentIntroduction, { content }, user, '生成智能体介绍失败')

export const runAgentPublishPolishWorkflow = ({ content, user }: Inputs<'content'>) =>
  runDifyWorkflow(readSettings().agentPublishPolish, { content }, user, '润色发布文案失败')

export const runRequirementPublishPolishWorkflow = ({ description, user }: Inputs<'description'>) =>
  runDifyWorkflow(readSettings().requirementPolish, { description }, user, '润色需求文案失败')

/** Answers the service's whole answer once the run has ended. */
async function runDifyWorkflow(
  apiKey: unknown,
  inputs: Record<string, unknown>,
  user: unknown,
  fallback = '工作流调用失败',
): Promise<unknown> {
  const baseUrl = textOf(readSettings().baseUrl).trim().replace(/\/+$/, '')
  if (!baseUrl) throw new Error('缺少工作流服务地址')
  const key = textOf(apiKey).trim()
  if (!key) throw new Error('缺少 Dify API Key')
  const body = await post(`${baseUrl}/v1/workflows/run`, key, {
    inputs: Object.fromEntries(Object.entries(inputs).map(([name, value]) => [name, textOf(value)])),
    response_mode: 'blocking',
    user: textOf(user),
  })
  const { data, message } = readRecord(body)
  const { status, error } = readRecord(data)
  if (readText(status).toLowerCase() === 'failed') throw new Error(readText(error) || readText(message) || fallback)
  return body
}

async function post(address: string, key: string, content: object): Promise<unknown> {
  let answer: { ok: boolean; status: number; body: unknown }
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify(content),
      signal: AbortSignal.timeout(RUN_TIMEOUT_MS),
    })
    answer = { ok: response.ok, status: response.status, body: parseBody(await response.text()) }
  } catch (error) {
    throw new RequestError(describeTransportError(error))
  }
  if (answer.ok) return answer.body
  throw new RequestError(describeRefusal(answer.status, readText(readRecord(answer.body).message)), {
    status: answer.status,
  })
}
