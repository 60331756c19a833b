import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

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
        plugins: [vue()],
        test: { name: 'page', environment: 'happy-dom', include: ['src/page/**/*.test.ts'] },
      },
    ],
  },
})
