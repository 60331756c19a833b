import { isMac, isWindows } from '../core/machine.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { findNpmGlobalBinPathAside } from '../runtime/environment.ts'
import { resolveEffectiveDiriDuzuRuntimeInfoSync } from '../runtime/packagedRuntime.ts'
import { prepareSpareRuntime } from '../runtime/spareRuntime.ts'
import { isOwnGatewayAlive } from './portConflict.ts'

/** A start needs other programs that take their time. They begin as soon as it can be foreseen, while the user still sees something else load. */
export function foreseeGatewayStart(): void {
  if (isOwnGatewayAlive() || !resolveEffectiveDiriDuzuRuntimeInfoSync()) return
  if (!isWindows()) void findNpmGlobalBinPathAside()
  void laterSteps.openDiriDuzuPluginRegistry()
  // Elsewhere the client runs the gateway itself, without a command before.
  if (!isWindows() && !isMac()) prepareSpareRuntime()
}
