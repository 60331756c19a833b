import type { Router } from 'vue-router'

const FADE_MS = 320

/** Writes the splash anew, so that a boot document of an older build shows this build's texts. */
export function syncBootSplashMarkup(): void {
  const splash = document.getElementById('boot-splash')
  if (!splash) return
  let panel = splash.querySelector('.boot-splash__inner')
  if (!panel) {
    panel = document.createElement('div')
    panel.className = 'boot-splash__inner'
    splash.append(panel)
  }
  panel.innerHTML = `
    <div class="boot-splash__spinner" aria-hidden="true"></div>
    <div class="boot-splash__title">正在加载工作台</div>
    <div class="boot-splash__desc">正在同步技能、智能体和后台服务状态，请稍候。</div>`
}

/** Fades the splash out and removes it; only the first call does anything. */
export function dismissBootSplash(): void {
  const splash = document.getElementById('boot-splash')
  if (!splash || splash.dataset.dismissed === '1') return
  splash.dataset.dismissed = '1'
  splash.classList.add('is-hidden')
  setTimeout(() => splash.remove(), FADE_MS)
}

/** The splash goes with the first screen that is not setup; setup takes it away itself when it is mounted. */
export function dismissSplashAfterNavigation(router: Router): void {
  // Two frames: the screen has been drawn by then, so nothing blank shows through.
  const schedule = () => requestAnimationFrame(() => requestAnimationFrame(dismissBootSplash))
  const settle = () => {
    if (router.currentRoute.value.name !== 'Setup') schedule()
    router.afterEach((to) => {
      if (to.name !== 'Setup') schedule()
    })
  }
  router.isReady().then(settle, settle)
}
