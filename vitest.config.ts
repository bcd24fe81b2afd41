import { availableParallelism } from 'node:os';
import { configDefaults, defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** They take minutes, which their size does not tell. Begun last, one of them would leave the other workers idle. */
const LONGEST = /\/(everyView|meeting|afterMeeting|liveMeeting|dictationMishaps)\.e2e\.ts$/;

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) => (LONGEST.test(moduleId) ? 0 : 1);
    return (await super.sort(files)).toSorted((one, other) => rank(one) - rank(other));
  }
}

/** Limits only end what hangs. Tests start real programs, which take their time on a busy machine. */
const patience = {
  setupFiles: ['tests/setupWaiting.ts'],
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
};

const onDesktop = {
  ...patience,
  environment: 'node',
  testTimeout: 240_000,
  hookTimeout: 240_000,
  // Whole: what stood on the page tells why one failed on another machine
  chaiConfig: { truncateThreshold: 0 },
};
/** It counts milliseconds of sound, which a browser loses while other tests take the processors from it. */
const ALONE = 'tests/desktop/recording.e2e.ts';

/** They need packages of their own, which `scripts/test` installs. */
const CLIENTS = 'tests/servers/providers/*.test.ts';

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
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
          exclude: [...configDefaults.exclude, CLIENTS],
        },
      },
      { test: { ...patience, name: 'clients', environment: 'node', include: [CLIENTS] } },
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
          ...onDesktop,
          name: 'desktop',
          include: ['tests/desktop/**/*.e2e.ts'],
          exclude: [ALONE],
          // Each file has its own desktop, with programs that fill several processors at times. Often they wait for each other
          maxWorkers: Math.max(2, Math.round(0.4 * availableParallelism())),
          sequence: { groupOrder: 1 },
        },
      },
      // The next two run in a Debian 13, beside the others: see `tests/desktops/inDebian13` and `tests/package/installInDebian13`
      {
        test: {
          ...onDesktop,
          name: 'wayland',
          include: ['tests/desktops/*.e2e.ts'],
          maxWorkers: 1,
          sequence: { groupOrder: 3 },
        },
      },
      { test: { ...onDesktop, name: 'package', include: ['tests/package/*.e2e.ts'] } },
      { test: { ...onDesktop, name: 'desktop-alone', include: [ALONE], sequence: { groupOrder: 2 } } },
    ],
  },
});
