// The shapes of request parameters. A field that a schema does not name is refused.
import { invalid, isRecord } from './values.js'

const Type = {
  Object: (fields) => ({
    check(value, at) {
      if (!isRecord(value)) return `${at} must be an object`
      for (const name of Object.keys(value)) if (!fields[name]) return `unexpected property '${name}'`
      for (const [name, field] of Object.entries(fields)) {
        if (value[name] === undefined && field.optional) continue
        const fault = field.check(value[name], name)
        if (fault) return fault
      }
      return ''
    },
  }),
  Optional: (field) => ({ ...field, optional: true }),
  String: ({ minLength = 0 } = {}) => ({
    check: (value, at) => (typeof value === 'string' && value.length >= minLength ? '' : `${at} must be ${minLength > 0 ? 'a non-empty text' : 'a text'}`),
  }),
  Boolean: () => ({ check: (value, at) => (typeof value === 'boolean' ? '' : `${at} must be true or false`) }),
  Number: () => ({ check: (value, at) => (typeof value === 'number' && Number.isFinite(value) ? '' : `${at} must be a number`) }),
  Array: () => ({ check: (value, at) => (Array.isArray(value) ? '' : `${at} must be a list`) }),
}

const NonEmptyString = Type.String({ minLength: 1 })

export const ChatSendParamsSchema = Type.Object({
  sessionKey: NonEmptyString,
  agentId: Type.Optional(NonEmptyString),
  sessionId: Type.Optional(NonEmptyString),
  message: Type.String(),
  thinking: Type.Optional(Type.String()),
  deliver: Type.Optional(Type.Boolean()),
  attachments: Type.Optional(Type.Array()),
  timeoutMs: Type.Optional(Type.Number()),
  idempotencyKey: NonEmptyString,
})

export const ChatInjectParamsSchema = Type.Object({
  sessionKey: NonEmptyString,
  agentId: Type.Optional(NonEmptyString),
  message: NonEmptyString,
  label: Type.Optional(Type.String()),
})

export function validateParams(method, schema, params) {
  const fault = schema.check(params, 'params')
  if (fault) throw invalid(`invalid ${method} params: ${fault}`)
}
