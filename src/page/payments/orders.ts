import { readFirstText, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { buildQrCodeDataUrl } from '#shared/qrCode.ts'
import { RequestError, unwrapResult } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import { formatPointsPurchaseText } from './purchaseText.ts'

/** The service's records of payments by QR code. */

async function fetchOrder(path: string, failureText: string, signal?: AbortSignal): Promise<UnknownRecord> {
  const answer = await request.get(path, signal ? { signal } : {})
  try {
    return readRecord(unwrapResult(answer, failureText))
  } catch (error) {
    const { message, code, data } = error as RequestError
    throw new RequestError(formatPointsPurchaseText(message), { code, data })
  }
}

export async function queryPaymentOrder(outTradeNo: unknown, signal?: AbortSignal): Promise<UnknownRecord> {
  const id = readText(outTradeNo)
  if (!id) throw new Error('商户订单号不能为空')
  return fetchOrder(`/payment-order/query/${encodeURIComponent(id)}`, '查询支付状态失败', signal)
}

/** The service has two words for an order that is paid. */
export const isPaidState = (tradeState: unknown): boolean => tradeState === 'SUCCESS' || tradeState === 'PAID'

/** The purchase itself, as the agent market has booked it. */
export async function getAgentMarketOrderStatus(orderId: unknown, signal?: AbortSignal): Promise<UnknownRecord> {
  const id = readText(orderId)
  if (!id) throw new Error('订单 ID 不能为空')
  return fetchOrder(`/payment-order/agentMarketOrder/${encodeURIComponent(id)}`, '查询市场订单状态失败', signal)
}

/** The code to scan, as an address that an image element can show. */
export function resolvePaymentQrImage({ qrCodeImage, qrCode, qrcode, codeUrl }: UnknownRecord): string {
  const picture = readFirstText(qrCodeImage, qrCode, qrcode)
  if (picture) return /^(data:image\/|https?:|blob:)/i.test(picture) ? picture : `data:image/png;base64,${picture}`
  if (!readText(codeUrl)) throw new Error('支付订单未返回有效二维码')
  return buildQrCodeDataUrl(String(codeUrl), { width: 440, border: 2 })
}
