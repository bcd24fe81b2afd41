import { expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { MessageBox } from '../../../shell/index.ts';
import { type Answers, aSession, FakePrograms, failed } from '../testing/fakePrograms.ts';
import { LinuxPasteSetup, listSetupProblems } from './linuxPasteSetup.ts';

const ready = {
  hasYdotool: true,
  hasYdotoold: true,
  daemonRunning: true,
  hasService: true,
  hasUinput: true,
  hasGroup: true,
};

it.each([
  [{}, []],
  [
    {
      hasYdotool: false,
      hasYdotoold: false,
      daemonRunning: false,
      hasService: false,
      hasUinput: false,
      hasGroup: false,
    },
    [
      'ydotool is not installed',
      'ydotoold (daemon) is not',
      '/dev/uinput is not accessible',
      'Your user is not in',
    ],
  ],
  [{ hasService: false, daemonRunning: false }, ['No systemd service found']],
  [{ daemonRunning: false }, ['ydotoold service exists but is not running']],
])('names what is missing with %j', (facts, expected) => {
  const problems = listSetupProblems({ ...ready, ...facts });
  expect(problems).toEqual(expected.map((start) => expect.stringContaining(`- ${start}`)));
});

function aSetup(answers: Answers, wayland?: object) {
  const programs = new FakePrograms(answers);
  const message = vi.fn(async (_box: MessageBox) => 0);
  const needs = { platform: 'linux', session: aSession(wayland), programs, dialogs: { message } } as const;
  return { setup: new LinuxPasteSetup({ ...needs, logger: silentLogger }), message, programs };
}

it('tells the user of an incomplete set-up, but only on Wayland', async () => {
  const wayland = aSetup({}, {});
  await wayland.setup.ensureYdotool();
  expect(wayland.message).toHaveBeenCalledWith(
    expect.objectContaining({
      title: 'Wayland Paste Setup',
      detail: expect.stringMatching(/- ydotool is not.*\n\n- ydotoold/),
    }),
  );
  const x11 = aSetup({});
  await x11.setup.ensureYdotool();
  expect([x11.message.mock.calls, x11.programs.runs]).toEqual([[], []]);
});

it('answers what the settings show', async () => {
  const systemctl = (args: readonly string[]) =>
    args.at(-1) === 'ydotool' ? { stdout: 'active\n' } : failed;
  const { setup } = aSetup(
    { systemctl, ydotool: {}, xclip: {}, groups: { stdout: 'users uinput' } },
    { isKde: true },
  );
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
