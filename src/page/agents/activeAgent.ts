import { getCurrentScope, onScopeDispose, ref } from 'vue'
import type { ActiveAgent } from './slices.ts'

type Step = { run: (agentId: string) => void }

export function useActiveAgent(): ActiveAgent {
  const activeAgentId = ref('')
  const agentTab = ref('chat')
  const leaving = new Set<Step>()

  return {
    activeAgentId,
    agentTab,
    setAgentTab(tab) {
      agentTab.value = tab
    },
    switchTo(agentId) {
      const previous = activeAgentId.value
      const next = agentId.trim()
      if (next === previous) return
      if (previous) runSteps(leaving, previous)
      activeAgentId.value = next
    },
    onLeave: (run) => keep(leaving, { run }),
  }
}

/** A step that fails must not leave the workbench between two agents. */
function runSteps(steps: Set<Step>, agentId: string): void {
  for (const { run } of steps) {
    try {
      run(agentId)
    } catch (error) {
      console.error('[quelvar] a step of the agent switch failed:', error)
    }
  }
}

function keep(steps: Set<Step>, step: Step): () => void {
  steps.add(step)
  const release = () => {
    steps.delete(step)
  }
  if (getCurrentScope()) onScopeDispose(release)
  return release
}
