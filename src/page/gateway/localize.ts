import { explainTechnicalText, tellInWords } from '#shared/failureText.ts'
import { messageLocalizer } from '../launcher/messages.ts'

/** What gateway and runtime say in English, as every screen of the workbench tells it. */
export const localizeRuntimeMessage = messageLocalizer([
  ['gateway client stopped', '服务通道已停止'],
  ['gateway not connected', '服务通道尚未连接'],
  ['request failed', '请求失败'],
  ['gateway connect challenge timeout', '连接握手超时'],
  ['gateway connect challenge missing nonce', '连接校验参数缺失'],
  ['connect failed', '连接后台服务失败'],
  ['invalid connect params', '连接参数不符合后台服务要求'],
  ['device identity', '当前环境不支持所需的设备身份校验'],
  ['no reason', '未提供原因'],
  ['must be equal to constant', '连接参数与后台服务要求不一致'],
  ['must match a schema in anyof', '连接参数格式不正确'],
])

/** The same for a message that stands alone on the screen: what nobody has put into words yet has a sentence before it. */
export const tellRuntimeFailure = (message: unknown, sentence: string): string =>
  tellInWords(explainTechnicalText(localizeRuntimeMessage(message, sentence)), sentence)

/** Replies fail by their model: there, "not found" tells of its name or address, and nobody's content has gone. */
const MODEL_FAILURES: readonly (readonly [technical: RegExp, cause: string])[] = [
  [
    /^(?:HTTP )?404\b|\bmodel\b.{0,200}\b(?:not found|does not exist)|\bmodel_not_found\b/i,
    '找不到这个模型，请检查模型设置中的地址和名称',
  ],
  [/\bECONNREFUSED (?:127\.0\.0\.1|::1|localhost)/, '连接不上本机的模型，请检查它是否已经启动'],
]
export function tellReplyFailure(message: unknown): string {
  const text = String(message ?? '')
  const [, cause] = MODEL_FAILURES.find(([technical]) => technical.test(text)) ?? []
  return cause ?? tellRuntimeFailure(message, '智能体回复失败')
}
