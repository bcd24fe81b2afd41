// Two hand-set networks that the real diarizer loads. They tell a low voice from a high one (flite's `rms` and `slt`).
import { constant, input, onnxFile, output, step, table } from './onnxFile.ts';

const FIELD = 991;
const LOW_PITCHES = [90, 100, 110];
const HIGH_PITCHES = [165, 175, 185];

const tone = (hertz: number, wave: (angle: number) => number) =>
  Array.from(
    { length: FIELD },
    (_, at) => (wave((2 * Math.PI * hertz * at) / 16_000) * Math.sin((Math.PI * at) / FIELD) ** 2) / FIELD,
  );

/** Seven classes a frame: silence, three voices, three pairs. Energy near 100 Hz is voice 1, near 175 Hz voice 2. */
export function makeSegmentationModel(): Buffer {
  const filters = [...LOW_PITCHES, ...HIGH_PITCHES].flatMap((hertz) => [
    tone(hertz, Math.sin),
    tone(hertz, Math.cos),
  ]);
  const facts = {
    sample_rate: 16_000,
    window_size: 160_000,
    receptive_field_size: FIELD,
    receptive_field_shift: 270,
    num_speakers: 3,
    powerset_max_classes: 2,
    num_classes: 7,
  };
  return onnxFile(facts, [
    input('x', ['N', 1, 'T']),
    output('y', ['N', 'F', 7]),
    constant('filters', [12, 1, FIELD], filters.flat()),
    table('classes', 12, 7, (filter, voice) => (filter < 6 ? 3 * Number(voice === 1) : Number(voice === 2))),
    constant('floor', [7], [1e-6, 0, 0, -1, -1, -1, -1]),
    step('Conv', ['x', 'filters'], 'heard', { strides: [270] }),
    step('Mul', ['heard', 'heard'], 'energy'),
    step('AveragePool', ['energy'], 'smooth', { kernel_shape: [31], pads: [15, 15] }),
    step('Transpose', ['smooth'], 'frames', { perm: [0, 2, 1] }),
    step('MatMul', ['frames', 'classes'], 'scores'),
    step('Add', ['scores', 'floor'], 'y'),
  ]);
}

/** The fingerprint is the slope between the lowest mel bands, where the pitch lies, spread over 512 values. */
export function makeVoiceEmbeddingModel(): Buffer {
  const facts = {
    framework: '3d-speaker',
    output_dim: 512,
    sample_rate: 16_000,
    normalize_samples: 1,
    language: 'en',
  };
  return onnxFile(facts, [
    input('x', ['N', 'T', 80]),
    output('embedding', ['N', 512]),
    table('slopes', 80, 512, (band, value) => Number(value % 8 === band) - Number(value % 8 === band - 1)),
    step('ReduceMean', ['x'], 'mean', { axes: [1], keepdims: 0 }),
    step('MatMul', ['mean', 'slopes'], 'embedding'),
  ]);
}
