/** Loaded into the client's host beside its own modules: writes as many log lines at once as it is told. */
process.on('message', (lines: number) => {
  void import('../../src/host/core/launcherLog.ts').then(({ logLine }) => {
    for (let line = 0; line < lines; line++) logLine(`[bench] line ${line} of a command that has much to tell`)
  })
})
