/** The work that the main agent gives to others, as long as its chat is open: followed, shown in detail, stopped, taken home. */
import type { Ref } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { collapseText } from '../../gateway/collaboration.ts'
import type { Connection } from '../../gateway/slices.ts'
import { createLiveActivities } from './liveActivities.ts'
import { createMessageSubscriptions } from './messageSubscriptions.ts'
import { createResidentTasks } from './residentTasks.ts'
import { useTaskActions } from './taskActions.ts'
import { createTaskDetail } from './taskDetail.ts'
import { useTaskTracker } from './taskTracker.ts'

export interface CollaborationNeeds {
  connection: Connection
  agents: Readonly<Ref<readonly AgentRecord[]>>
  /** The session of the main agent's chat; empty while another agent is open. */
  mainSession: Readonly<Ref<string>>
  isChatBusy: Readonly<Ref<boolean>>
}

export function useCollaboration({ connection, agents, mainSession, isChatBusy }: CollaborationNeeds) {
  const activities = createLiveActivities()
  const resident = createResidentTasks((tasks) => {
    activities.prune(tasks)
    subscriptions.sync()
  })
  const subscriptions = createMessageSubscriptions({
    connection,
    mainSession: () => mainSession.value,
    childSessions: () => resident.tasks.value.map(({ childSessionKey }) => collapseText(childSessionKey)),
  })
  const detail = createTaskDetail({ connection, agents: () => agents.value, follow: subscriptions.ensure })
  const tracker = useTaskTracker({
    connection,
    agents,
    mainSession,
    isChatBusy,
    resident,
    activities,
    subscriptions,
    detail,
  })
  const actions = useTaskActions({ connection, resident, subscriptions, detail, tracker })
  return {
    tasks: tracker.tasks,
    hasActiveTasks: tracker.hasActiveTasks,
    loading: tracker.loading,
    listWorking: tracker.listWorking,
    refresh: () => tracker.refresh(),
    detail: detail.shown,
    detailLoading: detail.loading,
    openDetail: detail.open,
    closeDetail: detail.close,
    ...actions,
  }
}
