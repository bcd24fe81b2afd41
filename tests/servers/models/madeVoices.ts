// Two voices that the made networks tell apart, and those networks in the place of the published ones.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { MODEL_FILES } from '../../../src/service/speakers/diarization/diarizationModels.ts';
import { constant, INT64, input, onnxFile, output, step } from './onnxFile.ts';
import { makeSegmentationModel, makeVoiceEmbeddingModel } from './voiceModels.ts';

export type MadeVoice = 'low' | 'high';

const FLITE_VOICES = { low: 'rms', high: 'slt' };

/**
 * Takes anything loud for speech. It has the ports of the published model, and answers what it heard one window earlier,
 * so it stays silent unless its state is handed back to it.
 */
export const makeVoiceActivityModel = (): Buffer =>
  onnxFile({}, [
    input('x', [1, 512]),
    input('h', [2, 1, 64]),
    input('c', [2, 1, 64]),
    output('prob', [1]),
    output('new_h', [2, 1, 64]),
    output('new_c', [2, 1, 64]),
    constant('gain', [1], [50]),
    constant('stateShape', [3], [2, 1, 64], INT64),
    step('Abs', ['x'], 'level'),
    step('ReduceMax', ['level'], 'peak'),
    step('Mul', ['peak', 'gain'], 'loud'),
    step('Tanh', ['loud'], 'now'),
    step('Expand', ['now', 'stateShape'], 'new_h'),
    step('Identity', ['c'], 'new_c'),
    step('ReduceMax', ['h'], 'prob', { axes: [0, 2], keepdims: 0 }),
  ]);

/** Where the service finds them with `ORVANE_RESOURCES` set to this folder. */
export function installVoiceModels(resources: string): void {
  const models = {
    segmentation: makeSegmentationModel,
    embedding: makeVoiceEmbeddingModel,
    vad: makeVoiceActivityModel,
  };
  for (const model of ['segmentation', 'embedding', 'vad'] as const) {
    const path = join(resources, 'bin', 'diarization-models', MODEL_FILES[model]);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, models[model]());
  }
}

/** Raw mono 16-bit samples of the turns, each followed by a pause, and the second at which each begins. */
export function makeConversation(turns: ReadonlyArray<readonly [MadeVoice, string]>, sampleRate = 24_000) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-made-voices-'));
  const spoken = turns.map(([voice, text]) => {
    const file = join(folder, 'turn.wav');
    execFileSync('flite', ['-voice', FLITE_VOICES[voice], '-t', text, '-o', file]);
    const raw = ['-af', 'apad=pad_dur=1.2', '-ar', String(sampleRate), '-f', 's16le', '-'];
    return execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...raw], { maxBuffer: 1 << 26 });
  });
  rmSync(folder, { recursive: true });
  const starts = spoken.map((_, turn) => Buffer.concat(spoken.slice(0, turn)).length / 2 / sampleRate);
  return { pcm: Buffer.concat(spoken), starts };
}
