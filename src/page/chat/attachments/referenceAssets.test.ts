import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { beforeEach, expect, it, vi } from 'vitest'
import { useActiveAgent } from '../../agents/activeAgent.ts'
import { useComposerAttachments } from './composerState.ts'
import { compareChatSessionAssetEntries, normalizeChatSessionAssetEntry, useReferences } from './referenceAssets.ts'

const asset = (assetId: string, timestamp = 0, url = `https://files.example/${assetId}.png`) => ({
  assetId,
  timestamp,
  url,
})
const answers: { agentId: string; force?: boolean; answer: (assets: object[]) => Promise<void> }[] = []
const agent = useActiveAgent()
const isChatShown = ref(true)
const messages = shallowRef<object[]>([])
const state = effectScope().run(() => {
  const attachments = useComposerAttachments(agent)
  return {
    ...attachments,
    ...useReferences(agent, attachments, {
      isChatShown: () => isChatShown.value,
      sessionId: () => 's1',
      messages: () => messages.value as never,
    }),
  }
})!
const ids = () => state.chatSessionAssets.value.map(({ assetId }) => assetId).join('')

beforeEach(() => {
  answers.length = 0
  vi.stubGlobal('launcher', {
    agentChatSessionAssets: (agentId: string, { force }: { force?: boolean }) =>
      new Promise((resolve) => {
        answers.push({
          agentId,
          ...(force !== undefined && { force }),
          async answer(assets) {
            resolve({ success: true, assets })
            await new Promise((settle) => {
              setTimeout(settle)
            })
          },
        })
      }),
  })
  agent.switchTo('a')
})

it('shows the newest first, and only pictures with a web address', async () => {
  void state.activateActiveAgentChatSessionAssets({ force: true, silent: true })
  await answers[0]!.answer([
    asset('b', 1),
    asset('a', 1),
    asset('c', 2),
    asset('d', 3, 'data:image/png;base64,'),
    asset(''),
  ])
  expect([ids(), state.chatSessionAssetsLoading.value]).toEqual(['cab', false])
})

it('drops what comes for another agent, after a later question or after the panel is gone', async () => {
  void state.activateActiveAgentChatSessionAssets()
  void state.loadActiveAgentChatSessionAssets({ force: true })
  await answers[1]!.answer([asset('n')])
  await answers[0]!.answer([asset('o')])
  expect(ids()).toBe('n')
  void state.loadActiveAgentChatSessionAssets()
  agent.switchTo('b')
  await answers[2]!.answer([asset('a')])
  expect([ids(), state.chatSessionAssetsLoading.value]).toEqual(['', false])
})

it('pictures that cannot be read are not missing', async () => {
  vi.stubGlobal('launcher', { agentChatSessionAssets: async () => ({ success: false }) })
  await state.activateActiveAgentChatSessionAssets({ silent: true })
  expect(state.chatSessionAssetsError.value).toBe('读取会话素材失败')
  agent.switchTo('b')
  expect(state.chatSessionAssetsError.value).toBe('')
})

it('looks again shortly after a picture was sent, and only while the panel is open', async () => {
  vi.useFakeTimers()
  const sendPicture = async (id: string) => {
    messages.value = [
      ...messages.value,
      {
        id,
        timestamp: 1,
        attachments: [{ id, kind: 'image', name: 'a.png', mimeType: 'image/png', url: 'https://files.example/a.png' }],
      },
    ]
    await nextTick()
    vi.advanceTimersByTime(180)
  }
  await sendPicture('m1')
  void state.activateActiveAgentChatSessionAssets({ force: true })
  await nextTick()
  vi.advanceTimersByTime(1000)
  expect(answers).toHaveLength(1)
  await sendPicture('m2')
  expect(answers.map(({ force }) => force)).toEqual([true, true])
  isChatShown.value = false
  await nextTick()
  await sendPicture('m3')
  expect(answers).toHaveLength(2)
  vi.useRealTimers()
})

it('puts a picture in and takes it out, also one that the user uploaded anew', async () => {
  isChatShown.value = true
  await nextTick()
  void state.activateActiveAgentChatSessionAssets()
  await answers[0]!.answer([asset('a')])
  state.toggleChatReferenceAssetAttachment('a')
  expect(state.chatAttachments.value).toMatchObject([{ id: 'reference-a', referenceAssetId: 'a', kind: 'image' }])
  state.toggleChatReferenceAssetAttachment('a')
  expect(state.chatAttachments.value).toEqual([])
  state.setChatAttachments([{ id: 'own', kind: 'image', url: 'http://files.example/a.png' }])
  state.toggleChatReferenceAssetAttachment('a')
  expect(state.chatAttachments.value).toEqual([])
  for (const count of [1, 0]) {
    state.toggleChatCloudMaterialAttachment({ id: '7', assetsId: '7', name: '店长', assetType: 'Image', ossUrl: '' })
    expect(state.chatAttachments.value).toHaveLength(count)
  }
})

it('reads what the host tells', () => {
  expect(
    normalizeChatSessionAssetEntry({ assetId: 1, dataUrl: 'https://x.example/a.png', sourceRole: 'tool' }),
  ).toMatchObject({ assetId: '1', url: 'https://x.example/a.png', dataUrl: '', sourceRole: '', mimeType: 'image/png' })
  expect(
    [{ ...asset('a'), updatedAt: 3 }, asset('b', 2)]
      .map((raw) => normalizeChatSessionAssetEntry(raw)!)
      .sort(compareChatSessionAssetEntries)[0]!.assetId,
  ).toBe('a')
})
