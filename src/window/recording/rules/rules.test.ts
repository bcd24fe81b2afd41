import { describe, expect, it } from 'vitest';
import {
  buildLiveTranscriptionPreview,
  shouldDisplayDictationPreview,
  supportsLiveTranscriptionPreview,
} from './dictationPreview.ts';
import {
  evaluateFinishedRecording,
  getLargestRecordedSegment,
  shouldSaveDiscardedRecording,
  withSalvageWarning,
} from './finishedRecording.ts';
import { createLocalSpeechGateState, isSilentRecording, recordLocalSpeechWindow } from './speechGate.ts';

it('previews committed and partial text as one line, and only where there is any', () => {
  expect(buildLiveTranscriptionPreview(' Hello ', 'world ')).toBe('Hello world');
  expect(buildLiveTranscriptionPreview('', ' word ')).toBe('word');
  expect(shouldDisplayDictationPreview(true, false)).toBe(true);
  expect(shouldDisplayDictationPreview(true, true)).toBe(false);
  expect(shouldDisplayDictationPreview(false, false)).toBe(false);
  expect(supportsLiveTranscriptionPreview('local')).toBe(true);
  expect(supportsLiveTranscriptionPreview('providers', false)).toBe(false);
  expect(supportsLiveTranscriptionPreview('self-hosted', true)).toBe(false);
});

it.each<[string, Array<[rms: number, peak: number]>, boolean]>([
  ['never measured', [], false],
  [
    'quiet but for a click',
    [
      [0.001, 0.5],
      [0.001, 0.01],
    ],
    true,
  ],
  [
    'with a whisper in it',
    [
      [0.001, 0.002],
      [0.003, 0.008],
    ],
    false,
  ],
])('tells silence from a recording that was %s', (_name, windows, isSilent) => {
  const state = createLocalSpeechGateState();
  for (const [rms, peak] of windows) recordLocalSpeechWindow(state, rms, peak);
  expect(isSilentRecording(state)).toBe(isSilent);
});

describe('a finished recording', () => {
  it.each([
    [{ blobSize: 10_000, receivedAudioData: false }, 'no-audio-data'],
    [{ blobSize: 255, receivedAudioData: true }, 'empty-container'],
    [{ blobSize: 256, receivedAudioData: true }, null],
  ])('%o is refused for %s', (recording, reason) => {
    expect(evaluateFinishedRecording(recording)).toEqual({ usable: reason === null, reason });
  });

  it('is salvaged from its largest piece with audio, the earliest of equals', () => {
    const [header, first, second] = [100, 400, 400].map((size) => new Blob([new Uint8Array(size)]));
    expect(getLargestRecordedSegment([header, first, second] as Blob[])).toBe(first);
    expect(getLargestRecordedSegment([header as Blob])).toBeNull();
  });

  it('marks salvaged text once, and only when there is text', () => {
    expect(withSalvageWarning({ success: true }, true)).toEqual({
      success: true,
      warning: 'salvaged-recording',
    });
    for (const result of [{ success: true, warning: 'truncated' }, { success: false }]) {
      expect(withSalvageWarning(result, true)).toBe(result);
    }
  });

  it('is kept after a cancel only when it lasted a second and every setting allows it', () => {
    const allowed = { saveDiscardedTranscriptions: true, dataRetentionEnabled: true, audioRetentionDays: 30 };
    expect(shouldSaveDiscardedRecording(allowed, 1)).toBe(true);
    expect(shouldSaveDiscardedRecording(allowed, 0.99)).toBe(false);
    expect(shouldSaveDiscardedRecording(allowed, null)).toBe(false);
    expect(shouldSaveDiscardedRecording({ ...allowed, audioRetentionDays: 0 }, 5)).toBe(false);
    expect(shouldSaveDiscardedRecording({ ...allowed, saveDiscardedTranscriptions: false }, 5)).toBe(false);
  });
});
