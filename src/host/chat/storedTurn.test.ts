import { expect, it } from 'vitest'
import { EXAMPLE_TURNS } from '#shared/chat/envelopes/exampleTurn.fixture.ts'
import { normalizeChatMessage } from './normalizeMessage.ts'

it.each(EXAMPLE_TURNS)(
  'a stored turn gives the typed words and the attachments back: %s',
  (_case, { text, expected }) => {
    const message = normalizeChatMessage({ role: 'user', content: text })
    expect(message).toMatchObject(expected)
  },
)
