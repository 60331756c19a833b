/** Milliseconds that a piece of work computes. Unlike a clock, this leaves out the time that a busy machine gives to others. */
export function measureComputing(work: () => void): number {
  const before = process.threadCpuUsage()
  work()
  const { user, system } = process.threadCpuUsage(before)
  return (user + system) / 1000
}
