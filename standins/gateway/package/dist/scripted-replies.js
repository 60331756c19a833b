// Tests and demonstrations can say what an agent answers; otherwise the model is asked.
let source = null

/** @param {((target: { key: string, agent: any }) => Function | undefined) | null} take */
export function setScriptSource(take) {
  source = take
}

export const takeScriptedReply = (target) => source?.(target)
