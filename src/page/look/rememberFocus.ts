/** Who had the focus, the newest first. What covers the workbench can follow upon something that is on its way out itself. */
let owners: readonly Element[] = []

/** Called while something that covers the workbench opens; the answer is called once it has gone. Whoever was about to write goes on. */
export function rememberFocus(): () => void {
  const cameFrom = document.activeElement
  owners = [cameFrom, ...owners].filter((one) => one !== null).filter((one) => one.isConnected && one !== document.body)
  return () => {
    const owner = owners.find((one) => one.isConnected)
    if (document.activeElement === document.body && owner instanceof HTMLElement) owner.focus({ preventScroll: true })
  }
}
