/*
 * Connects the Mac listener with the hotkey slots, the push-to-talk dispatch and the control
 * panel. Presses and releases go through the hotkey manager, while interruptions and releases of
 * modifiers go straight to the dispatch. In the other direction, a change of the hotkeys or of the
 * capturing state gives the listener a new configuration. The constructor subscribes and begins to
 * restore a leftover system setting; the listener starts only when that has settled.
 */
import type { Logger } from '../../../shared/logger.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Dialogs, ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputState } from '../../windows/inputState.ts';
import { getMacRequiredModifiers } from '../dispatch/macModifiers.ts';
import type { PressDispatch } from '../dispatch/pressDispatch.ts';
import type { HotkeyManager } from '../hotkeyManager.ts';
import type { GlobeKeyManager } from './globeKeyManager.ts';

const ACCESSIBILITY_CHECK_DELAY_MS = 3000;

export interface MacKeysNeeds {
  hotkeys: HotkeyManager;
  listener: GlobeKeyManager;
  dispatch: Pick<PressDispatch, 'handleMacPushModifierUp' | 'interruptPushToTalk'>;
  input: InputState;
  dialogs: Pick<Dialogs, 'message'>;
  push: Push;
  controlPanel(): ShellWindow | null;
  /** Asked without a question to the user. */
  isAccessibilityTrusted(): boolean;
  translate: Translate;
  logger: Logger;
}

/** Hands what only the listener of a Mac sees to the slots, and to the window in which a hotkey is chosen. */
export class MacKeys {
  readonly #needs: MacKeysNeeds;
  /**
   * Kept so that a start at any later time can wait for it. It never rejects, so it needs no
   * handler here.
   */
  readonly #recovered: Promise<void>;
  /**
   * Stays true after stop(), so a later call of startMacAccessibilityFeatures() does nothing.
   */
  #isStarted = false;
  #globeKeyAlertShown = false;

  constructor(needs: MacKeysNeeds) {
    this.#needs = needs;
    const { hotkeys, listener, dispatch, input } = needs;
    // Begun before anything here can start the listener, because both programs may change the same
    // system setting.
    this.#recovered = listener.restoreLeftoverSystemPreference();
    listener.on('key-down', (hotkey) => this.#pressed(hotkey));
    listener.on('key-up', (hotkey) => this.#released(hotkey));
    listener.on('globe-interrupted', () => dispatch.interruptPushToTalk('GLOBE'));
    listener.on('modifier-up', (modifier) => dispatch.handleMacPushModifierUp(modifier));
    listener.on('failed', (error) => this.#explain(error));
    hotkeys.on('changed', () => this.#syncMacNativeHotkeyConfiguration());
    input.on('changed', (now, before) => {
      if (now.capturingHotkey === before.capturingHotkey) return;
      this.#syncMacNativeHotkeyConfiguration();
      // The listener must run for the Globe key to be seen while a hotkey is chosen, even if
      // nothing has started it before.
      if (now.capturingHotkey) void this.startMacAccessibilityFeatures();
    });
  }

  /** Not before the first run has come to the user's permission, which the system asks for then. Once a run. */
  async startMacAccessibilityFeatures(): Promise<void> {
    if (this.#isStarted) return;
    // Set before the wait, so that a second call during the recovery cannot start a second check.
    this.#isStarted = true;
    await this.#recovered;
    this.#needs.listener.start();
    setTimeout(() => this.checkAndNotifyAccessibility(), ACCESSIBILITY_CHECK_DELAY_MS);
  }

  stop(): void {
    this.#needs.listener.stop();
  }

  /**
   * Asks anew at each call and tells the panel each time the permission is missing.
   */
  checkAndNotifyAccessibility(): boolean {
    const { isAccessibilityTrusted, push, controlPanel } = this.#needs;
    const isTrusted = isAccessibilityTrusted();
    if (!isTrusted) push.to(controlPanel(), 'onAccessibilityMissing');
    return isTrusted;
  }

  #pressed(hotkey: string): void {
    const { hotkeys, push, controlPanel } = this.#needs;
    // The panel hears of the key before the slot acts, so onGlobeKeyPressed comes ahead of the
    // dictation messages.
    if (hotkey === 'GLOBE') push.to(controlPanel(), 'onGlobeKeyPressed');
    hotkeys.press(hotkey, 'down');
  }

  #released(hotkey: string): void {
    const { hotkeys, dispatch, push, controlPanel } = this.#needs;
    if (hotkey === 'GLOBE') push.to(controlPanel(), 'onGlobeKeyReleased');
    hotkeys.press(hotkey, 'up');
    // The dispatch follows modifiers by their own names, so the release of a hotkey is passed on
    // for each modifier it requires, besides the listener's own 'modifier-up' events.
    for (const modifier of getMacRequiredModifiers(hotkey)) dispatch.handleMacPushModifierUp(modifier);
  }

  /** While a hotkey is chosen the mouse works as ever, and the Globe key opens nothing over the page. */
  #syncMacNativeHotkeyConfiguration(): void {
    const { hotkeys, listener, input } = this.#needs;
    const captures = { mouseButtons: [], suppressGlobeAction: true };
    // May run on every change, since the listener drops a configuration equal to the one it has.
    listener.setConfiguration(input.now.capturingHotkey ? captures : hotkeys.getMacNativeListenerConfig());
  }

  #explain(error: Error): void {
    // A listener can fail again at each later start; the user sees one box for each MacKeys.
    if (this.#globeKeyAlertShown) return;
    this.#globeKeyAlertShown = true;
    const { dialogs, translate } = this.#needs;
    const text = (key: string) => translate(`startup.globeHotkey.${key}`);
    const hint = process.env.NODE_ENV === 'development' ? 'devHint' : 'reinstallHint';
    // An error without a text gets a general one. The three parts become paragraphs, parted by an
    // empty line.
    const detail = [
      error.message || text('details.unknown'),
      text('details.fallback'),
      text(`details.${hint}`),
    ];
    const box = { title: text('title'), message: text('message'), detail: detail.join('\n\n') };
    void dialogs.message({ kind: 'warning', ...box });
  }
}
