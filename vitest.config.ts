import { defineConfig } from 'vitest/config';

/** Limits only end what hangs. Tests start real programs, which take their time on a busy machine. */
const patience = {
  setupFiles: ['tests/setupWaiting.ts'],
  testTimeout: 30_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patience,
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
          ...patience,
          name: 'window',
          environment: 'happy-dom',
          include: ['src/window/**/*.test.{ts,tsx}', 'src/locales/**/*.test.ts'],
          setupFiles: [...patience.setupFiles, 'tests/setupWindow.ts'],
        },
      },
      {
        test: {
          ...patience,
          name: 'desktop',
          environment: 'node',
          include: ['tests/desktop/**/*.e2e.ts'],
          // Each file has its own desktop, with programs that fill several processors
          maxWorkers: '40%',
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
