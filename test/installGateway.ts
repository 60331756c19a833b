// installGateway.ts RESOURCES: installs the packaged gateway into the home of this process. Tests end it half way.
import { useShell } from '#host/core/shellAccess.ts'
import { installDiriDuzu } from '#host/runtime/runtimeInstall.ts'
import { createScriptRuntimeShell } from './gatewayPackageFixture.ts'

useShell(createScriptRuntimeShell({}, process.argv[2]))
process.stdout.write('ready\n')
await installDiriDuzu()
