// Writes the setup state of this process's home for ever. A test ends it at some moment.
import { writeBrimletSetupState } from '#host/runtime/setupState.ts'

for (let count = 0; ; count++) {
  writeBrimletSetupState({ diriDuzuChannelResetErrors: Array.from({ length: 2000 }, () => `text ${count}`) })
  if (count === 0) process.stdout.write('ready\n')
}
