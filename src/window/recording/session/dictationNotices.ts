import type { OnboardingDemoEvent } from '../../../shared/bridge/onboarding.ts';
import type { Translate } from '../../../shared/translate.ts';
import { readFlag, writePreference } from '../../preferences.ts';
import { sayFailure } from '../../sayFailure.ts';
import { explained, titleOf } from '../../speech/speechFailures.ts';
import type { ToastAction } from '../../ui/kit/toasts/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { RecordingError } from '../types.ts';
import { getOnboardingDemoKind } from './onboardingDemo.ts';
import type { SessionOptions } from './sessionOptions.ts';

/** Mostly a slip: there is nothing to read or to save. */
const NO_AUDIO_MS = 4000;
/** Whoever looks at his document while he speaks still finds the way to his words. */
const FAILED_MS = 15_000;

interface DictationNoticesNeeds {
  getOptions(): SessionOptions;
  translate: Translate;
  /** What the newest dictation is. */
  isForAssistant(): boolean;
  /** The same dictation once more where its sound is still there, else another one of its kind. */
  retry(dictation: Dictation): void;
}

interface ErrorCard {
  title: string;
  description: string;
  /** What the user can still read of a dictation that was not delivered. */
  transcript?: string;
  duration?: number;
}

/** What a dictation tells the user beside its text. */
export class DictationNotices {
  readonly #needs: DictationNoticesNeeds;

  constructor(needs: DictationNoticesNeeds) {
    this.#needs = needs;
  }

  text(key: string): string {
    return this.#needs.translate(`hooks.audioRecording.${key}`);
  }

  tell(name: string, variant: 'default' | 'destructive' = 'default'): void {
    const [title, description] = [this.text(`${name}.title`), this.text(`${name}.description`)];
    this.#needs.getOptions().toast({ title, description, variant });
  }

  /** What will be so with each dictation from now on. */
  tellOnce(name: string): void {
    if (readFlag(`dictation.told.${name}`)) return;
    writePreference(`dictation.told.${name}`, true);
    this.tell(name);
  }

  /** The first run shows each step of a dictation in a demo of its own. */
  tellDemo(event: Omit<OnboardingDemoEvent, 'demoId' | 'kind'>): void {
    const { isForAssistant, getOptions } = this.#needs;
    getOptions().onDemoEvent?.({ kind: getOnboardingDemoKind(isForAssistant()), ...event });
  }

  showNoAudio(dictation: Dictation): void {
    const title = this.text('noAudio.title');
    const description = this.text(`noAudio.${dictation.wasTapped ? 'tapped' : 'description'}`);
    this.tellDemo({ status: 'error', message: `${title}\n${description}` });
    this.showDictationError({ title, description, duration: NO_AUDIO_MS }, dictation);
  }

  showError(error: RecordingError, dictation: Dictation): void {
    const { getOptions, translate } = this.#needs;
    const title = translate(titleOf(error) ?? error.titleKey);
    const description = sayFailure(explained(error), translate);
    this.tellDemo({ status: 'error', message: description || title });
    if (error.variant === 'default') getOptions().toast({ title, description, variant: 'default' });
    else this.showDictationError({ title, description, transcript: error.transcript }, dictation);
  }

  showDictationError(
    { transcript = '', duration = FAILED_MS, ...card }: ErrorCard,
    dictation: Dictation,
  ): void {
    const { getOptions, translate, retry } = this.#needs;
    const { toast, onDictationError, onShowTranscript } = getOptions();
    onDictationError?.({ recoverAssistant: dictation.voiceAgentRequested });
    const actions: ToastAction[] = [
      {
        label: translate('common.retry'),
        icon: 'retry',
        // A new recording takes it away when it begins
        dismissOnClick: dictation.tryAgain !== null,
        onClick: () => retry(dictation),
      },
    ];
    const readable = transcript.trim() || dictation.liveText;
    if (readable && onShowTranscript) {
      actions.push({
        label: this.text('errorActions.viewTranscript'),
        icon: 'transcript',
        onClick: () => onShowTranscript(readable),
      });
    }
    toast({ ...card, duration, variant: 'destructive', presentation: 'dictation-error', actions });
  }
}
