import type { Bridge } from '../../../shared/bridge/index.ts';
import type { SettingsFields } from '../../settings/index.ts';

export interface DesktopHoldNeeds {
  bridge: Pick<
    Bridge,
    'registerCancelHotkey' | 'unregisterCancelHotkey' | 'pauseMediaPlayback' | 'resumeMediaPlayback'
  >;
  getSettings(): Pick<SettingsFields, 'pauseMediaOnDictation'>;
}

/** What a running recording takes from the desktop: Escape cancels it from every program, and media pause for it. */
export class DesktopHold {
  readonly #needs: DesktopHoldNeeds;
  #hasEscape = false;
  #pausedMedia = false;

  constructor(needs: DesktopHoldNeeds) {
    this.#needs = needs;
    // The page before this one may have ended in the middle of a recording.
    needs.bridge.unregisterCancelHotkey().catch(() => undefined);
  }

  take(): void {
    const { bridge, getSettings } = this.#needs;
    this.#hasEscape = true;
    bridge.registerCancelHotkey('Escape').catch(() => undefined);
    if (!getSettings().pauseMediaOnDictation) return;
    this.#pausedMedia = true;
    bridge.pauseMediaPlayback().catch(() => undefined);
  }

  release(): void {
    const { bridge } = this.#needs;
    if (this.#hasEscape) bridge.unregisterCancelHotkey().catch(() => undefined);
    if (this.#pausedMedia) bridge.resumeMediaPlayback().catch(() => undefined);
    this.#hasEscape = false;
    this.#pausedMedia = false;
  }
}
