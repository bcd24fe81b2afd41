import { describe, expect, test, vi } from 'vitest';
import type { ActivationMode } from '../../shared/hotkeys/hotkeyClasses.ts';
import type { Platform } from '../../shared/platform.ts';
import { aHotkeyManager, FakeDesktopShortcuts, FakeSettings } from './testing/fakes.ts';

const nothing = () => undefined;
const inUse = (hotkey: string) => `Could not register "${hotkey}". It may be in use by another application.`;

describe('a slot', () => {
  test('tells which of its hotkeys was pressed', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager();
    const press = vi.fn();
    expect(await hotkeys.registerSlot('meeting', 'F7, Control+,', press)).toEqual({
      success: true,
      hotkey: 'F7',
      hotkeys: ['F7', 'Control+,'],
    });
    shortcuts.press('Control+,');
    expect(press.mock.calls).toEqual([['Control+,']]);
  });

  test.each([
    ['Esc', 'cancel', 'Escape', 'Cancel recording'],
    ['Alt+Control+K', 'meeting', 'ctrl+RightAlt+k', 'Meeting Mode Shortcut'],
    ['F8', 'dictation', 'f8', 'Dictation Shortcut'],
  ] as const)('is refused %s while %s holds %s', async (hotkey, holder, held, title) => {
    const { hotkeys, shortcuts } = aHotkeyManager();
    await hotkeys.registerSlot(holder, held, nothing);
    const before = [...shortcuts.held.keys()];
    expect(await hotkeys.registerSlot('voiceAgent', `F9,${hotkey}`, nothing)).toEqual({
      success: false,
      error: `This shortcut is already used for ${title}.`,
      reason: 'slot_conflict',
      conflictSlot: holder,
    });
    expect([...shortcuts.held.keys()]).toEqual(before);
  });

  test('never loses its hotkeys to a list that is refused', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager();
    const press = vi.fn();
    await hotkeys.registerSlot('meeting', 'F7,F10', press);
    shortcuts.taken.add('F9');
    const answer = await hotkeys.registerSlot('meeting', 'F6,F10,F9', nothing, { atomic: true });
    expect(answer).toEqual({
      success: false,
      error: `${inUse('F9')} Try: Pause, ScrollLock`,
      reason: 'registration_failed',
      suggestions: ['Pause', 'ScrollLock'],
    });
    expect([...shortcuts.held.keys()]).toEqual(['F7', 'F10']);
    shortcuts.press('F10');
    expect(press.mock.calls).toEqual([['F10']]);
    expect(hotkeys.getSlotHotkeys('meeting')).toEqual(['F7', 'F10']);
  });

  test('takes what it can get of a list that may be incomplete', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager({ platform: 'win32' });
    expect(await hotkeys.registerSlot('meeting', 'GLOBE,F8', nothing)).toEqual({
      success: true,
      hotkey: 'F8',
      hotkeys: ['F8'],
      failures: [{ hotkey: 'GLOBE', error: 'The Globe key is only available on macOS.' }],
    });
    expect([...shortcuts.held.keys()]).toEqual(['F8']);
  });

  test('keeps a key that is only written in another way', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager();
    await hotkeys.registerSlot('meeting', 'Escape', nothing);
    await hotkeys.registerSlot('meeting', 'Esc', nothing);
    expect([...shortcuts.held.keys()]).toEqual(['Escape']);
    await hotkeys.unregisterSlot('meeting');
    expect([...shortcuts.held.keys()]).toEqual([]);
  });

  test.each<[Platform, string, string | undefined]>([
    ['darwin', 'GLOBE', undefined],
    ['darwin', 'MouseButton4', undefined],
    ['linux', 'MouseButton4', 'Mouse button shortcuts are currently supported on macOS only.'],
    ['darwin', 'Fn+K', 'The Globe/Fn key can only be used by itself.'],
    ['linux', 'RightControl', undefined],
    ['linux', 'Control+Super', undefined],
    ['linux', ' , ', inUse(' , ')],
  ])('on %s answers to %s without the shell, or says why not: %s', async (platform, hotkey, error) => {
    const { hotkeys, shortcuts } = aHotkeyManager({ platform });
    // The place of the default, which dictation holds until it is bound
    await hotkeys.unregisterSlot('dictation');
    const answer = await hotkeys.registerSlot('meeting', hotkey, nothing);
    expect(answer.success ? undefined : answer.error).toBe(error);
    expect(shortcuts.held.size).toBe(0);
  });
});

describe('the dictation hotkey at the start', () => {
  test('steps in for a taken one only with a key that no other slot is waiting for', async () => {
    const { hotkeys, shortcuts, settings } = aHotkeyManager();
    settings.voiceAgentKey = 'F9';
    shortcuts.taken.add('F8');
    await hotkeys.initializeHotkey(nothing);
    expect(hotkeys.getSlotHotkeys('dictation')).toEqual(['Control+Shift+Space']);
    expect(await hotkeys.registerSlot('voiceAgent', 'F9', nothing)).toMatchObject({ success: true });
  });

  test.each([
    { saved: 'F7', taken: [], bound: ['F7'], stored: 'F7', told: [['onDictationKeyActive', 'F7']] },
    {
      saved: 'F7,F10',
      taken: ['F10'],
      bound: ['F7'],
      stored: 'F7,F10',
      told: [
        ['onDictationKeyActive', 'F7'],
        [
          'onHotkeyRegistrationFailed',
          { hotkey: 'F10', error: inUse('F10'), suggestions: ['F8', 'F9', 'Control+Shift+Space'] },
        ],
      ],
    },
    { saved: '', taken: [], bound: ['F8'], stored: '', told: [['onDictationKeyActive', 'F8']] },
    {
      saved: 'F7',
      taken: ['F7'],
      bound: ['F8'],
      stored: 'F7',
      told: [
        ['onDictationKeyActive', 'F8'],
        ['onHotkeyFallbackUsed', { original: 'F7', fallback: 'F8' }],
      ],
    },
    {
      saved: '',
      taken: ['F8'],
      bound: ['F9'],
      stored: '',
      told: [
        ['onDictationKeyActive', 'F9'],
        ['onHotkeyFallbackUsed', { original: 'F8', fallback: 'F9' }],
      ],
    },
  ])('saved "$saved", $taken held by others: $bound', async ({ saved, taken, bound, stored, told }) => {
    const { hotkeys, shortcuts, push, settings } = aHotkeyManager();
    settings.dictationKey = saved;
    for (const key of taken) shortcuts.taken.add(key);
    void hotkeys.initializeHotkey(nothing);
    // The first run asks while the desktop may still be getting ready
    expect(await hotkeys.getEffectiveDefaultHotkey()).toBe(saved ? 'F8' : bound[0]);
    expect([...shortcuts.held.keys()]).toEqual(bound);
    expect(hotkeys.getSlotHotkeys('dictation')).toEqual(bound);
    expect(settings.dictationKey).toBe(stored);
    expect(push.sent).toEqual(told);
  });

  test('is no chord that nobody would see', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager({
      canWatchChords: () => false,
    });
    shortcuts.taken.add('Control+Super');
    await hotkeys.initializeHotkey(nothing);
    expect([hotkeys.currentHotkey, await hotkeys.chooseActivationMode('push')]).toEqual(['F8', true]);
  });

  test('comes from the windows when the settings file has none', async () => {
    const { hotkeys, settings } = aHotkeyManager({ readWindowSetting: async () => 'F6' });
    await hotkeys.initializeHotkey(nothing);
    expect([hotkeys.currentHotkey, settings.dictationKey]).toEqual(['F6', 'F6']);
  });

  test('is the Globe key of a Mac, and stays so', async () => {
    const { hotkeys, shortcuts, settings } = aHotkeyManager({ platform: 'darwin' });
    await hotkeys.initializeHotkey(nothing);
    expect([hotkeys.currentHotkey, settings.dictationKey, shortcuts.held.size]).toEqual([
      'GLOBE',
      'GLOBE',
      0,
    ]);
    expect(hotkeys.getMacNativeListenerConfig()).toEqual({
      mouseButtons: [],
      suppressGlobeAction: true,
    });
  });

  test('survives a new window of the pill, and so do the other slots', async () => {
    const { hotkeys, shortcuts } = aHotkeyManager();
    await hotkeys.initializeHotkey(nothing);
    await hotkeys.registerSlot('meeting', 'F7', nothing);
    await hotkeys.initializeHotkey(nothing);
    expect([...shortcuts.held.keys()]).toEqual(['F8', 'F7']);
  });
});

describe('a chosen dictation hotkey', () => {
  test('is bound, announced and stored', async () => {
    const { hotkeys, push, settings } = aHotkeyManager();
    expect(await hotkeys.updateHotkey('F7, F8', nothing)).toEqual({
      success: true,
      message: 'Hotkey updated to: F7,F8',
    });
    expect(settings.dictationKey).toBe('F7,F8');
    expect(push.sent).toEqual([
      ['onDictationKeyActive', 'F7,F8'],
      ['onSettingUpdated', { key: 'dictationKey', value: 'F7,F8' }],
    ]);
  });

  test('that is taken changes nothing', async () => {
    const { hotkeys, shortcuts, push, settings } = aHotkeyManager();
    await hotkeys.updateHotkey('F8', nothing);
    push.sent.length = 0;
    shortcuts.taken.add('Super+K');
    expect(await hotkeys.updateHotkey('Super+K', nothing)).toEqual({
      success: false,
      message:
        '"Super+K" may be reserved by your desktop environment. Try: Ctrl+Super, Ctrl+Shift+K, Super+Shift+R',
      suggestions: ['Control+Super', 'Control+Shift+K', 'Super+Shift+R'],
    });
    expect([...shortcuts.held.keys(), settings.dictationKey, ...push.sent]).toEqual(['F8', 'F8']);
  });
});

describe('holding to talk', () => {
  test('needs a key of a Mac that reports its release', async () => {
    const { hotkeys, push } = aHotkeyManager({ platform: 'darwin' });
    await hotkeys.updateHotkey('F8', nothing);
    push.sent.length = 0;
    expect(await hotkeys.chooseActivationMode('push')).toBe(false);
    const error =
      'Hold-to-talk needs a key macOS can see you release: Globe, a right-side key like Right Option, or a shortcut with a modifier. Tap works with any key.';
    expect(push.sent).toEqual([
      [
        'onHotkeyRegistrationFailed',
        { hotkey: 'F8', error, suggestions: ['F8', 'F9', 'Control+Shift+Space'] },
      ],
      ['onSettingUpdated', { key: 'activationMode', value: 'tap' }],
    ]);
    await hotkeys.updateHotkey('RightOption', nothing);
    expect(await hotkeys.chooseActivationMode('push')).toBe(true);
    expect(await hotkeys.updateHotkey('F8', nothing)).toEqual({ success: false, message: error });
  });

  test('rests for a run that can see no key let go, and is what the next one begins with', async () => {
    const settings = new FakeSettings();
    settings.activationMode = 'push';
    const { hotkeys, push } = aHotkeyManager({ canWatchKeys: () => false }, settings);
    await hotkeys.initializeHotkey(nothing);
    expect([hotkeys.activationMode, settings.activationMode]).toEqual(['tap', 'push']);
    expect(push.sent.at(-1)).toEqual(['onSettingUpdated', { key: 'activationMode', value: 'tap' }]);
    expect(await hotkeys.chooseActivationMode('push')).toBe(false);
  });

  test('lets key listeners watch what the shell cannot', async () => {
    const { hotkeys } = aHotkeyManager({ platform: 'win32' });
    await hotkeys.updateHotkey('F8', nothing);
    await hotkeys.registerSlot('meeting', 'F7,RightControl,Control+Alt', nothing);
    expect(hotkeys.getNativeListenerKeys()).toEqual(['RightControl', 'Control+Alt']);
    await hotkeys.chooseActivationMode('push');
    expect(hotkeys.getNativeListenerKeys()).toEqual(['F8', 'RightControl', 'Control+Alt']);
  });

  test('gives way to tapping for good when keys can no longer be watched', async () => {
    const { hotkeys, push, settings } = aHotkeyManager();
    await hotkeys.chooseActivationMode('push');
    settings.saveActivationMode('push');
    await hotkeys.fallBackToTap();
    expect([hotkeys.activationMode, settings.activationMode]).toEqual(['tap', 'tap']);
    expect(push.sent).toEqual([['onSettingUpdated', { key: 'activationMode', value: 'tap' }]]);
  });
});

test('while a hotkey is chosen every key reaches the windows', async () => {
  const { hotkeys, shortcuts } = aHotkeyManager();
  const press = vi.fn();
  await hotkeys.updateHotkey('F8', press);
  await hotkeys.registerSlot('meeting', 'F7', nothing);
  await hotkeys.registerSlot('cancel', 'Escape', nothing);
  await hotkeys.setListeningMode(true);
  expect([...shortcuts.held.keys()]).toEqual([]);
  await hotkeys.setListeningMode(false);
  expect([...shortcuts.held.keys()]).toEqual(['F8', 'F7']);
  shortcuts.press('F8');
  expect(press).toHaveBeenCalledOnce();
});

test('quitting lets go of every key', async () => {
  const { hotkeys, shortcuts } = aHotkeyManager();
  await hotkeys.updateHotkey('F8', nothing);
  hotkeys.unregisterAll();
  hotkeys.unregisterAll();
  expect([shortcuts.held.size, hotkeys.currentHotkey]).toEqual([0, null]);
});

describe('on a desktop that binds hotkeys itself', () => {
  async function onDesktop(
    saved: string,
    prepare: (desktop: FakeDesktopShortcuts) => void = nothing,
    mode: ActivationMode = 'tap',
  ) {
    vi.useFakeTimers();
    const desktop = new FakeDesktopShortcuts();
    prepare(desktop);
    const settings = Object.assign(new FakeSettings(), { dictationKey: saved, activationMode: mode });
    const openDesktop = async () => ({ shortcuts: desktop, shellReachesDesktop: false });
    const manager = aHotkeyManager({ openDesktop }, settings);
    const ready = manager.hotkeys.initializeHotkey(nothing);
    await vi.advanceTimersByTimeAsync(1000);
    await ready;
    vi.useRealTimers();
    return { ...manager, desktop };
  }

  test('only the primary hotkey of a slot is bound, and Escape stays with the shell', async () => {
    const { hotkeys, shortcuts, desktop } = await onDesktop('F7,F8');
    await hotkeys.registerSlot('meeting', 'F9,F10', nothing);
    await hotkeys.registerSlot('cancel', 'Escape', nothing);
    expect([...desktop.held]).toEqual([
      ['dictation', 'F7 tap'],
      ['meeting', 'F9 tap'],
    ]);
    expect([...shortcuts.held.keys()]).toEqual(['Escape']);
  });

  test('the very first start binds a key that the desktop can take, without a complaint', async () => {
    const { desktop, push } = await onDesktop('');
    expect([...desktop.held]).toEqual([['dictation', 'F8 tap']]);
    expect(JSON.stringify(push.sent)).not.toMatch(/onHotkey(FallbackUsed|RegistrationFailed)/);
  });

  test('a refused hotkey leaves the old one bound', async () => {
    const { hotkeys, desktop } = await onDesktop('F7', ({ outcomes }) => {
      outcomes.set('F10', 'conflict');
    });
    await hotkeys.registerSlot('meeting', 'F9', nothing);
    const error = '"F10" is already registered by another application.';
    expect(await hotkeys.registerSlot('meeting', 'F10', nothing)).toEqual({ success: false, error });
    expect(await hotkeys.updateHotkey('F10', nothing)).toEqual({ success: false, message: error });
    expect([...desktop.held.values()].sort()).toEqual(['F7 tap', 'F9 tap']);
  });

  test.each([
    ['conflict', ['F8 tap'], [], 'F8'],
    ['unavailable', [], ['F7'], 'F7'],
  ] as const)('a start that ends in "%s" finds another way', async (outcome, onDesk, onShell, active) => {
    const { hotkeys, shortcuts, desktop } = await onDesktop('F7', ({ outcomes }) => {
      outcomes.set('F7', outcome);
    });
    expect([...desktop.held.values()]).toEqual(onDesk);
    expect([...shortcuts.held.keys()]).toEqual(onShell);
    expect(hotkeys.currentHotkey).toBe(active);
  });

  test('dictation is bound anew for holding, unless the desktop never tells of a release', async () => {
    const { hotkeys, desktop } = await onDesktop('F7');
    expect(await hotkeys.chooseActivationMode('push')).toBe(true);
    expect([...desktop.held.values()]).toEqual(['F7 push']);
    await hotkeys.chooseActivationMode('tap');
    desktop.releases = false;
    expect(await hotkeys.chooseActivationMode('push')).toBe(false);
    expect([...desktop.held.values()]).toEqual(['F7 tap']);
  });

  test('the user is asked about a new hotkey once he has agreed to the first, and may take holding back', async () => {
    const asked: string[] = [];
    let agrees = true;
    const { hotkeys } = await onDesktop('F7', (desktop) =>
      Object.assign(desktop, {
        releases: false,
        asksUser: () => true,
        registerKeybinding: (...binding: Parameters<FakeDesktopShortcuts['registerKeybinding']>) => {
          desktop.releases &&= desktop.held.get('dictation')?.startsWith(`${binding[1]} `) === true;
          return FakeDesktopShortcuts.prototype.registerKeybinding.apply(desktop, binding);
        },
        askUser: async () => {
          asked.push(...desktop.held.values(), hotkeys.activationMode);
          desktop.releases = agrees;
          return agrees;
        },
      }),
    );
    await hotkeys.updateHotkey('F8', nothing);
    expect([asked, hotkeys.consent]).toEqual([[], 'awaited']);
    expect([await hotkeys.requestConsent(), hotkeys.consent]).toEqual([true, 'given']);
    await hotkeys.chooseActivationMode('push');
    await hotkeys.updateHotkey('F9', nothing);
    await expect.poll(() => [asked.length, hotkeys.activationMode]).toEqual([4, 'push']);
    agrees = false;
    await hotkeys.updateHotkey('F10', nothing);
    await expect.poll(() => [asked.length, hotkeys.activationMode]).toEqual([6, 'tap']);
    // While he makes up his mind, nobody can hold the new one
    expect(asked).toEqual(['F8 tap', 'tap', 'F9 push', 'tap', 'F10 push', 'tap']);
  });

  test('a key that the user chooses in its settings is the hotkey from then on', async () => {
    const { hotkeys, desktop, settings, push } = await onDesktop('F7');
    await hotkeys.registerSlot('meeting', 'F9', nothing);
    push.sent.length = 0;
    const chosen: unknown[] = [];
    hotkeys.on('chosenOnDesktop', (...change) => chosen.push(change));
    desktop.tellChange('dictation', 'F10');
    desktop.tellChange('meeting', 'F11');
    await expect.poll(() => hotkeys.getSlotHotkeys('meeting')).toEqual(['F11']);
    expect([hotkeys.currentHotkey, settings.dictationKey]).toEqual(['F10', 'F10']);
    expect(push.sent).toEqual([
      ['onDictationKeyActive', 'F10'],
      ['onSettingUpdated', { key: 'dictationKey', value: 'F10' }],
    ]);
    expect(chosen).toEqual([
      ['dictation', 'F10'],
      ['meeting', 'F11'],
    ]);
  });

  test('nothing is bound any more once the application ends', async () => {
    const { hotkeys, desktop } = await onDesktop('F7');
    const change = hotkeys.updateHotkey('F9', nothing);
    await hotkeys.unregisterAll();
    await change;
    expect([...desktop.held.values()]).toEqual([]);
  });

  test('slots are refused once it fails, where the shell does not reach', async () => {
    const { hotkeys } = await onDesktop('F7', ({ outcomes }) => {
      outcomes.set('F7', 'unavailable');
    });
    expect(await hotkeys.registerSlot('meeting', 'F9', nothing)).toEqual({
      success: false,
      error: inUse('F9'),
    });
  });
});
