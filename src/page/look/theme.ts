import { defineStore } from 'pinia'

export type ThemeMode = 'light' | 'dark'
const STORAGE_KEY = 'quelvar-theme'
/** The client has one theme. Screens may ask for another, and get this one. */
const EFFECTIVE_MODE: ThemeMode = 'light'

function applyThemeMode(_mode: ThemeMode): void {
  if (typeof document === 'undefined') return
  document.documentElement.style.colorScheme = EFFECTIVE_MODE
  for (const element of [document.documentElement, document.body]) {
    element.dataset.theme = EFFECTIVE_MODE
    element.classList.remove('dark')
    element.classList.add(EFFECTIVE_MODE)
  }
}

export const useThemeStore = defineStore('theme', {
  state: () => ({ mode: EFFECTIVE_MODE as ThemeMode }),
  getters: {
    isDark: (state) => state.mode === 'dark',
    isLight: (state) => state.mode === 'light',
  },
  actions: {
    initialize() {
      this.setMode(EFFECTIVE_MODE)
    },
    setMode(mode: ThemeMode) {
      this.mode = EFFECTIVE_MODE
      applyThemeMode(mode)
      try {
        localStorage.setItem(STORAGE_KEY, JSON.stringify({ mode: this.mode }))
      } catch {
        // Without page storage the theme still holds for this run.
      }
    },
    toggleMode() {
      this.setMode(this.isDark ? 'light' : 'dark')
    },
  },
})
