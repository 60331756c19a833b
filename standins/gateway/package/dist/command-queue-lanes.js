// Work that must not overlap shares a lane; a lane does one thing at a time, in order.
const lanes = new Map()
let draining = false

export function enqueue(lane, task) {
  if (draining) return Promise.reject(new Error('service restart: the gateway takes no new work'))
  const state = lanes.get(lane) ?? { size: 0, tail: Promise.resolve() }
  lanes.set(lane, state)
  state.size += 1
  const result = state.tail.then(task)
  state.tail = result.catch(() => {}).finally(() => {
    state.size -= 1
    if (state.size === 0) lanes.delete(lane)
  })
  return result
}

/** How much a lane holds, running work included. */
function getQueueSize(lane) {
  return lanes.get(lane)?.size ?? 0
}

/** True from the moment the gateway prepares to stop or restart. */
function isGatewayDraining() {
  return draining
}

export function setGatewayDraining(value) {
  draining = value
}

// The client looks these up by "name as alias".
// eslint-disable-next-line no-useless-rename
export { getQueueSize as getQueueSize, isGatewayDraining as isGatewayDraining }
