import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'service',
          environment: 'node',
          include: [
            'src/{shared,service,shell,engines}/**/*.test.ts',
            'scripts/**/*.test.ts',
            'tests/servers/**/*.test.ts',
          ],
        },
      },
      {
        oxc: { jsx: { runtime: 'automatic' } },
        test: {
          name: 'window',
          environment: 'happy-dom',
          include: ['src/window/**/*.test.{ts,tsx}', 'src/locales/**/*.test.ts'],
          setupFiles: ['tests/setupWindow.ts'],
        },
      },
      {
        test: {
          name: 'desktop',
          environment: 'node',
          include: ['tests/desktop/**/*.e2e.ts'],
          // Each file has its own desktop, with programs that fill several processors
          maxWorkers: '25%',
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 120_000,
          // A desktop takes its time on a busy machine
          expect: { poll: { timeout: 10_000 } },
        },
      },
    ],
  },
});
