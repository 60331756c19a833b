import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { launcher } from '../../launcher/launcher.ts'
import { toast } from '../../look/toast.ts'
import { useComposerAttachments } from '../attachments/composerState.ts'
import { useActiveAgent } from '../../agents/activeAgent.ts'
import { useDraft } from './draft.ts'
import { keepDrafts } from './keptDrafts.ts'

const texts = new Map<string, string>()
const written = vi.fn()
beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  texts.clear()
  written.mockClear()
  vi.stubGlobal('launcher', {
    pageTextKeep: async ({ name, text }: { name: string; text: string }) => {
      written()
      if (text) texts.set(name, text)
      else texts.delete(name)
      return { success: true }
    },
    pageTextLoad: async (name: string) =>
      texts.has(name) ? { success: true, text: texts.get(name) } : { success: false, error: 'gone' },
  })
})
afterEach(() => vi.useRealTimers())

/** The composers of somebody who signs in. */
async function signIn(accountId: string) {
  const scope = effectScope()
  const composers = scope.run(() => {
    const agent = useActiveAgent()
    agent.switchTo('main')
    const kept = keepDrafts(accountId, {
      read: (agentId) => ({
        body: draft.getAgentChatDraft(agentId),
        attachments: attachments.getChatAttachmentsForAgent(agentId),
      }),
      write(agentId, { body, attachments: items }) {
        draft.saveAgentChatDraft(agentId, body)
        attachments.setChatAttachments(items, { agentId })
      },
    })
    const draft = useDraft(agent, {
      skills: {} as never,
      isLocked: () => false,
      send: () => undefined,
      onChange: kept.note,
    })
    const attachments = useComposerAttachments(agent, kept.note)
    kept.restore()
    return { draft, attachments }
  })!
  await vi.advanceTimersByTimeAsync(0)
  return { ...composers, signOut: () => scope.stop() }
}

const CONTRACT: Partial<ChatAttachment> = {
  id: 'c',
  kind: 'document',
  name: '合同.pdf',
  url: 'https://files.example/c.pdf',
  documentChunks: [{ id: '1', label: '第 1 页', text: '甲方' }],
}
const UPLOADING: Partial<ChatAttachment> = { id: 'u', kind: 'image', name: '图.png', uploadStatus: 'uploading' }

it('a text that is being written, with its pills and files, is there again for the same user alone', async () => {
  const first = await signIn('7')
  first.draft.chatDraft.value = '改一下[[SKILL_INLINE:ppt|做ppt]] '
  first.attachments.setChatAttachments([CONTRACT, UPLOADING])
  first.draft.saveAgentChatDraft('sales', '还没写完')
  first.signOut()

  const other = await signIn('8')
  expect([other.draft.chatDraft.value, other.attachments.chatAttachments.value]).toEqual(['', []])
  other.signOut()

  const again = await signIn('7')
  expect([again.draft.chatDraft.value, again.draft.getAgentChatDraft('sales')]).toEqual([
    '改一下[[SKILL_INLINE:ppt|做ppt]] ',
    '还没写完',
  ])
  expect(again.attachments.chatAttachments.value).toMatchObject([CONTRACT])
  // The text of a document is written once, however often the draft changes.
  again.draft.chatDraft.value += '谢谢'
  await vi.advanceTimersByTimeAsync(1000)
  expect([written.mock.calls.length, localStorage.getItem('quelvar:drafts:7')]).toEqual([
    1,
    expect.not.stringContaining('甲方'),
  ])
})

it('what was sent is forgotten at once', async () => {
  const first = await signIn('7')
  first.draft.chatDraft.value = '发出去'
  first.attachments.setChatAttachments([CONTRACT])
  await vi.advanceTimersByTimeAsync(1000)
  expect(localStorage.getItem('quelvar:drafts:7')).toContain('发出去')
  first.draft.chatDraft.value = ''
  first.attachments.setChatAttachments([])
  expect([localStorage.getItem('quelvar:drafts:7'), texts.size]).toEqual([expect.not.stringContaining('发出去'), 0])
})

it('a document whose text is lost is named, and so is one that was still on its way', async () => {
  const news = vi.spyOn(toast, 'news').mockReturnValue()
  const first = await signIn('7')
  first.attachments.setChatAttachments([CONTRACT, UPLOADING])
  first.signOut()
  texts.clear()
  expect((await signIn('7')).attachments.chatAttachments.value).toEqual([])
  expect(news).toHaveBeenCalledWith('草稿里的 合同.pdf、图.png 没能恢复，请重新添加')
})

it('a file that stands alone in a draft outlasts a second sign-out that comes before it is back', async () => {
  const first = await signIn('7')
  first.attachments.setChatAttachments([CONTRACT])
  first.signOut()
  await vi.advanceTimersByTimeAsync(1000)
  const host = launcher()
  vi.stubGlobal('launcher', { ...host, pageTextLoad: () => new Promise(() => undefined) })
  const hasty = await signIn('7')
  hasty.signOut()
  vi.stubGlobal('launcher', host)
  expect((await signIn('7')).attachments.chatAttachments.value).toMatchObject([CONTRACT])
})
