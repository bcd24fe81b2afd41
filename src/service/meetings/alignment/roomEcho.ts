import { FRAME_SECONDS, isAudible, SILENT_DBFS } from '../../../shared/meetings/words/loudness.ts';
import type { Coupling, Levels } from './levels.ts';

/** In frames, the likeliest first. Buffers delay the echo, and the two tracks' clocks drift either way. */
const DELAYS = [0, 1, -1, 2, -2, 3, -3, 4, 5, 6, 7, 8, 9, 10, 11, 12];
/** The call's sound around a word from which the delay of that moment is read. It is as long where the track begins. */
const FRAMES_BEFORE = 60;
const FRAMES_AFTER = 20;
/** A frame that differs by more holds the user's voice, whatever the delay. */
const LARGEST_MISFIT_DB = 15;
const RINGING_FRAMES = 5;
const FADING_DB_PER_FRAME = 12;
const OWN_SOUND_MARGIN_DB = 10;
const NOISE_SHARE = 0.1;
const NOISE_MARGIN_DB = 6;

const framesFrom = (first: number, end: number) =>
  Array.from({ length: Math.max(0, end - first) }, (_, step) => first + step);

/** What the loudspeakers leave on the microphone: the call once more, later and softer, and dying away in the room. */
export class RoomEcho {
  readonly #system: readonly number[];
  readonly #mic: Levels;
  readonly #coupling: Coupling;
  readonly #noise: number;

  constructor(system: readonly number[], mic: Levels, coupling: Coupling) {
    this.#system = system;
    this.#mic = mic;
    this.#coupling = coupling;
    const sorted = new Float64Array(mic.filter((level) => level !== undefined)).sort();
    const noise = sorted[Math.floor(sorted.length * NOISE_SHARE)] ?? SILENT_DBFS;
    this.#noise = Math.max(noise + NOISE_MARGIN_DB, SILENT_DBFS);
  }

  /** Whether the microphone holds an echo between these seconds, and nothing else that is so much louder. */
  explains(from: number, to: number, marginDb = OWN_SOUND_MARGIN_DB): boolean {
    const [first, end] = [Math.floor(from / FRAME_SECONDS), Math.ceil(to / FRAME_SECONDS)];
    const delay = this.#delayAt(first);
    const frames = framesFrom(first, end).map((frame) => ({
      heard: this.#mic[frame] ?? SILENT_DBFS,
      loudestEcho: this.#echoOf(frame - delay) + marginDb,
    }));
    return (
      frames.some(({ loudestEcho }) => loudestEcho > this.#noise) &&
      frames.every(({ heard, loudestEcho }) => heard <= Math.max(loudestEcho, this.#noise))
    );
  }

  #delayAt(frame: number): number {
    const from = Math.max(0, frame - FRAMES_BEFORE);
    const sounding = framesFrom(from, from + FRAMES_BEFORE + FRAMES_AFTER).filter((at) =>
      isAudible(this.#system[at]),
    );
    const misfits = DELAYS.map((delay) =>
      sounding.reduce((sum, at) => {
        const misfit =
          (this.#mic[at + delay] ?? SILENT_DBFS) - (this.#system[at] ?? 0) - this.#coupling.at(at);
        return sum + Math.min(Math.abs(misfit), LARGEST_MISFIT_DB);
      }, 0),
    );
    return DELAYS[misfits.indexOf(Math.min(...misfits))] ?? 0;
  }

  /** A delay is no whole number of frames, so both neighbours count in full. */
  #echoOf(frame: number): number {
    const traces = framesFrom(-1, RINGING_FRAMES).map(
      (age) =>
        (this.#system[frame - age] ?? Number.NEGATIVE_INFINITY) - Math.max(0, age - 1) * FADING_DB_PER_FRAME,
    );
    return Math.max(...traces) + this.#coupling.at(frame);
  }
}
