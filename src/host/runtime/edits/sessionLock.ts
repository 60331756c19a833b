import { indentLines } from './moduleFiles.ts'

/** The start of the text with which the edited controller refuses late writes; it also tells an edited module. */
export const DIRIDUZU_ABORT_SESSION_LOCK_PATCH_MARKER = 'embedded attempt session lock controller is disposed:'

const REACQUIRE_GUARD = 'if (controllerDisposed || heldLock) return'
const REQUIRED = [
  'let controllerDisposed = false',
  'const assertControllerNotDisposed = () => {',
  DIRIDUZU_ABORT_SESSION_LOCK_PATCH_MARKER,
  REACQUIRE_GUARD,
  'controllerDisposed = true',
]

export const holdsSessionLockController = (text: string) =>
  text.includes('function createEmbeddedAttemptSessionLockController(')

/** The places in the controller, in order. `before` and `after` are put around the place's own first line. */
const INSERTIONS: Array<{ label: string; place: RegExp; edit: (indent: string, found: string) => string }> = [
  {
    label: 'controller state',
    place: /^([ \t]*)let heldLock = await acquireLock\(sessionFile\)/m,
    edit: (indent, found) =>
      `${found}\n${indentLines(
        indent,
        `let controllerDisposed = false
const assertControllerNotDisposed = () => {
  if (!controllerDisposed) return
  throw Object.assign(new Error(\`${DIRIDUZU_ABORT_SESSION_LOCK_PATCH_MARKER} \${sessionFile}\`), { name: 'AbortError' })
}`,
      )}`,
  },
  {
    label: 'write-lock acquisition',
    place: /^([ \t]*)await heldLockDrain(?=;?\r?\n[ \t]*return heldLock \? )/m,
    edit: (indent, found) => `${found}\n${indent}assertControllerNotDisposed()`,
  },
  {
    label: 'owned write-lock acquisition',
    place: /^([ \t]*)const ownedLock = await acquireWriteLock\(\)/m,
    edit: (indent, found) =>
      `${found}\n${indentLines(indent, 'if (controllerDisposed) {\n  await ownedLock.release()\n  assertControllerNotDisposed()\n}')}`,
  },
  {
    label: 'prompt reacquire',
    place:
      /^([ \t]*)if \(heldLock\) return;?\r?\n([ \t]*const lock = await acquireLock\(sessionFile\);?)(?=\r?\n[ \t]*heldLock = lock)/m,
    edit: (indent, found) =>
      `${indent}${REACQUIRE_GUARD}\n${found.slice(found.indexOf('\n') + 1)}\n${indentLines(indent, 'if (controllerDisposed) {\n  await lock.release()\n  return\n}')}`,
  },
  {
    label: 'guarded session write',
    place: /^([ \t]*)async writeSession\(write\) \{/m,
    edit: (indent, found) => `${found}\n${indent}  assertControllerNotDisposed()`,
  },
  {
    label: 'cleanup acquisition',
    place: /^([ \t]*)async acquireForCleanup\(\) \{/m,
    edit: (indent, found) => `${found}\n${indent}  if (controllerDisposed) return NOOP_LOCK`,
  },
  {
    label: 'controller disposal',
    place: /^([ \t]*)async dispose\(\) \{/m,
    edit: (indent, found) => `${found}\n${indent}  controllerDisposed = true`,
  },
]

/** After its end, an attempt neither takes the transcript's lock again nor writes through it. */
export function patchDiriDuzuAbortSessionLockLifecycleSource(source: string, filePath: string): string {
  if (source.includes(DIRIDUZU_ABORT_SESSION_LOCK_PATCH_MARKER)) return source
  return INSERTIONS.reduce((text, { label, place, edit }) => {
    if (!place.test(text))
      throw new Error(`abort session-lock lifecycle patch could not locate ${label} in ${filePath}`)
    return text.replace(place, (found, indent: string) => edit(indent, found))
  }, source)
}

export function validateDiriDuzuAbortSessionLockLifecyclePatch(text: string, filePath: string): void {
  const missing = REQUIRED.find((piece) => !text.includes(piece))
  if (missing)
    throw new Error(`abort session-lock lifecycle patch missing required snippet "${missing}" in ${filePath}`)
}
