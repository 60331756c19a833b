import type { Answer } from '#bridge/index.ts'

/**
 * The good answer of the host, or a failure with the host's text. `undefined` is a method that the running bridge lacks:
 * `expectAnswer(launcher().agentsList?.(), '读取失败')`.
 */
export async function expectAnswer<Result extends object>(
  asked: Promise<Answer<Result>> | undefined,
  failure: string,
): Promise<Answer<Result> & { success: true }> {
  const answer = await asked
  if (!answer?.success) throw new Error(answer?.error?.trim() || failure)
  return answer as Answer<Result> & { success: true }
}
