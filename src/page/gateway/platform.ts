export interface PlatformBridge {
  getPlatform?: () => Promise<string>
}

const userAgent = () => (typeof navigator === 'undefined' ? '' : navigator.userAgent ?? '').toLowerCase()

/** The platform name that the gateway and the signer of the connect request both get. */
export async function resolveGatewayPlatform(launcher: PlatformBridge = {}): Promise<string> {
  const agent = userAgent()
  if (agent.includes('windows')) return 'win32'
  if (agent.includes('mac')) return 'darwin'
  if (agent.includes('linux')) return 'linux'
  try {
    return (await launcher.getPlatform?.())?.trim() || 'web'
  } catch {
    return 'web'
  }
}

/** The platform that the workbench draws itself for, from the host's platform id. */
export function resolveClientPlatform(platform: string): 'windows' | 'mac' {
  return platform === 'win32' ? 'windows' : 'mac'
}

export function detectRendererPlatform(): 'windows' | 'mac' | '' {
  const agent = userAgent()
  if (agent.includes('windows')) return 'windows'
  return agent.includes('mac') ? 'mac' : ''
}
