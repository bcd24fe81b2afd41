/*
 * Tests the retry of a failed dictation through the hub, with real history storage and mocked
 * engines. Before each test a failed row with a recording is saved, and the channel is registered
 * with all the engines. The tests then choose an engine through the settings, and check both the
 * answer and what the history holds afterwards.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { AudioStorageManager } from '../storage/history/audioStorageManager.ts';
import { DictationArchive } from '../storage/history/dictationArchive.ts';
import { storageTestBed } from '../storage/testing/storageTestBed.ts';
import { type RetryNeeds, registerRetryChannel } from './retryTranscription.ts';
import { VoiceActivitySettings } from './voiceActivitySettings.ts';

const SOUND = new Uint8Array([1, 2, 3]);
/**
 * The defaults choose local Whisper. The region in pt-BR matters, because the engines are expected
 * to get the bare pt.
 */
const SETTINGS = {
  useLocalWhisper: true,
  localTranscriptionProvider: 'whisper',
  whisperModel: 'small',
  parakeetModel: '',
  cohereModel: 'cohere-one',
  preferredLanguage: 'pt-BR',
};

const bed = storageTestBed();
let hub: ReturnType<typeof fakeHub>;
const transcribeLocalWhisper = vi.fn<RetryNeeds['whisper']['transcribeLocalWhisper']>();
const transcribeLocalParakeet = vi.fn<NonNullable<RetryNeeds['parakeet']>['transcribeLocalParakeet']>();
const transcribeStoredDictation = vi.fn<RetryNeeds['cloud']['transcribeStoredDictation']>();
const hearStoredDictation = vi.fn<RetryNeeds['cloud']['hearStoredDictation']>();
/**
 * This one object is handed to every registration and read when a retry runs, so a test can still
 * set a model after the set-up.
 */
const environment: Record<string, string | undefined> = {};
const serverManager = { isAvailable: vi.fn(() => true) };

beforeEach(() => {
  // Forgets the calls and answers of the test before, so the usual answers have to be given again
  // below.
  vi.resetAllMocks();
  delete environment.PARAKEET_MODEL;
  serverManager.isAvailable.mockReturnValue(true);
  transcribeLocalWhisper.mockResolvedValue({ success: true, text: 'heard' });
  transcribeLocalParakeet.mockResolvedValue({ success: true, text: 'heard' });
  hub = fakeHub();
  const audio = new AudioStorageManager(bed);
  const archive = new DictationArchive({ ...bed, history: bed.database.history, audio, push: hub.hub.push });
  registerRetryChannel(hub.hub, {
    audio,
    archive,
    whisper: { serverManager, transcribeLocalWhisper },
    parakeet: { transcribeLocalParakeet },
    cloud: { transcribeStoredDictation, hearStoredDictation },
    voiceActivity: new VoiceActivitySettings(),
    environment,
    logger: bed.logger,
  });
  // The row starts as failed, and its audio as heard by openai with the model old. A retry that
  // succeeds must replace these values, and one that fails must leave them.
  const failure = { status: 'failed', errorMessage: 'Timed out', errorCode: 'TIMEOUT' } as const;
  const { id } = bed.database.history.saveTranscription('', null, failure);
  return archive.saveTranscriptionAudio(id, SOUND, { durationMs: 900, provider: 'openai', model: 'old' });
});

/**
 * Later settings win over the defaults. The id 1 is that of the row saved in the set-up, so the
 * tests rely on starting with an empty history.
 */
const retry = (settings: object = {}, id = 1) =>
  hub.call('retryTranscription', id, { ...SETTINGS, ...settings });

it('gives a failed dictation its text, and tells every window', async () => {
  // Drops whatever the set-up pushed, so that the comparison below sees the retry's event alone.
  hub.pushed.length = 0;
  const transcription = expect.objectContaining({
    text: 'heard',
    raw_text: 'heard',
    status: 'completed',
    error_message: null,
    error_code: null,
    has_audio: 1,
    audio_duration_ms: 900,
    provider: 'local',
    model: null,
  });
  expect(await retry()).toEqual({ success: true, transcription });
  // The push may arrive after the answer, so the test waits for it.
  await vi.waitFor(() => expect(hub.pushed).toEqual([['onTranscriptionUpdated', transcription]]));
  const options = expect.objectContaining({ model: 'small', language: 'pt', vadEnabled: true });
  expect(transcribeLocalWhisper).toHaveBeenCalledExactlyOnceWith(Buffer.from(SOUND), options);
});

it.each([
  ['nvidia', 'parakeet-tdt-0.6b-v3'],
  ['cohere', 'cohere-one'],
])('asks the engine that is chosen now: %s', async (localTranscriptionProvider, model) => {
  // With auto no language is passed on, so the engine gets undefined where the default settings
  // would give pt.
  await retry({ localTranscriptionProvider, preferredLanguage: 'auto' });
  expect(transcribeLocalParakeet).toHaveBeenCalledWith(Buffer.from(SOUND), { model, language: undefined });
});

it('takes the model that the environment names when the settings name none', async () => {
  // The default parakeetModel is empty and counts as no choice, which lets the environment decide.
  environment.PARAKEET_MODEL = 'parakeet-unified-en-0.6b';
  await retry({ localTranscriptionProvider: 'nvidia' });
  expect(transcribeLocalParakeet.mock.lastCall?.[1].model).toBe('parakeet-unified-en-0.6b');
});

it('names the provider and the model that heard it this time', async () => {
  // The provider's answer names no model, so the expected one comes from the route that was
  // resolved for groq.
  transcribeStoredDictation.mockResolvedValue({ text: 'heard' });
  expect(await retry({ useLocalWhisper: false, cloudTranscriptionProvider: 'groq' })).toMatchObject({
    transcription: { text: 'heard', provider: 'groq', model: 'whisper-large-v3-turbo' },
  });
});

it('plays the recording to a provider that only hears live', async () => {
  hearStoredDictation.mockResolvedValue({ text: 'heard', model: 'nova-3' });
  const settings = { useLocalWhisper: false, cloudTranscriptionProvider: 'deepgram' };
  // This provider has no way to take a stored file, so the route is an error with live details,
  // and the recording goes to hearStoredDictation.
  expect(await retry(settings)).toMatchObject({ transcription: { text: 'heard', provider: 'deepgram' } });
  expect(hearStoredDictation.mock.lastCall?.[1]).toEqual({
    provider: 'deepgram',
    model: 'nova-3',
    language: 'pt',
  });
});

// Each row holds a name, the action and the part of the answer that tells the reason. The first
// asks for id 2, which was never saved.
it.each([
  ['no recording', () => retry({}, 2), { error: 'Audio file not found' }],
  [
    'no engine',
    () => {
      serverManager.isAvailable.mockReturnValue(false);
      return retry();
    },
    { error: 'No transcription engine available' },
  ],
  [
    'nothing to hear',
    () => {
      transcribeLocalWhisper.mockResolvedValue({ success: false, message: 'No audio detected' });
      return retry();
    },
    { error: 'No audio detected' },
  ],
  [
    'a provider that hears nothing in it',
    () => {
      // A lone space is no text: it is trimmed to nothing and refused before the history is
      // touched.
      transcribeStoredDictation.mockResolvedValue({ text: ' ' });
      return retry({ useLocalWhisper: false });
    },
    { error: 'No audio detected' },
  ],
  [
    "the user's own server, without its address",
    () => retry({ transcriptionMode: 'self-hosted' }),
    { error: 'Self-hosted transcription URL is not configured' },
  ],
])('says why it fails and leaves the row as it was: %s', async (_why, act, answer) => {
  expect(await act()).toMatchObject({ success: false, ...answer });
  // The status and the model of the set-up prove that nothing was written on the way to the
  // failure.
  expect(bed.database.history.getTranscriptionById(1)).toMatchObject({ status: 'failed', model: 'old' });
});

it('brings back no dictation that the user deletes meanwhile', async () => {
  // The row goes while the engine is at work, after the audio was read, so only the last step,
  // which completes the row, can notice it.
  transcribeLocalWhisper.mockImplementation(async () => {
    bed.database.history.deleteTranscription(1);
    return { success: true, text: 'heard' };
  });
  expect(await retry()).toMatchObject({ success: false });
  expect(bed.database.history.getTranscriptions()).toEqual([]);
});
