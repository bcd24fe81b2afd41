/*
 * Plays a rising pair of tones for the start of a dictation and a falling pair for its end. A cue
 * gets the shared audio context running, schedules both notes on that context's own clock, and
 * sets a timer that suspends it again. The context is made at the first cue and reused after that.
 * Failures along this path are logged and not thrown, as the callers do not wait for the result.
 */
import type { Logger } from '../../../shared/logger.ts';
import type { AudioPlatform } from './audioPlatform.ts';

const START_NOTES = [523.25, 659.25];
const STOP_NOTES = [587.33, 440];

const NOTE_DURATION_SECONDS = 0.09;
const NOTE_GAP_SECONDS = 0.025;
const NOTE_ATTACK_SECONDS = 0.015;
const NOTE_RELEASE_SECONDS = 0.01;
const SCHEDULE_AHEAD_SECONDS = 0.005;
const REST_AFTER_MS = 1000;
const MAX_GAIN = 0.2;
/** Never 0: the decay is exponential. */
const MIN_GAIN = 0.0001;

interface DictationCuesNeeds {
  platform: Pick<AudioPlatform, 'createOutputContext'>;
  areEnabled: () => boolean;
  logger: Logger;
}

/** Two short tones that tell by ear that a dictation has begun to listen, and that it has stopped. */
export class DictationCues {
  readonly #needs: DictationCuesNeeds;
  #context: AudioContext | null = null;
  #rest: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: DictationCuesNeeds) {
    this.#needs = needs;
  }

  readonly playStartCue = (): void => void this.#play(START_NOTES);
  readonly playStopCue = (): void => void this.#play(STOP_NOTES);

  async #play(notes: readonly number[]): Promise<void> {
    if (!this.#needs.areEnabled()) return;
    const context = await this.#resumeContextIfNeeded();
    if (!context) return;
    try {
      const start = context.currentTime + SCHEDULE_AHEAD_SECONDS;
      for (const [index, frequency] of notes.entries()) {
        // Notes begin 0.115 seconds apart: 0.09 of tone and 0.025 of silence.
        scheduleNote(context, frequency, start + index * (NOTE_DURATION_SECONDS + NOTE_GAP_SECONDS));
      }
      // A context that runs on keeps the processor busy with silence
      clearTimeout(this.#rest);
      // Both notes are over after about 0.22 seconds, well before this fires. Each cue restarts
      // the wait, or the timer of an earlier one could cut it off.
      this.#rest = setTimeout(() => void context.suspend(), REST_AFTER_MS);
    } catch (error) {
      this.#log('Failed to play dictation cue', error);
    }
  }

  async #resumeContextIfNeeded(): Promise<AudioContext | null> {
    try {
      // A closed context cannot be resumed, so a new one takes its place.
      if (!this.#context || this.#context.state === 'closed') {
        this.#context = this.#needs.platform.createOutputContext();
      }
      const context = this.#context;
      if (context.state === 'suspended') await context.resume();
      // If it still does not run, the cue is dropped, since notes scheduled on a halted clock
      // would sound late.
      return context.state === 'running' ? context : null;
    } catch (error) {
      this.#log('Failed to initialize dictation cue audio context', error);
      return null;
    }
  }

  #log(message: string, error: unknown): void {
    this.#needs.logger.debug(message, { error: String(error) }, 'audio');
  }
}

function scheduleNote(context: AudioContext, frequency: number, start: number): void {
  const end = start + NOTE_DURATION_SECONDS;
  const tone = context.createOscillator();
  const volume = context.createGain();
  tone.frequency.value = frequency;
  volume.gain.setValueAtTime(MIN_GAIN, start);
  volume.gain.linearRampToValueAtTime(MAX_GAIN, start + NOTE_ATTACK_SECONDS);
  volume.gain.exponentialRampToValueAtTime(MIN_GAIN, end);
  tone.connect(volume).connect(context.destination);
  tone.start(start);
  // Stops 10 ms after the gain has reached its minimum, so the end makes no click.
  tone.stop(end + NOTE_RELEASE_SECONDS);
}
