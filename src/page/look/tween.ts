import { getCurrentScope, onScopeDispose } from 'vue'

export interface Tween {
  from: number
  to: number
  ms: number
  ease(share: number): number
  onStep(value: number): void
}

/** One number on its way to another. A new way begins where the old one had come to; whoever wants no motion is there at once. */
export function useTween() {
  let frame = 0
  const stop = () => cancelAnimationFrame(frame)
  if (getCurrentScope()) onScopeDispose(stop)

  function run({ from, to, ms, ease, onStep }: Tween): void {
    stop()
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return onStep(to)
    const startedAt = performance.now()
    const step = () => {
      const share = (performance.now() - startedAt) / ms
      if (share >= 1) return onStep(to)
      onStep(from + (to - from) * ease(share))
      frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  }
  return { run, stop }
}
