import os from 'node:os'
import { machine } from './machine.ts'

/** `isAppleSiliconHost` also holds for a client that runs translated there. */
export function resolveClientReleasePlatform(platform: string, isAppleSiliconHost: () => boolean): string {
  if (platform === 'win32') return 'windows'
  if (platform === 'darwin') return isAppleSiliconHost() ? 'mac-m' : 'mac-inter'
  return platform
}

function isAppleSiliconHost(): boolean {
  const { arch, spawnSync } = machine()
  if (arch === 'arm64') return true
  const asks: Array<[string, string[], string]> = [
    ['sysctl', ['-in', 'sysctl.proc_translated'], '1'],
    ['sysctl', ['-in', 'hw.optional.arm64'], '1'],
    ['uname', ['-m'], 'arm64'],
  ]
  return (
    /apple/i.test(os.cpus()[0]?.model ?? '') ||
    asks.some(([command, args, expected]) => {
      const { status, stdout } = spawnSync(command, args, { timeout: 1000, encoding: 'utf8', windowsHide: true })
      return status === 0 && stdout.trim() === expected
    })
  )
}

export const getClientReleasePlatform = () => resolveClientReleasePlatform(machine().platform, isAppleSiliconHost)
