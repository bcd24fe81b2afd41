/*
 * Checks what becomes of a dictation once it has ended: its row, its sound, its counter, its paste
 * and its usage report. Every test opens its own history over a mocked bridge and changes a
 * setting or makes a bridge call fail. Rows are numbered in the order in which they are stored, so
 * the ids in the expectations tell which save a sound or a deletion belongs to. The recording's
 * release callback shows whether the history has let go of the sound.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { useSettingsStore } from '../../settings/index.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { aDictation } from '../testing/aDictation.ts';
import type { DictationRecording, DictationTranscriptionResult, RecordingError } from '../types.ts';
import { FinishedDictations } from './finishedDictations.ts';

/**
 * Expected again in the row and in the counter, so both must carry the time of the recording and
 * not that of the save.
 */
const STARTED_AT = '2026-03-05T14:07:09.123Z';
/**
 * The words are the bytes of the sound, so decoding what was sent tells whose recording it is.
 */
const recordingOf = (words: string): DictationRecording => ({
  audio: new Blob([words]),
  durationSeconds: 2.5,
  analyticsOccurredAt: STARTED_AT,
  routeKind: null,
});
const dictation: DictationTranscriptionResult = {
  success: true,
  text: 'Hello there.',
  rawText: 'hello there',
  source: 'local',
  model: 'base',
  analyticsOccurredAt: STARTED_AT,
  recording: recordingOf('hello'),
};

/** A history over a service that numbers its rows and keeps what it is sent. */
function openHistory(changes: Partial<RecordingSettings> = {}) {
  const errors: RecordingError[] = [];
  // The first row gets 1. A mocked rejection replaces the function that counts, so a refused save
  // uses up no number.
  let rows = 0;
  const bridge = {
    getPlatform: () => 'linux' as const,
    pasteText: vi.fn(async () => ({ success: true as const, pasted: true })),
    saveTranscription: vi.fn(async () => ({ success: true, id: ++rows })),
    saveTranscriptionAudio: vi.fn(async (_id: number, _audio: Uint8Array, _metadata?: object) => ({
      success: true,
    })),
    deleteTranscription: vi.fn(async () => ({ success: true })),
    recordAnalyticsEvent: vi.fn(async (_event: { eventId: string }) => ({ success: true })),
  };
  const trackTelemetry = vi.fn();
  // The changes come last, so a test can override the defaults here as well as those of the store.
  const settings = {
    ...useSettingsStore.getInitialState(),
    dataRetentionEnabled: true,
    audioRetentionDays: 30,
    saveDiscardedTranscriptions: true,
    transcriptionMode: 'local',
    ...changes,
  };
  // Here inTurn acts at once, so a paste waits for no other dictation.
  const history = new FinishedDictations({
    state: { callbacks: { onError: (error) => errors.push(error) } },
    work: { inTurn: (_dictation, act) => act() },
    bridge,
    getSettings: () => settings as RecordingSettings,
    trackTelemetry,
    logger: silentLogger,
  });
  // Lists what was sent, including sounds that the bridge then refused.
  const keptAudio = () =>
    bridge.saveTranscriptionAudio.mock.calls.map(([id, audio]) => [id, new TextDecoder().decode(audio)]);
  return { history, bridge, trackTelemetry, errors, keptAudio };
}

it('keeps a dictation with its counter and its recording', async () => {
  const { history, bridge, keptAudio } = openHistory();
  expect(await history.saveTranscription(dictation)).toBe(true);
  // The defaults leave the event undefined when nothing was counted, so the next expectation fails
  // with a clear message instead of the destructuring throwing.
  const [[event] = []] = bridge.recordAnalyticsEvent.mock.calls;
  // "Hello there." has 2 words, and 2.5 seconds are 2500 milliseconds.
  expect(event).toMatchObject({
    wordCount: 2,
    occurredAt: STARTED_AT,
    spokenDurationMs: 2500,
    mode: 'local',
    provider: 'local',
    model: 'base',
  });
  // The row carries the event's id, which ties it to its counter.
  expect(bridge.saveTranscription.mock.calls).toEqual([
    [
      'Hello there.',
      'hello there',
      { clientTranscriptionId: event?.eventId, routeKind: null, analyticsOccurredAt: STARTED_AT },
    ],
  ]);
  expect(keptAudio()).toEqual([[1, 'hello']]);
  expect(bridge.saveTranscriptionAudio.mock.calls[0]?.[2]).toEqual({
    durationMs: 2500,
    provider: 'local',
    model: 'base',
  });
});

it('never mixes the recordings of dictations that are saved at the same time', async () => {
  const { history, keptAudio } = openHistory();
  // All four start before any has ended, so a recording held in a shared field would be
  // overwritten. The last has none and must not send another's.
  await Promise.all([
    history.saveTranscription(dictation),
    history.saveFailedTranscription(recordingOf('failed'), { message: 'no' }),
    history.saveTranscription({ ...dictation, recording: recordingOf('second') }),
    history.saveTranscription({ ...dictation, recording: undefined }),
  ]);
  // The order is left open; the length below rules out a sound that is sent twice.
  expect(keptAudio().map(([, words]) => words)).toEqual(
    expect.arrayContaining(['hello', 'failed', 'second']),
  );
  expect(keptAudio()).toHaveLength(3);
});

it('keeps no more than the user wants', async () => {
  const nothing = openHistory({ dataRetentionEnabled: false });
  // Still true, since false is kept for a row that could not be stored, not for one the user does
  // not want.
  expect(await nothing.history.saveTranscription(dictation)).toBe(true);
  await nothing.history.saveFailedTranscription(recordingOf('failed'), { message: 'no' });
  expect(nothing.bridge.saveTranscription).not.toHaveBeenCalled();
  expect(nothing.bridge.recordAnalyticsEvent).not.toHaveBeenCalled();

  // Zero days of sound still leave the text in the history.
  const textOnly = openHistory({ audioRetentionDays: 0 });
  await textOnly.history.saveTranscription(dictation);
  expect(textOnly.bridge.saveTranscription).toHaveBeenCalled();
  expect(textOnly.keptAudio()).toEqual([]);
});

// A lost counter or a refused sound does not undo the row, so the answer is true and the recording
// is released. Without the row the recording has to stay held.
it.each([
  ['recordAnalyticsEvent', true],
  ['saveTranscriptionAudio', true],
  ['saveTranscription', false],
] as const)('lets go of the recording only when its row is kept, when %s fails: %s', async (member, kept) => {
  const { history, bridge } = openHistory();
  bridge[member].mockRejectedValue(new Error('disk full'));
  const release = vi.fn();
  const recording = { ...recordingOf('hello'), release };
  expect(await history.saveTranscription({ ...dictation, recording })).toBe(kept);
  expect(release).toHaveBeenCalledTimes(kept ? 1 : 0);
});

it('stores what a full disk has refused as soon as there is room', async () => {
  vi.useFakeTimers();
  // Restores the clock even when an expectation fails, since the other tests here use real timers.
  onTestFinished(() => void vi.useRealTimers());
  const { history, bridge, keptAudio } = openHistory();
  const full = new Error('database or disk is full');
  // The first refusal meets the failed dictation, the second the finished one, so both have to
  // wait for a later attempt.
  bridge.saveTranscription.mockRejectedValueOnce(full).mockRejectedValueOnce(full);
  // This refusal is an answer and not an exception, and it meets the first sound that is sent
  // after the rows are accepted.
  bridge.saveTranscriptionAudio.mockResolvedValueOnce({ success: false });
  const release = vi.fn();
  await history.saveFailedTranscription({ ...recordingOf('failed'), release }, { message: 'no' });
  expect(await history.saveTranscription(dictation)).toBe(false);
  await vi.advanceTimersByTimeAsync(3000);
  // On the first retry the failed dictation gets row 1, but its sound is refused, so that row is
  // removed again. The finished one follows as row 2, while the first recording is still
  // unreleased.
  expect(bridge.deleteTranscription.mock.calls).toEqual([[1]]);
  expect([keptAudio().at(-1), release.mock.calls]).toEqual([[2, 'hello'], []]);
  await vi.advanceTimersByTimeAsync(3000);
  // The second retry stores the failed dictation as row 3 with its sound. The inner empty list is
  // one release call without arguments.
  expect([keptAudio().at(-1), release.mock.calls]).toEqual([[3, 'failed'], [[]]]);
});

it('keeps a failed dictation for a retry, without counting it', async () => {
  const { history, bridge, keptAudio } = openHistory();
  const recording = { ...recordingOf('sorry'), routeKind: 'translation' } as const;
  await history.saveFailedTranscription(recording, {
    message: 'No server',
    code: 'NETWORK',
    messageKey: 'a.text',
  });
  // There is no text and no clientTranscriptionId, as no counter event exists to tie the row to.
  // The message key travels inside errorDetails.
  expect(bridge.saveTranscription.mock.calls).toEqual([
    [
      '',
      null,
      {
        status: 'failed',
        errorMessage: 'No server',
        errorCode: 'NETWORK',
        errorDetails: { messageKey: 'a.text' },
        routeKind: 'translation',
        analyticsOccurredAt: STARTED_AT,
      },
    ],
  ]);
  expect(keptAudio()).toEqual([[1, 'sorry']]);
  expect(bridge.recordAnalyticsEvent).not.toHaveBeenCalled();
});

it('removes a discarded dictation again whose recording cannot be kept', async () => {
  const { history, bridge } = openHistory();
  await history.saveDiscardedTranscription(recordingOf('kept'));
  expect(bridge.deleteTranscription).not.toHaveBeenCalled();
  bridge.saveTranscriptionAudio.mockResolvedValue({ success: false });
  await history.saveDiscardedTranscription(recordingOf('lost'));
  // Row 1 kept its sound and stays; row 2 lost it and goes.
  expect(bridge.deleteTranscription.mock.calls).toEqual([[2]]);
});

it('removes a discarded dictation when the user has wanted its text after all, and the history has that', async () => {
  const { history, bridge } = openHistory();
  const recording = recordingOf('wanted');
  await history.saveDiscardedTranscription(recording);
  // The same recording object goes into both saves. The text becomes row 2, and row 1, the
  // discarded one, is deleted.
  await history.saveTranscription({ ...dictation, recording });
  expect(bridge.deleteTranscription.mock.calls).toEqual([[1]]);
});

it('tells whether a text reached another program, and complains only when the paste failed', async () => {
  const { history, bridge, errors } = openHistory();
  expect(await history.safePaste('one', aDictation())).toBe(true);
  // The paste worked as a call but reached no program: the answer is false, yet no error is
  // reported.
  bridge.pasteText.mockResolvedValue({ success: true, pasted: false });
  expect(await history.safePaste('two', aDictation())).toBe(false);
  expect(errors).toEqual([]);
  bridge.pasteText.mockRejectedValue(new Error('No helper'));
  // Held in a variable because the failed paste leaves its tryAgain on the dictation, which is
  // called below.
  const third = aDictation();
  expect(await history.safePaste('three', third)).toBe(false);
  expect(errors).toMatchObject([
    {
      messageKey: 'hooks.audioRecording.errorDescriptions.pasteFailed',
      messageParams: { reason: { message: 'No helper' } },
      transcript: 'three',
    },
  ]);
  // Clears the recorded calls but not the rejection, so the count below covers the retry alone.
  bridge.pasteText.mockClear();
  third.tryAgain?.();
  expect(bridge.pasteText).toHaveBeenCalledExactlyOnceWith('three', { heard: null });
});

it('counts a dictation for the usage statistics by its length', () => {
  const settings = { localTranscriptionProvider: 'nvidia', preferredLanguage: '' } as const;
  const { history, trackTelemetry } = openHistory(settings);
  // The provider "nvidia" is reported as the engine "parakeet", and 2.5 seconds fall under "<10s".
  history.reportDictationCompleted(dictation);
  // Without a recording there is no length to report, so the list below holds one event and not
  // two.
  history.reportDictationCompleted({ ...dictation, recording: undefined });
  expect(trackTelemetry.mock.calls).toEqual([
    ['dictation_completed', { engine: 'parakeet', duration_bucket: '<10s', language_code: 'auto' }],
  ]);
});
