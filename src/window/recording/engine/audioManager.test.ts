/*
 * Runs a real AudioManager against fake audio, a fake bridge and fake history and transcription,
 * and checks what comes out for starts, stops, cancels, lost microphones and local engines. The
 * usual path is to start, let the fake recorder deliver or finish words, let pending promises run,
 * then compare the collected lists. `events` holds what the user would notice in order,
 * `transcribed` and `discarded` hold where the audio went, and `sent` and `merged` hold what
 * reached the bridge. Time is faked, so durations and limits are exact.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { i18n, useSettingsStore } from '../../settings/index.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { FakeAudio, FakeStream } from '../testing/fakeAudio.ts';
import { noReasoning } from '../testing/noReasoning.ts';
import { noStreaming } from '../testing/noStreaming.ts';
import type { BatchRecording } from '../types.ts';
import { AudioManager } from './audioManager.ts';
import type { DictationKind } from './dictation.ts';

/**
 * Retention is on with 30 days because SafeCopy otherwise never calls the bridge's release, and
 * the tests that count releases would have nothing to count. Tests for a local engine override the
 * mode.
 */
const settings: RecordingSettings = {
  ...useSettingsStore.getInitialState(),
  transcriptionMode: 'providers',
  localTranscriptionProvider: 'whisper',
  parakeetModel: 'parakeet',
  preferredLanguage: 'en-US',
  showTranscriptionPreview: false,
  dataRetentionEnabled: true,
  audioRetentionDays: 30,
  saveDiscardedTranscriptions: true,
  micWarmHoldSeconds: 0,
};

interface Transcribed {
  text: string;
  recording: BatchRecording;
}

/**
 * Builds a fresh engine with its own fakes and lists, so tests share no state. The changes are
 * laid over the base settings each time the engine reads them.
 */
function createEngine(changes: Partial<RecordingSettings> = {}) {
  const audio = new FakeAudio();
  const events: string[] = [];
  const transcribed: Transcribed[] = [];
  // Filled from two sides: by the history when a discarded recording is saved, and by
  // transcription when it is handed a dictation that is already cancelled.
  const discarded: Transcribed[] = [];
  // The fakes read these when they are called, so a test can change them after the engine has been
  // built.
  const facts = {
    mergeFails: false,
    releases: 0,
    preview: { success: true, streamed: false, text: '' },
    /** While it is there, every transcription waits for it. */
    holdUp: null as Promise<void> | null,
  };
  const sent: string[] = [];
  // The number of pieces in each call to the bridge. A recording with a single piece leaves no
  // entry, as it is returned without a merge.
  const merged: number[] = [];
  const bridge = {
    micWarmHoldChanged: () => undefined,
    isScreenReaderOn: async () => false,
    getSystemDefaultMicrophone: async () => ({ name: '' }),
    startDictationPreview: async () => sent.push('start'),
    // A frame is named by its first byte, so a worklet that hears 2 shows up as "frame 2".
    sendDictationPreviewAudio: (frame: Uint8Array) => sent.push(`frame ${frame[0]}`),
    stopDictationPreview: async ({ flushed }: { flushed: boolean }) => {
      sent.push(flushed ? 'stop' : 'stop, incomplete');
      return facts.preview;
    },
    dismissDictationPreview: async () => void events.push('preview dismissed'),
    keepRecording: async () => undefined,
    releaseRecording: () => void facts.releases++,
    mergeAudioSegments: async (segments: Array<{ buffer: Uint8Array<ArrayBuffer> }>) => {
      merged.push(segments.length);
      // Failure is answered and not thrown, as `mergeRecordedSegments` expects; it turns this
      // answer into an error itself.
      if (facts.mergeFails) return { success: false, error: 'no ffmpeg' };
      const buffer = new Uint8Array(await new Blob(segments.map((segment) => segment.buffer)).arrayBuffer());
      return { success: true, buffer, mimeType: 'audio/webm' };
    },
  } as unknown as RecordingBridge;
  // Reads the audio bytes as text and takes each run of dots as one gap, so "one..two" becomes
  // "one two".
  const wordsOf = async (recording: Blob) => (await recording.text()).replace(/\.+/g, ' ').trim();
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
      saveDiscardedTranscription: async (recording) =>
        void discarded.push({ text: await wordsOf(recording.audio), recording: recording as BatchRecording }),
    }),
    createTranscription: () => ({
      listenAlong: () => null,
      warmUp: () => undefined,
      async processAudio(recording, dictation) {
        const text = await wordsOf(recording.audio);
        if (dictation.isCancelled) return void discarded.push({ text, recording });
        // Noted before the wait, so `transcribed` tells what has reached transcription while
        // `events` tells which text was finished. A dictation cancelled during the wait is in the
        // first list but not the second.
        transcribed.push({ text, recording });
        // The promise is picked up at this moment. Setting `holdUp` to null later frees only the
        // calls that come after; those already waiting stay with the old promise.
        await facts.holdUp;
        if (!dictation.isCancelled) events.push(`text "${text}"`);
      },
    }),
    createStreaming: () => noStreaming,
    platform: audio.platform,
  });
  // Flattens each state into one readable entry, such as "recording and processing". The
  // microphone's status is added only while recording and only when it is not active, as in
  // "recording, reconnecting".
  engine.setCallbacks({
    onStateChange: ({ isRecording, isProcessing, micCaptureStatus }) => {
      const doing = [isRecording && 'recording', isProcessing && 'processing'].filter(Boolean).join(' and ');
      events.push(
        isRecording && micCaptureStatus !== 'active' ? `${doing}, ${micCaptureStatus}` : doing || 'idle',
      );
    },
    // The engine reports translation keys; resolving them here lets the tests compare the words a
    // user reads.
    onError: ({ titleKey }) => events.push(i18n.t(titleKey)),
    onTranscriptionComplete: ({ text }) => events.push(`text "${text}"`),
  });
  // Advancing by 0 ms lets promises and timers that are already due run without moving the clock,
  // so measured durations stay unchanged.
  const settle = () => vi.advanceTimersByTimeAsync(0);
  // Gives the newest recorder by default. When recordings overlap, tests pass an index in order of
  // creation to reach an older one.
  const recorder = (index = -1) => {
    const found = audio.recorders.at(index);
    if (!found) throw new Error('No recorder was made');
    return found;
  };
  // The track of the stream opened last, which after a swap is the replacement and not the first
  // microphone.
  const microphone = () => audio.mediaDevices.opened.at(-1)?.tracks[0];
  const start = (kind?: DictationKind) => engine.startRecording(engine.createDictation(kind));
  /** Speaks a whole dictation. */
  const dictate = async (words: string) => {
    await start();
    // The stop comes before the last words because a recorder hands over its final sound only
    // after it is told to stop. With `holdUp` set, this helper returns while the text is still
    // pending.
    engine.stopRecording();
    recorder().finish(words);
    await settle();
  };
  const world = { engine, audio, events, transcribed, discarded, facts, sent, merged };
  return { ...world, settle, recorder, microphone, start, dictate };
}

/** An engine that records. */
async function startEngine(changes?: Partial<RecordingSettings>) {
  const running = createEngine(changes);
  expect(await running.start()).toBe(true);
  await running.settle();
  // Emptied in place, since the callbacks keep pushing to this same array. The tests then see only
  // what happens after the recording has begun.
  running.events.length = 0;
  return running;
}

// A fixed clock makes the start time predictable: recordings that begin without a delay carry the
// timestamp of 1,000,000 ms.
beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

describe('a recording', () => {
  it('goes to transcription whole, and the microphone is closed', async () => {
    const { engine, start, events, settle, recorder, transcribed, audio } = createEngine();
    expect(await start()).toBe(true);
    await settle();
    // Three seconds between start and stop become a `durationSeconds` of 3, while the timestamp
    // stays that of the start.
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
    expect(events).toEqual(['recording', 'processing', 'text "hello world"', 'idle']);
  });

  // Pins the edge of the limit. Sound prepared 2000 ms before the start is kept and the recording
  // counts from 1,000,000 ms; at 2001 ms it is dropped and the recording counts from 1,002,001 ms.
  it.each([
    [2000, 'meant well', 1_000_000],
    [2001, 'well', 1_002_001],
  ])('begins with what was heard %i ms before it, unless that is too old', async (age, text, startedAt) => {
    const { engine, start, settle, recorder, transcribed, audio } = createEngine();
    await engine.prepareMicCapture();
    recorder().deliver('meant');
    vi.advanceTimersByTime(age);
    await start();
    // The prepared microphone is used again in both cases, even when its earlier sound is too old
    // to keep.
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

  // The loudness judgement needs a meter that heard nearly all of the recording. Of 3 seconds, 2.5
  // are enough and 2.4 are not, in which case no `speechGate` is attached.
  it.each([
    [2.5, true],
    [2.4, false],
  ])('of 3 s is judged by its loudness when %f s of it were heard: %s', async (currentTime, isJudged) => {
    const { engine, settle, recorder, transcribed, audio } = await startEngine();
    // The audio context's clock is set by hand, because advancing the fake timers does not stand
    // for sound the meter has heard.
    Object.assign(audio.contexts.at(-1) ?? {}, { currentTime });
    vi.advanceTimersByTime(3000);
    engine.stopRecording();
    recorder().finish('well');
    await settle();
    expect(transcribed[0]?.recording.speechGate !== undefined).toBe(isJudged);
  });

  // An empty recording takes the branch in RecordingHandover that skips transcription. It settles
  // the dictation before it reports, so "idle" comes before the empty text, the reverse of a
  // normal dictation.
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
    // The second stop answers false at once, although the recorder has not yet delivered its last
    // sound.
    expect([engine.stopRecording(), engine.stopRecording()]).toEqual([true, false]);
    recorder().finish('once');
    await settle();
    expect(transcribed.map(({ text }) => text)).toEqual(['once']);
  });

  it('refuses a second start and a preparation, and tells how loud it is', async () => {
    const { engine, start, audio } = await startEngine();
    expect(await start()).toBe(false);
    expect(await engine.prepareMicCapture()).toBeNull();
    expect(audio.mediaDevices.opened).toHaveLength(1);
    // Silence reads as 0 while recording, whereas null means that nothing is being recorded.
    expect(engine.getRecordingAudioLevel()).toBe(0);
    const [context] = audio.contexts;
    if (context) Object.assign(context, { level: 192 });
    expect(engine.getRecordingAudioLevel()).toBe(0.5);
    engine.cancelRecording();
    expect(engine.getRecordingAudioLevel()).toBeNull();
  });
});

describe('what is spoken before the text of the last dictation is there', () => {
  // Three dictations overlap while the first text is held up. Recording must not wait for
  // processing, yet the texts have to come out in the order they were spoken.
  it('is recorded from its press on, and its text comes after the one before', async () => {
    const { engine, start, dictate, facts, settle, recorder, transcribed, events } = createEngine();
    const slow = deferred<void>();
    facts.holdUp = slow.promise;
    await dictate('first');
    expect(await start()).toBe(true);
    recorder().deliver('second');
    engine.stopRecording();
    // Not even the recorder of the second has ended
    expect(await start()).toBe(true);
    // Recorder 0 belongs to the first dictation, so index 1 is the second. By now the newest
    // recorder is already that of the third, and its sound must not mix with this one.
    recorder(1).finish('sentence');
    engine.stopRecording();
    recorder(2).finish('third');
    await settle();
    // The second and third are fully recorded here but have not entered transcription, since the
    // first still holds its place.
    expect(transcribed.map(({ text }) => text)).toEqual(['first']);
    slow.resolve();
    await settle();
    expect(events).toEqual([
      'recording',
      'processing',
      'recording and processing',
      'processing',
      'recording and processing',
      'processing',
      'text "first"',
      'text "second sentence"',
      'text "third"',
      'idle',
    ]);
  });

  it('can be cancelled alone', async () => {
    const { engine, start, dictate, facts, settle, recorder, events, discarded } = createEngine();
    const slow = deferred<void>();
    facts.holdUp = slow.promise;
    await dictate('first');
    await start();
    vi.advanceTimersByTime(1000);
    engine.cancelRecording()?.discard();
    // The last sound comes after the cancel and still has to end up with the discarded recording.
    recorder().finish('no');
    slow.resolve();
    await settle();
    expect(events.slice(-2)).toEqual(['text "first"', 'idle']);
    expect(discarded).toMatchObject([{ text: 'no' }]);
  });

  // Both cases cancel only the latest dictation, counted from its stop. After 200 ms the second
  // text is dropped and the first survives; after 2000 ms the cancel has no effect and both
  // arrive.
  it.each([
    ['alone by an Escape that is heard a moment later', 200, ['text "first"', 'idle']],
    ['by no Escape that comes long after it', 2000, ['text "first"', 'text "second"', 'idle']],
  ])('is given up %s', async (_how, later, told) => {
    const { engine, dictate, facts, settle, events } = createEngine();
    const slow = deferred<void>();
    facts.holdUp = slow.promise;
    await dictate('first');
    await dictate('second');
    events.length = 0;
    vi.advanceTimersByTime(later);
    engine.cancelProcessing('last');
    slow.resolve();
    await settle();
    expect(events).toEqual(told);
  });

  it('is not kept waiting by a text that was cancelled and never comes', async () => {
    const { engine, start, dictate, facts, settle, recorder, events } = createEngine();
    // This promise never settles, so the third text can appear only if cancelled work no longer
    // blocks what follows.
    facts.holdUp = new Promise(() => undefined);
    await dictate('first');
    await dictate('second');
    events.length = 0;
    // Without an argument the cancel takes both pending dictations. A second call answers false
    // because nothing is left to cancel.
    expect(engine.cancelProcessing()).toBe(true);
    expect(events).toEqual(['idle', 'preview dismissed']);
    expect(engine.cancelProcessing()).toBe(false);
    facts.holdUp = null;
    await start();
    engine.stopRecording();
    recorder().finish('third');
    await settle();
    expect(events.slice(-2)).toEqual(['text "third"', 'idle']);
  });
});

describe('a start', () => {
  it.each([
    ['NotAllowedError', 'Microphone Access Denied'],
    ['NotFoundError', 'No Microphone Found'],
    ['NotReadableError', 'Microphone In Use'],
    ['SomethingElse', 'Recording Error'],
  ])('that meets a %s says "%s"', async (name, title) => {
    const { engine, start, audio, events } = createEngine();
    // The name is put on the error because the message is chosen by name alone. One that is not in
    // the table falls back to the general title.
    audio.mediaDevices.open = () => Promise.reject(Object.assign(new Error('no'), { name }));
    expect(await start()).toBe(false);
    expect(events).toEqual([title]);
    expect(engine.getState().isRecording).toBe(false);
  });

  // The microphone is already open when the recorder fails, so the start has to undo that step
  // itself.
  it('whose recorder cannot run closes the microphone', async () => {
    const { start, audio, events } = createEngine();
    audio.platform.createRecorder = () => {
      throw new Error('no encoder');
    };
    expect(await start()).toBe(false);
    expect(events).toEqual(['Recording Error']);
    expect(audio.mediaDevices.openCount).toBe(0);
    // Gives the audio contexts time to shut down before their states are checked.
    await vi.advanceTimersByTimeAsync(300);
    expect(audio.contexts.every(({ state }) => state === 'closed')).toBe(true);
  });

  it.each([
    ['cancelled', (engine: AudioManager) => void engine.cancelRecording()],
    ['torn down', (engine: AudioManager) => engine.cleanup()],
  ])('that is %s while a slow driver opens gives up at once', async (_name, end) => {
    // A local offline engine can have a PCM tap beside the recorder, so any context made for it
    // must be closed as well.
    const { engine, start, audio, events, settle } = createEngine({ transcriptionMode: 'local' });
    const microphone = deferred<FakeStream>();
    audio.mediaDevices.open = () => microphone.promise;
    const starting = start();
    await settle();
    expect(await engine.prepareMicCapture()).toBeNull();
    end(engine);
    expect(await starting).toBe(false);
    const late = new FakeStream();
    // The driver answers only after the start has given up. The stream has no owner by then and
    // must still be closed, or the microphone would stay on.
    microphone.resolve(late);
    await vi.advanceTimersByTimeAsync(300);
    expect(late.isOpen).toBe(false);
    expect(audio.contexts.every(({ state }) => state === 'closed')).toBe(true);
    // Ending a start on purpose is not a failure, so neither an error nor a recording state is
    // reported.
    expect(events).toEqual([]);
  });

  it('that is cancelled while it joins a preparation does not open the microphone again', async () => {
    const { engine, start, audio, settle } = createEngine();
    audio.mediaDevices.open = () => new Promise(() => undefined);
    void engine.prepareMicCapture();
    const starting = start();
    await settle();
    // The preparation is taken away first, while the start still waits on it. That must not make
    // the start ask for a microphone of its own, so the count of requests stays at one.
    engine.cancelPreparedMicCapture();
    engine.cancelRecording();
    expect(await starting).toBe(false);
    await settle();
    expect(audio.mediaDevices.requests).toHaveLength(1);
  });
});

describe('a recording whose microphone is replaced', () => {
  // When the track dies, its recorder ends with "one" and a new recorder takes over within the
  // same recording. A successful join leaves `salvagedRecording` unset.
  it('goes on, and its pieces are joined in order', async () => {
    const { engine, settle, recorder, microphone, transcribed, events } = await startEngine();
    microphone()?.die();
    recorder().finish('one');
    await settle();
    expect(events).toEqual(['recording, reconnecting', 'recording']);
    engine.stopRecording();
    recorder().finish('two');
    await settle();
    expect(transcribed).toMatchObject([{ text: 'one two' }]);
    expect(transcribed[0]?.recording.salvagedRecording).toBeUndefined();
  });

  it('loses nothing however often that happens', async () => {
    const { engine, settle, recorder, microphone, transcribed, merged } = await startEngine();
    // 130 lost microphones and the final stop leave 131 pieces, more than one merge accepts.
    for (let piece = 0; piece < 130; piece++) {
      microphone()?.die();
      recorder().finish(`${piece}`);
      await settle();
    }
    engine.stopRecording();
    recorder().finish('last');
    await settle();
    expect(transcribed[0]?.text.split(/\s+/)).toEqual([
      ...Array.from({ length: 130 }, (_, at) => `${at}`),
      'last',
    ]);
    // The first round joins 100 and then 31 pieces, and the second round joins the two results.
    // Joining neighbours in order keeps the words in sequence.
    expect(merged).toEqual([100, 31, 2]);
  });

  it('keeps its largest piece when they cannot be joined', async () => {
    const { engine, settle, recorder, microphone, transcribed, facts } = await startEngine();
    facts.mergeFails = true;
    microphone()?.die();
    // Both calls feed the same recorder, which makes this piece larger than "rest" and so the one
    // that is kept.
    recorder().deliver('the longer');
    recorder().finish('part');
    await settle();
    engine.stopRecording();
    recorder().finish('rest');
    await settle();
    expect(transcribed).toMatchObject([{ text: 'the longer part', recording: { salvagedRecording: true } }]);
    // What lies on the disk is all there is of the rest
    transcribed[0]?.recording.release?.();
    // A release runs through SafeCopy's queue, so it needs this pause before the count can be
    // relied on. It stays at 0 because the dictation was not cancelled.
    await settle();
    expect(facts.releases).toBe(0);
  });

  it('is forgotten when they cannot be joined and the user has cancelled it', async () => {
    const { engine, settle, recorder, microphone, discarded, facts } = await startEngine();
    facts.mergeFails = true;
    microphone()?.die();
    recorder().finish('part');
    await settle();
    engine.cancelRecording()?.discard();
    recorder().finish('rest');
    await settle();
    // Called by hand because the fake history never releases a recording. As the dictation is
    // cancelled, the salvaged recording now lets go of its copy on the disk.
    discarded[0]?.recording.release?.();
    await settle();
    expect(facts.releases).toBe(1);
  });

  // Each row names how the recording ends, which texts reach transcription and how many recordings
  // are discarded.
  it.each([
    ['a stop ends it', (engine: AudioManager) => engine.stopRecording(), ['first'], 0],
    ['a cancel discards it', (engine: AudioManager) => engine.cancelRecording()?.discard(), [], 1],
  ])('carries out what comes during the swap: %s', async (_name, end, texts, discards) => {
    const { engine, audio, settle, recorder, transcribed, discarded } = await startEngine();
    vi.advanceTimersByTime(1000);
    audio.mediaDevices.devices = [{ kind: 'audioinput', deviceId: 'new', groupId: '', label: 'New' }];
    audio.mediaDevices.change();
    // At this point the swap to the new device is under way but has not produced a recorder.
    await vi.advanceTimersByTimeAsync(250);
    end(engine);
    recorder().finish('first');
    await settle();
    expect(transcribed.map(({ text }) => text)).toEqual(texts);
    expect(discarded).toHaveLength(discards);
    // Still only the first recorder: the unfinished swap must not start another one, nor leave a
    // microphone open, once the recording has ended.
    expect(audio.recorders).toHaveLength(1);
    expect(audio.mediaDevices.openCount).toBe(0);
  });

  it('can be stopped while no microphone is there', async () => {
    const { engine, audio, settle, recorder, microphone, transcribed } = await startEngine();
    audio.mediaDevices.open = () => Promise.reject(new Error('none'));
    microphone()?.die();
    recorder().finish('saved');
    await settle();
    // Losing the last microphone does not end the recording. It stays stoppable, and the piece
    // saved before the loss is transcribed without any further sound.
    expect(engine.getState()).toMatchObject({ isRecording: true, micCaptureStatus: 'unavailable' });
    expect(engine.stopRecording()).toBe(true);
    await settle();
    expect(transcribed).toMatchObject([{ text: 'saved' }]);
  });
});

describe('a discarded recording', () => {
  it('is kept with its last sound, and never meets the one that follows', async () => {
    const { engine, start, settle, recorder, discarded, transcribed } = createEngine();
    await start({ translationRequested: true });
    vi.advanceTimersByTime(3000);
    recorder().deliver('not');
    engine.cancelRecording()?.discard();
    expect(await start()).toBe(true);
    // The discarded recording ends only after the next one has begun. Its words must join "not" in
    // the first recording and stay out of the second.
    recorder(0).finish('this');
    engine.stopRecording();
    recorder(1).finish('but this');
    await settle();
    // These facts are fixed at the cancel, so the 3 seconds and the start time are unaffected by
    // the recording that follows.
    const { durationSeconds, analyticsOccurredAt, routeKind } = discarded[0]?.recording ?? {};
    expect([discarded[0]?.text, durationSeconds, analyticsOccurredAt, routeKind]).toEqual([
      'not this',
      3,
      new Date(1_000_000).toISOString(),
      'translation',
    ]);
    expect(transcribed.map(({ text }) => text)).toEqual(['but this']);
  });

  it('is in the history at once, and transcribed after all when the user takes his cancel back', async () => {
    const { engine, settle, recorder, transcribed, discarded } = await startEngine();
    const cancelled = engine.cancelRecording();
    // Setting aside stores the recording without using it up. The later `transcribe` works on the
    // same gathered audio, so "wanted" appears in both lists.
    cancelled?.setAside();
    recorder().finish('wanted');
    await settle();
    expect(transcribed).toEqual([]);
    expect(discarded).toMatchObject([{ text: 'wanted' }]);
    cancelled?.transcribe();
    await settle();
    expect(transcribed).toMatchObject([{ text: 'wanted' }]);
  });
});

describe('a local engine that listens along', () => {
  // With this provider and model the streamed text becomes the transcript, so a live preview is
  // made although the base settings hide it.
  const online = {
    transcriptionMode: 'local',
    localTranscriptionProvider: 'nvidia',
    parakeetModel: 'nemotron-3.5-asr-streaming-0.6b',
  } as const;

  it('hears every word from the preparation on, and its text becomes the transcript', async () => {
    const { engine, start, audio, settle, recorder, sent, facts, transcribed } = createEngine(online);
    facts.preview = { success: true, streamed: true, text: 'as streamed' };
    await engine.prepareMicCapture();
    // Heard during the preparation, before the service was asked to start. The frame waits in the
    // backlog and must follow "start" and come before frame 2.
    audio.worklets[0]?.hear([1]);
    await start();
    await settle();
    audio.worklets[0]?.hear([2]);
    engine.stopRecording();
    recorder().finish('recorded');
    await settle();
    expect(sent).toEqual(['start', 'frame 1', 'frame 2', 'stop']);
    expect(transcribed).toMatchObject([{ text: 'recorded', recording: { streamedText: 'as streamed' } }]);
    // The streaming model gets no PCM tap, so no WAV is attached; the recorded audio itself still
    // goes along with the streamed text.
    expect(transcribed[0]?.recording.rawWav).toBeUndefined();
  });

  it('is not trusted when its last frames never came', async () => {
    const { engine, audio, settle, recorder, sent } = await startEngine(online);
    const [worklet] = audio.worklets;
    if (worklet) worklet.flushes = false;
    engine.stopRecording();
    recorder().finish('recorded');
    // Just over a second outlasts the wait for the worklet's last frames. The stop is then sent
    // with `flushed` false, telling the service that some sound may be missing.
    await vi.advanceTimersByTimeAsync(1001);
    await settle();
    expect(sent).toEqual(['start', 'stop, incomplete']);
  });

  // The first preview's worklet never flushes, so it holds the shared queue until its wait runs
  // out. The second dictation starts in the meantime and has to keep what it hears.
  it('hears one dictation at a time, and the next one whole', async () => {
    const { engine, start, audio, settle, recorder, sent, facts, transcribed } = createEngine(online);
    facts.preview = { success: true, streamed: true, text: 'as streamed' };
    await start();
    await settle();
    const [first] = audio.worklets;
    if (first) first.flushes = false;
    engine.stopRecording();
    recorder().finish('one');
    await start();
    audio.worklets[1]?.hear([2]);
    await settle();
    // The second preview has already heard frame 2 but may not send its start yet, because the
    // first has not sent its stop.
    expect(sent).toEqual(['start']);
    await vi.advanceTimersByTimeAsync(1001);
    engine.stopRecording();
    recorder().finish('two');
    await settle();
    // Once the first has stopped, the second sends its start and then the frame it kept back, so
    // nothing spoken during the wait is lost.
    expect(sent).toEqual(['start', 'stop, incomplete', 'start', 'frame 2', 'stop']);
    expect(transcribed).toHaveLength(2);
  });

  it('gets a WAV beside the recording when it works offline', async () => {
    const { engine, audio, settle, recorder, transcribed } = await startEngine({
      transcriptionMode: 'local',
    });
    audio.worklets[0]?.hear([1, 2, 3]);
    engine.stopRecording();
    recorder().finish('recorded');
    await settle();
    // Three samples of 16 bits take 6 bytes, and the usual WAV header takes 44, which makes 50.
    expect(transcribed[0]?.recording.rawWav?.length).toBe(50);
  });
});

it('ends a running recording when the session lets go, and says nothing any more', async () => {
  // A warm hold of 60 seconds is set to show that `cleanup` closes the microphone regardless.
  // Afterwards the engine stays shut: a start answers false and a preparation null.
  const { engine, start, audio, events, settle, recorder } = await startEngine({ micWarmHoldSeconds: 60 });
  engine.cleanup();
  recorder().finish('late');
  await settle();
  expect(events).toEqual([]);
  expect(audio.mediaDevices.openCount).toBe(0);
  expect(await start()).toBe(false);
  expect(await engine.prepareMicCapture()).toBeNull();
});
