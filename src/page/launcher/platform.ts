export type RendererPlatform = 'mac' | 'windows' | ''

const PLATFORM_NAMES = new Map<string, RendererPlatform>([
  ['darwin', 'mac'],
  ['mac', 'mac'],
  ['macos', 'mac'],
  ['win32', 'windows'],
  ['windows', 'windows'],
])

export const normalizePlatformName = (value: unknown): RendererPlatform =>
  PLATFORM_NAMES.get(
    String(value ?? '')
      .trim()
      .toLowerCase(),
  ) ?? ''

export function detectRendererPlatform(): RendererPlatform {
  const agent = navigator.userAgent.toLowerCase()
  if (agent.includes('mac')) return 'mac'
  return agent.includes('windows') ? 'windows' : ''
}

/** Marks the document with its platform. An unknown one takes the classes away and leaves the data attribute. */
export function applyPlatformClass(platform: unknown): void {
  const name = normalizePlatformName(platform)
  for (const element of [document.documentElement, document.body]) {
    element.classList.remove('platform-mac', 'platform-windows')
    if (name === '') continue
    element.classList.add(`platform-${name}`)
    element.dataset.platform = name
  }
}
