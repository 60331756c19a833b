/*
 * Plays a host that still misses some presets after the first run and checks whom `bring` asks
 * for, what it hands to `applyAgents` and whom it names to the user. The stub's list shrinks as
 * colleagues are hired.
 */
import { effectScope } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { OFFICIAL_PRESET_AGENTS } from '#shared/officialAgents.ts'
import { toast } from '../../look/toast.ts'
import { useMissingColleagues } from './missingColleagues.ts'

let scope = effectScope()
afterEach(() => scope.stop())

it('colleagues of a broken first run come one after the other, each tried once, and those who cannot are named', async () => {
  scope = effectScope()
  const said = vi.spyOn(toast, 'info').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  let missing = OFFICIAL_PRESET_AGENTS.slice(2).map(({ agentId }) => agentId)
  const [broken, , hiredByHand, last] = missing
  const asked: unknown[] = []
  vi.stubGlobal('launcher', {
    mainAgentInitStatus: async () => ({ missingPresetAgents: missing }),
    agentsInstallPreset: async ({ agentId, allowExisting }: { agentId: string; allowExisting: boolean }) => {
      asked.push([agentId, allowExisting])
      // Fails without leaving the list, so the host goes on reporting this one as missing; it must
      // still be asked for just once.
      if (agentId === broken) return { success: false, error: 'no zip' }
      // The first success also removes `hiredByHand`, as if somebody had hired it meanwhile. It
      // must then be neither asked for nor named.
      missing = missing.filter((id) => ![agentId, hiredByHand].includes(id))
      return { success: true, agents: [{ id: agentId }] }
    },
  })
  const applyAgents = vi.fn()
  await scope.run(() => useMissingColleagues({ applyAgents }))!.bring()
  expect(asked).toEqual([broken, 'official-preset-4', last].map((id) => [id, true]))
  expect(applyAgents.mock.lastCall).toEqual([[{ id: last }]])
  expect(said.mock.calls).toEqual([['智能投资·衡之暂时未能入职，可在“添加助手”的“官方推荐”中聘请']])
})
