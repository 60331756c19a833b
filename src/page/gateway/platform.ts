export interface PlatformBridge {
  getPlatform?: () => Promise<string>
}

const userAgent = () => (typeof navigator === 'undefined' ? '' : (navigator.userAgent ?? '')).toLowerCase()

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
