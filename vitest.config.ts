import { defineConfig } from 'vitest/config'
import { pagePlugins } from './vite.config.ts'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          include: ['src/{shared,bridge,shell,host}/**/*.test.ts', 'standins/**/*.test.ts', 'scripts/**/*.test.ts'],
          testTimeout: 20_000,
        },
      },
      {
        plugins: pagePlugins({ importStyle: false }),
        test: { name: 'page', environment: 'happy-dom', include: ['src/page/**/*.test.ts'] },
      },
    ],
  },
})
