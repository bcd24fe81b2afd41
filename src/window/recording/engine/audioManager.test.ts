import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { i18n } from '../../settings/index.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { FakeAudio, FakeStream } from '../testing/fakeAudio.ts';
import { noReasoning } from '../testing/noReasoning.ts';
import { noStreaming } from '../testing/noStreaming.ts';
import type { BatchRecording, DictationRecording, ProcessingPipeline } from '../types.ts';
import { AudioManager } from './audioManager.ts';
import type { EngineCore } from './parts.ts';

const settings = {
  useLocalWhisper: false,
  localTranscriptionProvider: 'whisper',
  parakeetModel: 'parakeet',
  preferredLanguage: 'en-US',
  showTranscriptionPreview: false,
  dataRetentionEnabled: true,
  audioRetentionDays: 30,
  saveDiscardedTranscriptions: true,
  micWarmHoldSeconds: 0,
} as RecordingSettings;

interface Transcribed {
  text: string;
  recording: BatchRecording;
  pipeline: ProcessingPipeline;
}

function createEngine(changes: Partial<RecordingSettings> = {}) {
  const audio = new FakeAudio();
  const events: string[] = [];
  const transcribed: Transcribed[] = [];
  const discarded: Array<Omit<DictationRecording, 'audio'> & { text: string }> = [];
  const facts = { mergeFails: false, preview: { success: true, streamed: false, text: '' } };
  const sent: string[] = [];
  const bridge = {
    micWarmHoldChanged: () => undefined,
    getSystemDefaultMicrophone: async () => ({ name: '' }),
    startDictationPreview: async () => sent.push('start'),
    sendDictationPreviewAudio: (frame: Uint8Array) => sent.push(`frame ${frame[0]}`),
    stopDictationPreview: async ({ flushed }: { flushed: boolean }) => {
      sent.push(flushed ? 'stop' : 'stop, incomplete');
      return facts.preview;
    },
    dismissDictationPreview: async () => void events.push('preview dismissed'),
    keepRecording: async () => undefined,
    releaseRecording: () => undefined,
    mergeAudioSegments: async (segments: Array<{ buffer: Uint8Array<ArrayBuffer> }>) => {
      if (facts.mergeFails) return { success: false, error: 'no ffmpeg' };
      const buffer = new Uint8Array(await new Blob(segments.map((segment) => segment.buffer)).arrayBuffer());
      return { success: true, buffer, mimeType: 'audio/webm' };
    },
  } as unknown as RecordingBridge;
  const wordsOf = async (recording: Blob) => (await recording.text()).replace(/\.+/g, ' ').trim();
  let core = {} as EngineCore;
  const engine = new AudioManager({
    settings: { get: () => ({ ...settings, ...changes }), subscribe: () => () => undefined },
    bridge,
    logger: silentLogger,
    textRules: {} as never,
    createReasoning: noReasoning,
    resolveMicrophone: async () => ({ mode: 'system', status: 'unavailable', device: null }),
    followsSystemDefaultMic: () => true,
    createHistory: () => ({
      safePaste: async () => true,
      saveTranscription: async () => true,
      saveFailedTranscription: async () => undefined,
      reportDictationCompleted: () => undefined,
      saveDiscardedTranscription: async ({ audio: recording, ...row }) =>
        void discarded.push({ ...row, text: await wordsOf(recording) }),
    }),
    createTranscription: (shared) => {
      core = shared;
      return {
        warmUp: () => undefined,
        abort: () => events.push('requests ended'),
        processAudio: async (recording, pipeline) => {
          transcribed.push({ text: await wordsOf(recording.audio), recording, pipeline });
        },
      };
    },
    createStreaming: () => noStreaming,
    platform: audio.platform,
  });
  engine.setCallbacks({
    onStateChange: ({ isRecording, isProcessing, micCaptureStatus }) => {
      const state = isRecording ? 'recording' : isProcessing ? 'processing' : 'idle';
      events.push(micCaptureStatus ? `${state}, microphone ${micCaptureStatus}` : state);
    },
    onError: ({ titleKey }) => events.push(i18n.t(titleKey)),
    onTranscriptionComplete: ({ text }) => events.push(`text "${text}"`),
  });
  const settle = () => vi.advanceTimersByTimeAsync(0);
  const recorder = (index = -1) => {
    const found = audio.recorders.at(index);
    if (!found) throw new Error('No recorder was made');
    return found;
  };
  const microphone = () => audio.mediaDevices.opened.at(-1)?.tracks[0];
  return { engine, core, audio, events, transcribed, discarded, facts, sent, settle, recorder, microphone };
}

/** An engine that records. */
async function startEngine(changes?: Partial<RecordingSettings>) {
  const running = createEngine(changes);
  expect(await running.engine.startRecording()).toBe(true);
  await running.settle();
  running.events.length = 0;
  return running;
}

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

describe('a recording', () => {
  it('goes to transcription whole, and the microphone is closed', async () => {
    const { engine, events, settle, recorder, transcribed, audio, core } = createEngine();
    expect(await engine.startRecording()).toBe(true);
    await settle();
    vi.advanceTimersByTime(3000);
    recorder().deliver('hello');
    expect(engine.stopRecording()).toBe(true);
    recorder().finish('world');
    await settle();
    expect(transcribed).toMatchObject([
      {
        text: 'hello world',
        recording: { durationSeconds: 3, analyticsOccurredAt: new Date(1_000_000).toISOString() },
      },
    ]);
    expect(audio.mediaDevices.openCount).toBe(0);
    core.pipelines.settle(transcribed[0]?.pipeline as ProcessingPipeline);
    expect(events).toEqual([
      'recording, microphone active',
      'recording, microphone active',
      'recording, microphone inactive',
      'processing, microphone inactive',
      'idle',
    ]);
  });

  it.each([
    [2000, 'meant well', 1_000_000],
    [2001, 'well', 1_002_001],
  ])('begins with what was heard %i ms before it, unless that is too old', async (age, text, startedAt) => {
    const { engine, settle, recorder, transcribed, audio } = createEngine();
    await engine.prepareMicCapture();
    recorder().deliver('meant');
    vi.advanceTimersByTime(age);
    await engine.startRecording();
    expect(audio.mediaDevices.opened).toHaveLength(1);
    engine.stopRecording();
    recorder().finish('well');
    await settle();
    expect(transcribed).toMatchObject([
      { text, recording: { analyticsOccurredAt: new Date(startedAt).toISOString() } },
    ]);
    // Speech from before the meter ran must not be judged by the silence after it.
    expect(transcribed[0]?.recording.speechGate === undefined).toBe(text === 'meant well');
  });

  it.each([
    [2.5, true],
    [2.4, false],
  ])('of 3 s is judged by its loudness when %f s of it were heard: %s', async (currentTime, isJudged) => {
    const { engine, settle, recorder, transcribed, audio } = await startEngine();
    Object.assign(audio.contexts.at(-1) ?? {}, { currentTime });
    vi.advanceTimersByTime(3000);
    engine.stopRecording();
    recorder().finish('well');
    await settle();
    expect(transcribed[0]?.recording.speechGate !== undefined).toBe(isJudged);
  });

  it('without any sound ends as an empty text, after the engine is idle', async () => {
    const { engine, events, settle, recorder, transcribed } = await startEngine();
    engine.stopRecording();
    recorder().finish();
    await settle();
    expect(events.slice(-2)).toEqual(['idle', 'text ""']);
    expect(transcribed).toEqual([]);
  });

  it('is finished once, however often it is stopped', async () => {
    const { engine, settle, recorder, transcribed } = await startEngine();
    expect([engine.stopRecording(), engine.stopRecording()]).toEqual([true, true]);
    recorder().finish('once');
    await settle();
    expect(transcribed.map(({ text }) => text)).toEqual(['once']);
    expect(engine.stopRecording()).toBe(false);
  });

  it('that is cancelled while its stop is under way is never transcribed', async () => {
    const { engine, events, settle, recorder, transcribed } = await startEngine();
    engine.stopRecording();
    expect(engine.cancelRecording()).toBe(true);
    recorder().finish('secret');
    await settle();
    expect(transcribed).toEqual([]);
    expect(events.slice(-2)).toEqual(['preview dismissed', 'idle']);
    expect(engine.getState()).toMatchObject({ isRecording: false, isProcessing: false });
  });

  it('refuses a second start and a preparation, and tells how loud it is', async () => {
    const { engine, audio } = await startEngine();
    expect(await engine.startRecording()).toBe(false);
    expect(await engine.prepareMicCapture()).toBeNull();
    expect(audio.mediaDevices.opened).toHaveLength(1);
    expect(engine.getRecordingAudioLevel()).toBe(0);
    const [context] = audio.contexts;
    if (context) Object.assign(context, { level: 192 });
    expect(engine.getRecordingAudioLevel()).toBe(0.5);
    engine.cancelRecording();
    expect(engine.getRecordingAudioLevel()).toBeNull();
  });
});

describe('a start', () => {
  it.each([
    ['NotAllowedError', 'Microphone Access Denied'],
    ['NotFoundError', 'No Microphone Found'],
    ['NotReadableError', 'Microphone In Use'],
    ['SomethingElse', 'Recording Error'],
  ])('that meets a %s says "%s"', async (name, title) => {
    const { engine, audio, events } = createEngine();
    audio.mediaDevices.open = () => Promise.reject(Object.assign(new Error('no'), { name }));
    expect(await engine.startRecording()).toBe(false);
    expect(events).toEqual([title]);
    expect(engine.getState().isRecording).toBe(false);
  });

  it('whose recorder cannot run closes the microphone', async () => {
    const { engine, audio, events } = createEngine();
    audio.platform.createRecorder = () => {
      throw new Error('no encoder');
    };
    expect(await engine.startRecording()).toBe(false);
    expect(events).toEqual(['Recording Error']);
    expect(audio.mediaDevices.openCount).toBe(0);
    expect(audio.contexts.every(({ state }) => state === 'closed')).toBe(true);
  });

  it.each([
    ['cancelled', (engine: AudioManager) => void engine.cancelRecording()],
    ['torn down', (engine: AudioManager) => engine.cleanup()],
  ])('that is %s while a slow driver opens gives up at once', async (_name, end) => {
    const { engine, audio, events, settle } = createEngine({ useLocalWhisper: true });
    let arrive: (stream: FakeStream) => void = () => undefined;
    audio.mediaDevices.open = () =>
      new Promise((resolve) => {
        arrive = resolve;
      });
    const starting = engine.startRecording();
    await settle();
    expect(await engine.prepareMicCapture()).toBeNull();
    end(engine);
    expect(await starting).toBe(false);
    const late = new FakeStream();
    arrive(late);
    await settle();
    expect(late.isOpen).toBe(false);
    expect(audio.contexts.every(({ state }) => state === 'closed')).toBe(true);
    expect(events).toEqual([]);
  });

  it('that is cancelled while it joins a preparation does not open the microphone again', async () => {
    const { engine, audio, settle } = createEngine();
    audio.mediaDevices.open = () => new Promise(() => undefined);
    void engine.prepareMicCapture();
    const starting = engine.startRecording();
    await settle();
    engine.cancelPreparedMicCapture();
    engine.cancelRecording();
    expect(await starting).toBe(false);
    await settle();
    expect(audio.mediaDevices.requests).toHaveLength(1);
  });
});

describe('a recording whose microphone is replaced', () => {
  it('goes on, and its pieces are joined in order', async () => {
    const { engine, settle, recorder, microphone, transcribed, events } = await startEngine();
    microphone()?.die();
    recorder().finish('one');
    await settle();
    expect(events).toEqual(['recording, microphone reconnecting', 'recording, microphone active']);
    engine.stopRecording();
    recorder().finish('two');
    await settle();
    expect(transcribed).toMatchObject([{ text: 'one two' }]);
    expect(transcribed[0]?.recording.salvagedRecording).toBeUndefined();
  });

  it('keeps its largest piece when they cannot be joined', async () => {
    const { engine, settle, recorder, microphone, transcribed, facts } = await startEngine();
    facts.mergeFails = true;
    microphone()?.die();
    recorder().deliver('the longer');
    recorder().finish('part');
    await settle();
    engine.stopRecording();
    recorder().finish('rest');
    await settle();
    expect(transcribed).toMatchObject([{ text: 'the longer part', recording: { salvagedRecording: true } }]);
  });

  it.each([
    ['a stop ends it', ['stopRecording'] as const, ['first'], 0],
    ['a cancel wins over a stop', ['stopRecording', 'cancelRecording'] as const, [], 1],
  ])('carries out what comes during the swap: %s', async (_name, requests, texts, discards) => {
    const { engine, audio, settle, recorder, transcribed, discarded } = await startEngine();
    vi.advanceTimersByTime(1000);
    audio.mediaDevices.devices = [{ kind: 'audioinput', deviceId: 'new', groupId: '', label: 'New' }];
    audio.mediaDevices.change();
    await vi.advanceTimersByTimeAsync(250);
    for (const request of requests) expect(engine[request]()).toBe(true);
    recorder().finish('first');
    await settle();
    expect(transcribed.map(({ text }) => text)).toEqual(texts);
    expect(discarded).toHaveLength(discards);
    expect(audio.recorders).toHaveLength(1);
    expect(audio.mediaDevices.openCount).toBe(0);
  });

  it('can be stopped while no microphone is there', async () => {
    const { engine, audio, settle, recorder, microphone, transcribed } = await startEngine();
    audio.mediaDevices.open = () => Promise.reject(new Error('none'));
    microphone()?.die();
    recorder().finish('saved');
    await settle();
    expect(engine.getState()).toMatchObject({ isRecording: true, micCaptureStatus: 'unavailable' });
    expect(engine.stopRecording()).toBe(true);
    await settle();
    expect(transcribed).toMatchObject([{ text: 'saved' }]);
  });
});

describe('a discarded recording', () => {
  it('is kept with its last sound, and never meets the one that follows', async () => {
    const { engine, settle, recorder, discarded, transcribed } = createEngine();
    engine.setTranslationRequested(true);
    await engine.startRecording();
    vi.advanceTimersByTime(3000);
    recorder().deliver('not');
    engine.cancelRecording();
    engine.setTranslationRequested(false);
    expect(await engine.startRecording()).toBe(true);
    recorder(0).finish('this');
    engine.stopRecording();
    recorder(1).finish('but this');
    await settle();
    expect(discarded).toEqual([
      {
        text: 'not this',
        durationSeconds: 3,
        analyticsOccurredAt: new Date(1_000_000).toISOString(),
        routeKind: 'translation',
      },
    ]);
    expect(transcribed.map(({ text }) => text)).toEqual(['but this']);
  });

  it('of less than a second is forgotten', async () => {
    const { engine, settle, recorder, discarded } = await startEngine();
    vi.advanceTimersByTime(900);
    engine.cancelRecording();
    recorder().finish('oops');
    await settle();
    expect(discarded).toEqual([]);
  });
});

describe('a local engine that listens along', () => {
  const online = {
    useLocalWhisper: true,
    localTranscriptionProvider: 'nvidia',
    parakeetModel: 'nemotron-3.5-asr-streaming-0.6b',
  } as const;

  it('hears every word from the preparation on, and its text becomes the transcript', async () => {
    const { engine, audio, settle, recorder, sent, facts, transcribed } = createEngine(online);
    facts.preview = { success: true, streamed: true, text: 'as streamed' };
    await engine.prepareMicCapture();
    audio.worklets[0]?.hear([1]);
    await engine.startRecording();
    audio.worklets[0]?.hear([2]);
    engine.stopRecording();
    recorder().finish('recorded');
    await settle();
    expect(sent).toEqual(['start', 'frame 1', 'frame 2', 'stop']);
    expect(transcribed).toMatchObject([{ text: 'recorded', recording: { streamedText: 'as streamed' } }]);
    expect(transcribed[0]?.recording.rawWav).toBeUndefined();
  });

  it('is not trusted when its last frames never came', async () => {
    const { engine, audio, settle, recorder, sent } = await startEngine(online);
    const [worklet] = audio.worklets;
    if (worklet) worklet.flushes = false;
    engine.stopRecording();
    recorder().finish('recorded');
    await vi.advanceTimersByTimeAsync(1000);
    await settle();
    expect(sent).toEqual(['start', 'stop, incomplete']);
  });

  it('gets a WAV beside the recording when it works offline', async () => {
    const { engine, audio, settle, recorder, transcribed } = await startEngine({ useLocalWhisper: true });
    audio.worklets[0]?.hear([1, 2, 3]);
    engine.stopRecording();
    recorder().finish('recorded');
    await settle();
    expect(transcribed[0]?.recording.rawWav?.length).toBe(50);
  });
});

describe('the processing', () => {
  async function process() {
    const running = await startEngine();
    running.engine.stopRecording();
    running.recorder().finish('text');
    await running.settle();
    running.events.length = 0;
    return running;
  }

  it('is idle at once when it is cancelled, and what ends late says nothing', async () => {
    const { engine, core, events, transcribed } = await process();
    const pipeline = transcribed[0]?.pipeline as ProcessingPipeline;
    expect(engine.cancelProcessing()).toBe(true);
    expect(core.pipelines.shouldAbandon(pipeline)).toBe(true);
    core.pipelines.settle(pipeline);
    expect(events).toEqual(['requests ended', 'preview dismissed', 'idle']);
    expect(engine.cancelProcessing()).toBe(false);
  });

  it('of a later dictation is not ended by an earlier one that settles late', async () => {
    const { engine, core, events, settle, recorder, transcribed } = await process();
    engine.cancelProcessing();
    await engine.startRecording();
    engine.stopRecording();
    recorder().finish('next');
    await settle();
    events.length = 0;
    expect(core.pipelines.settle(transcribed[0]?.pipeline as ProcessingPipeline)).toBe(false);
    expect(events).toEqual([]);
    expect(engine.getState().isProcessing).toBe(true);
  });
});

it('ends a running recording when the session lets go, and says nothing any more', async () => {
  const { engine, audio, events, settle, recorder } = await startEngine({ micWarmHoldSeconds: 60 });
  engine.cleanup();
  recorder().finish('late');
  await settle();
  expect(events).toEqual(['recording, microphone inactive']);
  expect(audio.mediaDevices.openCount).toBe(0);
  expect(await engine.startRecording()).toBe(false);
  expect(await engine.prepareMicCapture()).toBeNull();
});
