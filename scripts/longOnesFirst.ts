import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They would keep everybody waiting at the end: most of them wait for programs, and leave the machine to others. */
const LONG =
  /\/(?:(?:package|channels|applications|applicationPages|paidOnce|firstRun)\.journey|(?:startRequest|binding|feishuConversation|stop|windowsRun|websiteCover|readiness|scenes)\.test)\.ts$/

export class LongOnesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    return [
      ...sorted.filter(({ moduleId }) => LONG.test(moduleId)),
      ...sorted.filter(({ moduleId }) => !LONG.test(moduleId)),
    ]
  }
}
