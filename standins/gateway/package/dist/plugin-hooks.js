const hooks = new Map()

export function addPluginHook(name, hook) {
  hooks.set(name, [...(hooks.get(name) ?? []), hook])
}

export const clearPluginHooks = () => hooks.clear()

/** Runs a hook in every plugin that has it. One plugin's failure is its own. */
export async function runPluginHook(name, event, context) {
  const answers = []
  for (const { pluginId, run } of hooks.get(name) ?? []) {
    try {
      answers.push(await run(event, context))
    } catch (error) {
      process.stderr.write(`[plugins] ${pluginId} failed in ${name}: ${error.message}\n`)
    }
  }
  return answers
}
