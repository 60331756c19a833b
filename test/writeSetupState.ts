// Writes the setup state of this process's home again and again. A test ends it at some moment;
// if that test was ended itself, this stops on its own.
import { writeBrimletSetupState } from '#host/runtime/setupState.ts'

const end = Date.now() + 5000
for (let count = 0; Date.now() < end; count++) {
  writeBrimletSetupState({ diriDuzuChannelResetErrors: Array.from({ length: 2000 }, () => `text ${count}`) })
  if (count === 0) process.stdout.write('ready\n')
}
