import type { OnboardingDemoKind } from '../../../shared/windows/onboardingInputPolicy.ts';
import type { InputState } from '../inputState.ts';
import type { PillWindow } from '../pill/pillWindow.ts';
import type { TranscriptionPreviews } from '../transcriptionPreviews.ts';

export interface DictationControls {
  sendCancelDictation(): void;
  sendStopDictation(): void;
}

interface OnboardingNeeds {
  input: InputState;
  pill: Pick<PillWindow, 'hideDictationPanel' | 'showAtRest'>;
  previews: Pick<TranscriptionPreviews, 'hideTranscriptionPreview'>;
  presses: DictationControls;
}

/**
 * While the first run holds the screen, nothing of the normal application shows or reacts, except the one kind of
 * input that its demo lets the user try.
 */
export class Onboarding {
  readonly #needs: OnboardingNeeds;

  constructor(needs: OnboardingNeeds) {
    this.#needs = needs;
  }

  setOnboardingActive(active: boolean): true {
    const { input, pill, previews, presses } = this.#needs;
    const changed = input.now.onboardingActive !== active;
    if (!active) this.endOnboardingDemo();
    if (changed) presses.sendCancelDictation();
    if (changed || active) pill.hideDictationPanel();
    if (active) previews.hideTranscriptionPreview();
    // The agent pill and the meeting prompt follow it by themselves
    input.change({ onboardingActive: active });
    if (changed && !active) pill.showAtRest();
    return true;
  }

  /** What was being recorded before must not turn up in the demo. */
  beginOnboardingDemo(kind: OnboardingDemoKind): true {
    this.#needs.input.change({ onboardingActive: true, onboardingDemoKind: kind });
    this.#dropDictation();
    return true;
  }

  /** The demo goes on: it still waits for the transcript. */
  stopOnboardingDemoRecording(): boolean {
    const { input, pill, presses } = this.#needs;
    if (!input.now.onboardingDemoKind) return false;
    presses.sendStopDictation();
    pill.hideDictationPanel();
    return true;
  }

  endOnboardingDemo(): boolean {
    const { input } = this.#needs;
    if (!input.now.onboardingDemoKind) return false;
    this.#dropDictation();
    input.change({ onboardingDemoKind: null });
    return true;
  }

  #dropDictation(): void {
    this.#needs.presses.sendCancelDictation();
    this.#needs.pill.hideDictationPanel();
  }
}
