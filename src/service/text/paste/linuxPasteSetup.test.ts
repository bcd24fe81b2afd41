import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { aSession, FakePrograms, failed } from '../testing/fakePrograms.ts';
import { LinuxPasteSetup } from './linuxPasteSetup.ts';

it('answers what the settings show', async () => {
  const systemctl = (args: readonly string[]) =>
    args.at(-1) === 'ydotool' ? { stdout: 'active\n' } : failed;
  const programs = new FakePrograms({
    systemctl,
    ydotool: {},
    xclip: {},
    groups: { stdout: 'users uinput' },
  });
  const session = aSession({ desktop: 'kde' });
  const setup = new LinuxPasteSetup({ platform: 'linux', session, programs, logger: silentLogger });
  expect(await setup.getYdotoolStatus()).toMatchObject({
    isLinux: true,
    isWayland: true,
    hasYdotool: true,
    hasYdotoold: false,
    daemonRunning: true,
    hasGroup: true,
    hasXclip: true,
    hasXsel: false,
  });
});
