import { messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { logToFile, yesNo } from './fileLog.ts'

/** Brings the messaging plugins that ship with the client up to date before the gateway loads them. No failure keeps it from starting. */
export async function prepareMessagingPlugins(phase: string, occasion: 'preflight' | 'reload'): Promise<void> {
  const log = (text: string, type?: 'stderr') => logToFile(`[plugins] messaging plugin ${text}`, type)
  const step = occasion === 'reload' ? 'reload preflight' : 'preflight'
  try {
    const { available, hydrated, activationConfigChanged } = await laterSteps.hydrateBundledDiriDuzuMessagingPlugins({
      reason: `${phase} ${occasion}`,
      refreshRegistry: true,
    })
    if (available && hydrated)
      log(`${step} hydrated=yes activationChanged=${yesNo(activationConfigChanged)} reason=${phase}`)
  } catch (error) {
    log(`${step} failed reason=${phase} error=${messageOf(error)}`, 'stderr')
  }
  try {
    if (laterSteps.ensureBundledMessagingPluginActivationConfig().changed)
      await laterSteps.refreshDiriDuzuPluginRegistry(`${phase} activation ${occasion}`)
  } catch (error) {
    log(`activation ${occasion} failed reason=${phase} error=${messageOf(error)}`, 'stderr')
  }
}
