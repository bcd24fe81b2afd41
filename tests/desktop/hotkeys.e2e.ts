/*
 * Presses keys on a virtual X desktop and checks which messages the hotkey service pushes for
 * them. The service and its X11 shortcuts are the real ones, while the settings, windows and
 * dialogs around them are fakes. One service and one push log serve the whole run: a key goes in
 * through hold or desktop.key, and told reads the names of what came out. The last test changes
 * the activation mode and does not change it back, so the toggling tests have to come before it.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { translate } from '../../src/service/core/i18nMain.ts';
import { createHotkeys, type Hotkeys } from '../../src/service/hotkeys/createHotkeys.ts';
import { FakeSettings } from '../../src/service/hotkeys/testing/fakes.ts';
import { InputState } from '../../src/service/windows/inputState.ts';
import { FakeShell, FakeWindow, PushLog } from '../../src/service/windows/testing/fakeShell.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { X11Shortcuts } from '../../src/shell/x11/shortcuts.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const nothing = () => undefined;
const push = new PushLog();
/** What the service has said of its work. */
const log: string[] = [];
let desktop: VirtualDesktop;
let server: XServer;
let keyboard: Hotkeys;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  server = await XServer.connect();
  const settings = Object.assign(new FakeSettings(), {
    getVoiceAgentKey: () => 'Control+Alt+V',
    getTranslationKey: () => 'Control+Super',
    getMeetingKey: () => '',
    saveVoiceAgentKey: nothing,
    saveTranslationKey: nothing,
    saveMeetingKey: nothing,
  });
  keyboard = createHotkeys({
    platform: 'linux',
    userData: desktop.home,
    shell: {
      shortcuts: new X11Shortcuts(server),
      storageItem: async () => null,
      dialogs: new FakeShell().dialogs,
    },
    settings,
    input: new InputState(),
    pill: {
      window: new FakeWindow(1, { path: '/' }),
      placement: { cancelPendingPlacement: nothing },
      showDictationPanel: nothing,
      hideAtRest: nothing,
    },
    controlPanel: () => null,
    agentPill: { available: false, showAgentDictationPill: nothing },
    captureTarget: async () => null,
    isAccessibilityTrusted: () => true,
    startManualMeeting: async () => undefined,
    hub: { push, handle: nothing },
    translate,
    logger: { ...silentLogger, debug: (line) => void log.push(String(line)) },
    env: desktop.env,
  });
  await keyboard.start();
  await untilListening(1); // to Control+Super
});
beforeEach(() => {
  // Emptied in place, because the service was given this very PushLog when it was made.
  push.sent.length = 0;
});
afterAll(async () => {
  // The service stops before the X connection that its shortcuts use, and the desktop goes last.
  await keyboard.stop();
  server.stop();
  await desktop.stop();
});

async function hold(key: string, milliseconds: number): Promise<void> {
  await desktop.run('xdotool', ['keydown', key]);
  await delay(milliseconds);
  await desktop.run('xdotool', ['keyup', key]);
}
const told = () => push.sent.map(([name]) => name);
/** Settles when so many key listeners have begun. What is pressed before is lost on them. */
const untilListening = (listeners: number) =>
  vi.waitFor(() => expect(log.filter((line) => line.includes('listener ready'))).toHaveLength(listeners));

it.each([
  ['a tap', 20],
  ['a key that repeats because it is held', 1200],
])('toggles once for %s', async (_, milliseconds) => {
  await hold('F8', milliseconds);
  // The poll ends at the first toggle. The full list is compared only after a pause, so that a
  // second toggle from a repeating key would show up as an extra entry.
  await expect.poll(told).toContain('onToggleDictation');
  await delay(200); // for a second one
  expect(told()).toEqual(['onPrepareDictation', 'onToggleDictation']);
});

it.each([
  ['ctrl+alt+v', 'onToggleVoiceAgent'],
  ['ctrl+super', 'onToggleTranslation'],
])('answers to %s with %s', async (keys, toggle) => {
  await desktop.key(keys);
  await expect.poll(told).toEqual(['onPrepareDictation', toggle]);
});

it('dictates for as long as the key is held', async () => {
  expect(await keyboard.hotkeys.chooseActivationMode('push')).toBe(true);
  // The log is not emptied between tests. The line from beforeAll still counts, so the listener
  // for the new mode is the second.
  await untilListening(2);
  await hold('F8', 900);
  await expect.poll(told).toEqual(['onPrepareDictation', 'onStartDictation', 'onStopDictation']);
});
