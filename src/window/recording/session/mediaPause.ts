import type { Bridge } from '../../../shared/bridge/index.ts';
import type { SettingsFields } from '../../settings/index.ts';

export interface MediaPauseNeeds {
  bridge: Pick<Bridge, 'pauseMediaPlayback' | 'resumeMediaPlayback'>;
  getSettings(): Pick<SettingsFields, 'pauseMediaOnDictation'>;
}

/** Music and films pause while the user speaks, if he wants that. */
export class MediaPause {
  readonly #needs: MediaPauseNeeds;
  #hasPaused = false;

  constructor(needs: MediaPauseNeeds) {
    this.#needs = needs;
  }

  pause(): void {
    if (!this.#needs.getSettings().pauseMediaOnDictation) return;
    this.#hasPaused = true;
    this.#needs.bridge.pauseMediaPlayback().catch(() => undefined);
  }

  resume(): void {
    if (this.#hasPaused) this.#needs.bridge.resumeMediaPlayback().catch(() => undefined);
    this.#hasPaused = false;
  }
}
