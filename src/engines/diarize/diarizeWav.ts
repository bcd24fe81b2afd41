import { readFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import type { DiarizationSegment } from '../../shared/bridge/speakerRecords.ts';
import { SAMPLE_RATE } from '../../shared/meetings/words/timedWords.ts';
import { unit } from '../../shared/speakers/voiceVector.ts';
import { toFloats } from '../../shared/speech/planChunks.ts';
import { isPcm16Mono16kWav, wavToInt16Samples } from '../../shared/speech/wav.ts';
import { type ExtractVoice, loadVoiceModel } from '../onnx/voiceModel.ts';
import { findStretches, loadSegmentation, type Stretch } from './findStretches.ts';
import { type Print, tellVoices, type VoiceOptions } from './tellVoices.ts';

export interface DiarizeOptions extends VoiceOptions {
  segmentationModel: string;
  embeddingModel: string;
  /** Seconds: a shorter turn is dropped, a shorter pause is bridged. */
  minDurationOn?: number | undefined;
  minDurationOff?: number | undefined;
}

interface Turn {
  start: number;
  end: number;
  voice: number;
}

/** The user goes on working beside it. */
const THREADS = Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2)));
/** In less sound there is no voice to tell. */
const LEAST_PRINT_SECONDS = 0.3;
/** A longer speech has said by then who it is. */
const MOST_PRINT_SECONDS = 20;
/** For so long the segmentation's own number is worth more than the nearest neighbour. */
const SAME_NUMBER_SECONDS = 1;

/** Who speaks when in a 16 kHz mono WAV file, in time order. Speakers are numbered as they first appear. */
export async function diarizeWav(wavPath: string, options: DiarizeOptions): Promise<DiarizationSegment[]> {
  const { segmentationModel, embeddingModel, minDurationOn = 0.2, minDurationOff = 0.5 } = options;
  const wav = await readFile(wavPath);
  if (!isPcm16Mono16kWav(wav)) throw new Error(`Expected 16-bit mono audio at ${SAMPLE_RATE} Hz`);
  const samples = wavToInt16Samples(wav);
  const stretches = await findStretches(samples, await loadSegmentation(segmentationModel, THREADS));
  const extract = loadVoiceModel(embeddingModel);
  const printed = stretches.flatMap((stretch) => {
    const print = printOf(stretch, samples, extract);
    return print ? [{ stretch, print }] : [];
  });
  const voices = tellVoices(
    printed.map(({ print }) => print),
    options,
  );
  const told = new Map(printed.map(({ stretch }, index) => [stretch, voices[index] ?? 0]));
  const turns = stretches.flatMap((stretch) => {
    const voice = told.get(stretch) ?? voiceBeside(stretch, told);
    return voice === undefined
      ? []
      : [{ start: stretch.start / SAMPLE_RATE, end: stretch.end / SAMPLE_RATE, voice }];
  });
  return numbered(bridged(turns, minDurationOff).filter(({ start, end }) => end - start >= minDurationOn));
}

function printOf({ alone }: Stretch, samples: Int16Array, extract: ExtractVoice): Print | null {
  const pieces = alone.map(([start, end]) => samples.subarray(start, end));
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  if (length < LEAST_PRINT_SECONDS * SAMPLE_RATE) return null;
  const sound = new Int16Array(length);
  let at = 0;
  for (const piece of pieces) {
    sound.set(piece, at);
    at += piece.length;
  }
  const vector = unit(extract(toFloats(sound.subarray(0, MOST_PRINT_SECONDS * SAMPLE_RATE))));
  return vector && { vector, seconds: length / SAMPLE_RATE };
}

/** Of who speaks nearest to a sound that has no voice: the same one as far as the model could tell, if that was just now. */
function voiceBeside({ start, end, voice }: Stretch, told: ReadonlyMap<Stretch, number>): number | undefined {
  let [nearest, least]: [number | undefined, number] = [undefined, Number.POSITIVE_INFINITY];
  for (const [other, number] of told) {
    const gap = Math.max(0, other.start - end, start - other.end);
    const distance = gap + (other.voice === voice ? 0 : SAME_NUMBER_SECONDS * SAMPLE_RATE);
    if (distance < least) [nearest, least] = [number, distance];
  }
  return nearest;
}

function bridged(turns: readonly Turn[], longestPause: number): Turn[] {
  const joined: Turn[] = [];
  for (const turn of turns) {
    const last = joined.at(-1);
    if (last?.voice === turn.voice && turn.start - last.end <= longestPause)
      last.end = Math.max(last.end, turn.end);
    else joined.push({ ...turn });
  }
  return joined;
}

function numbered(turns: readonly Turn[]): DiarizationSegment[] {
  const voices = [...new Set(turns.map(({ voice }) => voice))];
  return turns.map(({ start, end, voice }) => ({ start, end, speaker: `speaker_${voices.indexOf(voice)}` }));
}
