import { expect, it } from 'vitest'
import {
  cloneGatewayControlRpcError,
  createGatewayControlRpcError,
  getGatewayControlCloseCode,
  isExpectedGatewayServiceRestartError,
  isGatewayRpcMethodUnavailableError,
  isTransientGatewayControlError,
} from './controlErrors.ts'

it.each([
  // text or fields                                                 transient  restart  code  no method
  ['Gateway 控制连接已断开（1012: service restart）', true, true, 1012, false],
  ['Gateway 控制连接已断开（1006）', true, false, 1006, false],
  ['Gateway 控制连接已断开（1000: bye）', false, false, 0, false],
  ['gateway closed (1013: busy)', true, false, 1013, false],
  ['took 10060 ms', false, false, 0, false],
  ['Gateway 控制连接握手超时', true, false, 0, false],
  ['unauthorized', false, false, 0, false],
  [{ message: 'later', retryable: true }, true, false, 0, false],
  [{ message: 'x', code: 'ECONNREFUSED' }, true, false, 0, false],
  [{ message: 'x', code: 'METHOD_NOT_FOUND' }, false, false, 0, true],
  ['Unknown method: agents.create', false, false, 0, true],
])('%j is told apart', (failure, transient, restart, code, unavailable) => {
  const error = typeof failure === 'string' ? new Error(failure) : Object.assign(new Error(failure.message), failure)
  expect([
    isTransientGatewayControlError(error),
    isExpectedGatewayServiceRestartError(error),
    getGatewayControlCloseCode(error),
    isGatewayRpcMethodUnavailableError(error),
  ]).toEqual([transient, restart, code, unavailable])
  if (typeof failure === 'string') expect(isTransientGatewayControlError(failure)).toBe(transient)
})

it('reads a refusal inside the error record, then beside it', () => {
  expect(
    createGatewayControlRpcError({
      message: 'top',
      code: 7,
      retryable: true,
      retryAfterMs: '50',
      error: { details: { a: 1 }, retryAfterMs: 0 },
    }),
  ).toMatchObject({ message: 'top', code: '7', retryable: true, retryAfterMs: 0, details: { a: 1 } })
  const bare = createGatewayControlRpcError({ error: { message: ' ', retryAfterMs: -1 } })
  expect({ ...bare, message: bare.message }).toEqual({
    name: 'GatewayControlRpcError',
    message: 'Gateway RPC 请求失败',
  })
})

it('gives each waiter a copy with its own flags', () => {
  const shared = createGatewayControlRpcError({ error: { message: 'm', code: 'c', retryable: true } })
  const copy = cloneGatewayControlRpcError(shared, { method: 'health', requestSent: false })
  expect(copy).toMatchObject({ message: 'm', code: 'c', retryable: true, rpcMethod: 'health', rpcRequestSent: false })
  expect(shared).not.toHaveProperty('rpcMethod')
})
