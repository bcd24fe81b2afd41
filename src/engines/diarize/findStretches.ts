import { SAMPLE_RATE } from '../../shared/meetings/words/timedWords.ts';
import { toFloats } from '../../shared/speech/planChunks.ts';

/** What one voice says without a pause, in samples. */
export interface Stretch {
  start: number;
  end: number;
  /** The model's own number for the voice. It knows three at a time, so the number holds for some seconds only. */
  voice: number;
  /** Where nobody else speaks. */
  alone: Array<[start: number, end: number]>;
}

/** For each frame of a window: which of three voices are heard, one bit for each. */
export type HearVoices = (window: Float32Array<ArrayBuffer>) => Promise<Uint8Array>;

const WINDOW = 10 * SAMPLE_RATE;
/** Each moment is heard twice, so that the voices of one window are found again in the next. */
const STEP = WINDOW / 2;
export const FRAME = 270;
/** A frame answers for the sound around its middle. */
const FRAME_MIDDLE = 495;
/** The model's classes: silence, each voice, and each pair. */
const VOICES_OF_CLASS = [0b000, 0b001, 0b010, 0b100, 0b011, 0b101, 0b110];
const VOICES = [0, 1, 2];
const ORDERS = VOICES.flatMap((first) =>
  VOICES.filter((second) => second !== first).map((second) => [first, second, 3 - first - second]),
);

export async function loadSegmentation(model: string, threads: number): Promise<HearVoices> {
  const { InferenceSession, Tensor } = (await import('onnxruntime-node')).default;
  const session = await InferenceSession.create(model, { intraOpNumThreads: threads });
  const [input = '', output = ''] = [session.inputNames[0], session.outputNames[0]];
  return async (window) => {
    const answer = await session.run({ [input]: new Tensor('float32', window, [1, 1, window.length]) });
    const scores = answer[output]?.data;
    if (!(scores instanceof Float32Array)) throw new Error('The segmentation model answered no scores');
    const classes = VOICES_OF_CLASS.length;
    return Uint8Array.from({ length: scores.length / classes }, (_, frame) => {
      const row = scores.subarray(frame * classes, (frame + 1) * classes);
      return VOICES_OF_CLASS[row.indexOf(Math.max(...row))] ?? 0;
    });
  };
}

const renumber = (voices: number, order: readonly number[]): number =>
  VOICES.reduce((all, voice) => all | (((voices >> voice) & 1) << (order[voice] ?? voice)), 0);

const bitsOf = (voices: number): number => (voices & 1) + ((voices >> 1) & 1) + (voices >> 2);

/** Each window numbers its voices anew. Answers the order that agrees best with what the last one heard. */
function orderLike(before: Uint8Array, now: Uint8Array): readonly number[] {
  const agreement = (order: readonly number[]) =>
    before.reduce((sum, voices, frame) => sum + bitsOf(voices & renumber(now[frame] ?? 0, order)), 0);
  return ORDERS.reduce((best, order) => (agreement(order) > agreement(best) ? order : best));
}

async function voicesByFrame(samples: Int16Array, hear: HearVoices): Promise<Uint8Array> {
  const heard = new Uint8Array(Math.ceil(samples.length / FRAME));
  const margin = Math.round(STEP / 2 / FRAME);
  for (let start = 0; start === 0 || start + WINDOW - STEP < samples.length; start += STEP) {
    const window = new Float32Array(WINDOW);
    window.set(toFloats(samples.subarray(start, start + WINDOW)));
    const first = Math.round(start / FRAME);
    const voices = await hear(window);
    const order = orderLike(heard.subarray(first, first + Math.round(STEP / FRAME)), voices);
    // At its edges the model knows too little of a voice.
    const from = start === 0 ? 0 : margin;
    heard.set(
      voices.subarray(from, Math.max(from, heard.length - first)).map((each) => renumber(each, order)),
      Math.min(heard.length, first + from),
    );
  }
  return heard;
}

/** Who speaks when, as far as a few seconds tell: in the order of their beginnings, all that anybody says without a pause. */
export async function findStretches(samples: Int16Array, hear: HearVoices): Promise<Stretch[]> {
  const heard = await voicesByFrame(samples, hear);
  const stretches: Stretch[] = [];
  const open = new Map<number, Stretch>();
  for (const [frame, voices] of heard.entries()) {
    const start = Math.min(samples.length, frame * FRAME + FRAME_MIDDLE);
    const end = Math.min(samples.length, start + FRAME);
    for (const voice of VOICES) {
      if (!((voices >> voice) & 1)) {
        open.delete(voice);
        continue;
      }
      const stretch = open.get(voice) ?? { start, end, voice, alone: [] };
      if (!open.has(voice)) stretches.push(stretch);
      open.set(voice, stretch);
      stretch.end = end;
      if (voices !== 1 << voice) continue;
      const last = stretch.alone.at(-1);
      if (last?.[1] === start) last[1] = end;
      else stretch.alone.push([start, end]);
    }
  }
  return stretches;
}
