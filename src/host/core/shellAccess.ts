import type { DesktopShell, MainWindow } from '#shell/index.ts'

/** The desktop shell of this run and its one main window; the entry module sets them. */
let currentShell: DesktopShell | undefined
let currentWindow: MainWindow | undefined

export function shell(): DesktopShell {
  if (!currentShell) throw new Error('The desktop shell is not there yet')
  return currentShell
}

/** For what also has an answer without a shell: paths in a test or a script. */
export const shellIfAny = () => currentShell

export function useShell(next: DesktopShell | undefined): void {
  currentShell = next
}

/** The main window while it exists. */
export const mainWindow = () => (currentWindow && !currentWindow.isDestroyed() ? currentWindow : undefined)

export function setMainWindow(next: MainWindow | undefined): void {
  currentWindow = next
}
