import { expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/codedError.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { useSettingsStore } from '../../settings/index.ts';
import * as textRules from '../../text/index.ts';
import { DictationLanguage } from '../engine/dictationLanguage.ts';
import { DictationWork } from '../engine/dictationWork.ts';
import { createEngineState } from '../engine/engineState.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { createLocalSpeechGateState, recordLocalSpeechWindow } from '../rules/speechGate.ts';
import { aDictation } from '../testing/aDictation.ts';
import { noReasoning } from '../testing/noReasoning.ts';
import type { BatchRecording, DictationTranscriptionResult } from '../types.ts';
import { withCloudFallback } from './localEngines.ts';
import type { SpeechEngine } from './speechEngine.ts';
import { Transcription } from './transcription.ts';

const RECORDING = new Blob(['compressed']);
const RAW_WAV = new TextEncoder().encode('samples');
const settings: RecordingSettings = {
  ...useSettingsStore.getInitialState(),
  transcriptionMode: 'local',
  localTranscriptionProvider: 'whisper',
  whisperModel: 'small',
  parakeetModel: '',
  preferredLanguage: 'en-US',
  chineseScriptPreference: 'as-transcribed',
  customDictionary: [],
  snippets: [],
  allowOpenAIFallback: false,
};
const recording: BatchRecording = {
  audio: RECORDING,
  durationSeconds: 2,
  analyticsOccurredAt: '2026-03-05T14:07:09.123Z',
  routeKind: null,
};

interface Scene {
  changes?: Partial<RecordingSettings>;
  /** What the local engine answers, call by call. */
  answers?: Array<{ success: boolean; text?: string; message?: string; warning?: 'truncated' } | Error>;
  cloud?: SpeechEngine;
}

/** A recording on its way through the engines; `events` is all that others hear of it. */
function setScene({ changes, answers = [], cloud }: Scene) {
  const events: string[] = [];
  const results: DictationTranscriptionResult[] = [];
  const state = createEngineState();
  const work = new DictationWork(state);
  const getSettings = () => ({ ...settings, ...changes });
  const answer = vi.fn(async (_audio: Uint8Array, _options?: object) => {
    const next = answers.shift() ?? { success: true, text: ' heard ' };
    if (next instanceof Error) throw next;
    return next;
  });
  const start = async (model: string) => {
    events.push(`ready for ${model}`);
    return { success: true, port: 8178 } as const;
  };
  const processTranscriptionCore = async (transcript: string) => transcript.trim();
  const transcription = new Transcription({
    core: {
      state,
      work,
      reasoning: noReasoning(),
      languageOf: (dictation) =>
        new DictationLanguage({ dictation, getSettings, rules: textRules, processTranscriptionCore }),
    },
    history: {
      saveFailedTranscription: async (_recording, { message, code }) =>
        void events.push(`kept as failed: ${code ?? message}`),
      saveDiscardedTranscription: async () => void events.push('kept as discarded'),
      reportDictationCompleted: () => undefined,
    },
    bridge: {
      transcribeLocalWhisper: answer,
      transcribeLocalParakeet: answer,
      whisperServerStart: start,
      parakeetServerStart: start,
    },
    getSettings,
    logger: silentLogger,
    cloud: cloud ?? (async () => ({ success: true, text: 'from the cloud', source: 'openai' })),
  });
  state.callbacks = {
    onStateChange: ({ isProcessing }) => isProcessing || events.push('idle'),
    onTranscriptionComplete(result) {
      results.push(result);
      events.push(`text "${result.text}"`);
    },
    onNoAudio: () => events.push('no audio'),
    onError: ({ message }) => events.push(`error: ${message}`),
  };
  const process = (more: Partial<BatchRecording> = {}, dictation = aDictation()) => {
    const release = () => void events.push('released');
    return new Promise<void>((resolve) =>
      work.add(dictation, () =>
        transcription.processAudio({ ...recording, release, ...more }, dictation).finally(resolve),
      ),
    );
  };
  const asked = () =>
    answer.mock.calls.map(([audio, options]) => ({ audio: new TextDecoder().decode(audio), ...options }));
  return { transcription, process, events, results, asked, work };
}

const loudness = (rms: number, peak: number) => {
  const speechGate = createLocalSpeechGateState();
  recordLocalSpeechWindow(speechGate, rms, peak);
  return { speechGate };
};

it('gives the local engine the samples, and delivers its text before the pill comes to rest', async () => {
  const { process, events, results, asked } = setScene({});
  await process({ rawWav: RAW_WAV });
  const hints = { language: 'en', taughtWords: [], assistantName: 'Orvane' };
  expect(asked()).toEqual([{ audio: 'samples', model: 'small', ...hints }]);
  expect(events).toEqual(['text "heard"', 'idle']);
  expect(results).toMatchObject([
    {
      rawText: ' heard ',
      source: 'local',
      model: 'small',
      decodedRawWav: true,
      recording: { audio: RECORDING, durationSeconds: 2, routeKind: null },
    },
  ]);
});

it.each<[string, Partial<RecordingSettings>, string]>([
  ['nvidia', { localTranscriptionProvider: 'nvidia' }, 'parakeet-tdt-0.6b-v3'],
  ['cohere', { localTranscriptionProvider: 'cohere', cohereModel: 'cohere-1' }, 'cohere-1'],
])('asks the engine of %s for its model', async (_name, changes, model) => {
  const { process, results, asked } = setScene({
    changes,
    answers: [{ success: true, text: 'yes', warning: 'truncated' }],
  });
  await process();
  expect(asked()).toEqual([{ audio: 'compressed', model, language: 'en' }]);
  expect(results).toMatchObject([{ text: 'yes', source: 'local-parakeet', warning: 'truncated' }]);
});

it.each<[string, Partial<RecordingSettings>, string[]]>([
  ['whisper', {}, ['ready for small']],
  ['a Sherpa server', { localTranscriptionProvider: 'nvidia', parakeetModel: 'one' }, ['ready for one']],
  ['the cloud', { transcriptionMode: 'providers' }, []],
])('has %s ready before the recording ends', (_name, changes, expected) => {
  const { transcription, events } = setScene({ changes });
  transcription.warmUp();
  expect(events).toEqual(expected);
});

it('takes over what an engine has heard while the user spoke, unless that is nothing', async () => {
  const { process, events, asked } = setScene({ changes: { localTranscriptionProvider: 'nvidia' } });
  await process({ streamedText: ' streamed ' });
  expect(asked()).toEqual([]);
  await process({ streamedText: '  ' });
  expect(events).toEqual(['text "streamed"', 'idle', 'text "heard"', 'idle']);
});

it.each<[string, Partial<RecordingSettings>, BatchRecording['speechGate'], string[]]>([
  [
    'silence',
    { transcriptionMode: 'providers' },
    loudness(0.001, 0.01).speechGate,
    ['idle', 'text ""', 'released'],
  ],
  ['a whisper', {}, loudness(0.004, 0.01).speechGate, ['text "heard"', 'idle']],
  ['an unmeasured recording', {}, undefined, ['text "heard"', 'idle']],
])('makes of %s: %s', async (_name, changes, speechGate, expected) => {
  const { process, events } = setScene({ changes });
  await process({ speechGate });
  expect(events).toEqual(expected);
});

it.each<[string, Scene, string[]]>([
  [
    'hears nothing',
    { answers: [{ success: false, ...NOTHING_HEARD }], changes: { allowOpenAIFallback: true } },
    ['idle', 'no audio', 'released'],
  ],
  [
    'fails',
    { answers: [{ success: false, message: 'No model' }] },
    ['idle', 'error: Local Whisper failed: No model', 'kept as failed: Local Whisper failed: No model'],
  ],
  [
    'fails as the cloud does',
    {
      answers: [new Error('No server')],
      changes: { allowOpenAIFallback: true },
      cloud: () => Promise.reject(new Error('No key')),
    },
    [
      'idle',
      'error: Local Whisper failed: No server. OpenAI fallback also failed: No key',
      'kept as failed: Local Whisper failed: No server. OpenAI fallback also failed: No key',
    ],
  ],
  [
    'fails where the cloud may help',
    { answers: [new Error('No server')], changes: { allowOpenAIFallback: true } },
    ['text "from the cloud"', 'idle'],
  ],
])('ends once when the engine %s', async (_name, scene, expected) => {
  const { process, events } = setScene(scene);
  await process();
  expect(events).toEqual(expected);
});

it('says nothing of a cancelled recording, sends it nowhere else, and leaves it to the history', async () => {
  const cloud = vi.fn();
  const { process, events, work } = setScene({
    answers: [new Error('No server')],
    changes: { allowOpenAIFallback: true },
    cloud,
  });
  const processing = process();
  work.cancel();
  await processing;
  expect(events).toEqual(['idle', 'kept as discarded']);
  expect(cloud).not.toHaveBeenCalled();
});

it('warns of a lost piece only when the text comes from the recording that lost it', async () => {
  const { process, results } = setScene({});
  await process({ salvagedRecording: true });
  await process({ salvagedRecording: true, rawWav: RAW_WAV });
  expect(results.map(({ warning }) => warning)).toEqual(['salvaged-recording', undefined]);
});

it('takes a dictation of nothing but taught words as it was heard', async () => {
  const { process, events, asked } = setScene({
    changes: { customDictionary: ['my home address'] },
    answers: [{ success: true, text: 'My home address.' }],
  });
  await process({ durationSeconds: 5 });
  expect(events).toEqual(['text "My home address."', 'idle']);
  expect(asked()).toMatchObject([{ taughtWords: ['my home address'] }]);
});

it.each([
  ['hears nothing', { success: false, ...NOTHING_HEARD }, ['no audio']],
  [
    'fails too',
    { success: false, message: 'Down' },
    ['error: Local Whisper failed: Down', 'kept as failed: Local Whisper failed: Down'],
  ],
  ['has a text', { success: true, text: 'heard' }, ['text "heard"']],
])('keeps a failed recording when another hearing %s', async (_what, second, told) => {
  const { process, events, work } = setScene({
    answers: [{ success: false, message: 'Down' }, second],
  });
  const dictation = aDictation();
  await process({}, dictation);
  events.length = 0;
  dictation.tryAgain?.();
  await vi.waitFor(() => expect(events.filter((event) => event !== 'idle')).toEqual(told));
  expect(work.cancel()).toBe(false);
});

it.each([
  [codedError('base is missing', { messageKey: 'models.missing' }), 'models.missing'],
  [new Error('ENOENT'), 'hooks.audioRecording.reasons.engineFailed'],
])('the local failure "%s" is told by %s', async (failure, messageKey) => {
  const local = () => Promise.reject(failure);
  const hear = withCloudFallback({ name: 'Local Whisper', local, cloud: local, getSettings: () => settings });
  await expect(hear(recording, aDictation())).rejects.toMatchObject({ messageKey });
});
