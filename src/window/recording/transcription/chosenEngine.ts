/*
 * Picks the speech engine from the current settings: the cloud, local Whisper or Parakeet, the
 * local two wrapped so that the cloud can step in. Both wrapped engines are built once, while the
 * choice is made at each call, so changed settings hold from the next call on. Warming up and
 * listening along compare the chosen function with the stored ones, so these must stay the same
 * objects for the life of the class.
 */
import { createAbortError } from '../../../shared/async/abortError.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { isSherpaLocalProvider } from '../../../shared/speech/parakeetModelInfo.ts';
import { speechRoute } from '../../settings/index.ts';
import type { MissedSound } from '../audio/pcmTap.ts';
import type { Dictation } from '../engine/dictation.ts';
import { localModelOf } from '../recordingSettings.ts';
import { EarlyTranscription, type Hear } from './earlyTranscription.ts';
import {
  createParakeetEngine,
  createWhisperEar,
  createWhisperEngine,
  withCloudFallback,
} from './localEngines.ts';
import type { SpeechEngine, SpeechEngineNeeds } from './speechEngine.ts';

export interface ChosenEngineNeeds extends SpeechEngineNeeds {
  bridge: SpeechEngineNeeds['bridge'] & Pick<Bridge, 'whisperServerStart' | 'parakeetServerStart'>;
  cloud: SpeechEngine;
}

/** The engine that the user has chosen, looked up anew for each dictation. */
export class ChosenEngine {
  readonly #needs: ChosenEngineNeeds;
  readonly #whisper: SpeechEngine;
  readonly #parakeet: SpeechEngine;

  constructor(needs: ChosenEngineNeeds) {
    const { cloud, getSettings } = needs;
    this.#needs = needs;
    this.#whisper = withCloudFallback({
      name: 'Local Whisper',
      local: createWhisperEngine(needs),
      cloud,
      getSettings,
    });
    this.#parakeet = withCloudFallback({
      name: 'Parakeet',
      local: createParakeetEngine(needs),
      cloud,
      getSettings,
    });
  }

  /**
   * An arrow property, so it can be handed on as a plain function without losing `this`.
   */
  readonly transcribe: SpeechEngine = (...dictation) => this.#choose()(...dictation);

  /** A server that cannot start says so when it is asked to transcribe. */
  warmUp(): void {
    const { bridge, getSettings } = this.#needs;
    // The cloud matches neither branch below, so nothing is started for it.
    const engine = this.#choose();
    if (engine === this.#whisper) {
      bridge.whisperServerStart(localModelOf(getSettings())).catch(() => undefined);
    } else if (engine === this.#parakeet) {
      bridge.parakeetServerStart(localModelOf(getSettings())).catch(() => undefined);
    }
  }

  /** What transcribes a long dictation piece by piece. Null where the engine gains nothing by it. */
  listenAlong(dictation: Dictation, missed?: MissedSound): EarlyTranscription | null {
    if (this.#choose() !== this.#whisper) return null;
    const hear = createWhisperEar(this.#needs, dictation);
    // Asked as each piece comes up, so pieces still waiting at a cancel do not reach Whisper.
    const hearWanted: Hear = async (...piece) => {
      // The next dictation would wait for it
      if (dictation.isCancelled) throw createAbortError('The dictation was cancelled');
      return hear(...piece);
    };
    return new EarlyTranscription(hearWanted, this.#needs.logger, missed);
  }

  #choose(): SpeechEngine {
    const { mode, provider } = speechRoute(this.#needs.getSettings());
    // The mode decides first; the provider counts only in local mode. A local provider that is not
    // a sherpa one means Whisper.
    if (mode !== 'local') return this.#needs.cloud;
    return isSherpaLocalProvider(provider) ? this.#parakeet : this.#whisper;
  }
}
