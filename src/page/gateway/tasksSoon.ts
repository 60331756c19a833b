import { unwrapCronJobs, type CronJob } from '#shared/cron/records.ts'
import { launcher } from '../launcher/launcher.ts'
import { pause } from './recovery.ts'

const PATIENCE_MS = 1000

/** The scheduled tasks, for questions that mention them. Whoever leaves a gateway that hangs, or deletes an agent for it, does not wait for them. */
export async function listTasksSoon(): Promise<CronJob[]> {
  const asked = launcher().scheduledTasksList?.()
  const answer = await Promise.race([asked, pause(PATIENCE_MS)]).catch(() => undefined)
  return unwrapCronJobs(answer?.data)
}
