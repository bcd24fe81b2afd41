/*
 * Runs a real `AudioManager` and `StreamingRecorder` against fake audio, a fake provider and a
 * fake clock, and judges them mainly by the order of entries in one event list. `setScene` wires
 * it all up; then `speak` plays the microphone, `push` plays the provider, and `settled` lets time
 * pass and empties the list, so that each look shows only what is new. Answers such as
 * `scene.started` are read at the moment of the call, so a test must set them before the engine
 * gets there.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { StreamingStart } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { getSettings as defaults, type SettingsFields } from '../../settings/index.ts';
import * as textRules from '../../text/index.ts';
import { AudioManager } from '../engine/audioManager.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import { FakeAudio, FakeRecorder, FakeStream } from '../testing/fakeAudio.ts';
import { noReasoning } from '../testing/noReasoning.ts';
import type { SpeechEngine } from '../transcription/speechEngine.ts';
import { type StreamingProviderBinding, shouldUseStreaming } from './streamingProviders.ts';
import { StreamingRecorder } from './streamingRecorder.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());
/**
 * Runs the promise callbacks as well as the timers, so `pass()` with no time at all still lets
 * pending asynchronous steps go on.
 */
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

/**
 * Settings that stream as they are; `changes` is spread last, so a test names only what differs.
 */
const cloudSettings = (changes: Partial<SettingsFields> = {}): SettingsFields => ({
  ...defaults(),
  transcriptionMode: 'providers',
  cloudTranscriptionProvider: 'openai',
  cloudTranscriptionModel: 'gpt-live-transcribe',
  openaiApiKey: 'saved',
  ...changes,
});

/**
 * Finishes within `stop` itself, so no test has to end the recorder by hand.
 */
class PromptRecorder extends FakeRecorder {
  override stop(): void {
    this.finish('sound');
  }
}

/** `events` is all that the provider, the session and the history hear, in order. */
function setScene() {
  const events: string[] = [];
  const note = (event: string) => void events.push(event);
  const transcribe = vi.fn(async () => undefined);
  const audio = new FakeAudio();
  // Holds one listener for each event name. A later subscription replaces the earlier one, and an
  // unsubscription removes whatever stands under the name, so a session must let go before the
  // next one subscribes, or it would cut that one off.
  const listeners = new Map<string, (payload: never) => void>();
  const on = (name: string) => (listener: (payload: never) => void) => {
    listeners.set(name, listener);
    return () => void listeners.delete(name);
  };
  // The closures below read these fields afresh each time, so a test can replace `settings` or
  // `started` halfway through. `cloud` hears finished recordings and refuses them unless a test
  // says otherwise; its message then turns up in the expected events.
  const scene = {
    settings: cloudSettings(),
    onSettingsChange: (): void => undefined,
    started: Promise.resolve<StreamingStart>({ success: true }),
    cloud: vi.fn<SpeechEngine>(() => Promise.reject(new Error('takes no recordings'))),
  };
  const binding: StreamingProviderBinding = {
    // `push` answers the new length, which is above zero, so one expression both notes the event
    // and gives `success: true`.
    warmup: async () => ({ success: events.push('warm-up') > 0 }),
    // Each start reads the field anew: the first session can succeed and the one after a break can
    // fail.
    start: () => scene.started,
    // A frame goes by its first byte, so `speak(1)` shows up as `frame 1`.
    send: (frame) => note(`frame ${frame[0]}`),
    stop: async () => ({ success: events.push('provider stopped') > 0 }),
    onPartial: on('partial'),
    onFinal: on('final'),
    onError: on('error'),
    onSessionEnd: on('end'),
    // Does nothing, but has to be there: a finish waits for the text to settle only where the
    // binding has a `finalize`. That wait then lasts at most the 2000 ms below.
    finalize: () => undefined,
    finalCeilingMs: 2000,
  };
  const getSettings = () => scene.settings;
  // Answers any name with an async function that resolves to nothing, so the engine can call
  // whatever it likes. Just two of the calls leave an event.
  const bridge = new Proxy({} as RecordingBridge, {
    get: (_bridge, name) => async () => {
      if (name === 'releaseRecording') note('copy released');
      if (name === 'dismissDictationPreview') note('preview closed');
    },
  });
  const engine = new AudioManager({
    settings: { get: getSettings, subscribe: () => () => undefined },
    bridge,
    logger,
    textRules,
    platform: { ...audio.platform, createRecorder: () => new PromptRecorder() as unknown as MediaRecorder },
    createReasoning: noReasoning,
    resolveMicrophone: async () => ({ mode: 'system', status: 'unavailable', device: null }),
    followsSystemDefaultMic: () => true,
    createHistory: () => ({
      safePaste: async () => true,
      saveTranscription: async () => true,
      saveFailedTranscription: async (_recording, { message }) => note(`kept: ${message}`),
      saveDiscardedTranscription: async () => note('kept as discarded'),
      reportDictationCompleted: () => undefined,
    }),
    // The way for dictations that are not streamed. `transcribe` counts how often it is taken.
    createTranscription: () => ({
      listenAlong: () => null,
      warmUp: () => undefined,
      processAudio: transcribe,
    }),
    createStreaming: (surroundings) =>
      new StreamingRecorder({
        ...surroundings,
        bridge,
        logger,
        getSettings,
        cloud: scene.cloud,
        // The same binding whatever the provider's name, so a change of provider in the settings
        // affects the routing and the source named in a result, not the channels.
        bindingOf: () => binding,
        onSettingsChange: (listener) => {
          scene.onSettingsChange = listener;
          return () => undefined;
        },
      }),
  });
  let doing = '';
  engine.setCallbacks({
    // Notes a state only when it differs from the last one, so repeated reports do not fill the
    // list. Both flags together read `recording and processing`, neither reads `idle`.
    onStateChange({ isRecording, isProcessing }) {
      const before = doing;
      doing = [isRecording && 'recording', isProcessing && 'processing'].filter(Boolean).join(' and ');
      if (doing !== before) note(doing || 'idle');
    },
    onError: ({ message, messageKey }) => note(`error: ${messageKey ?? message}`),
    onTranscriptionComplete: ({ text, source, warning }) =>
      note(`result: ${[text, source, warning].filter(Boolean).join(', ')}`),
  });
  // Without a listener nothing happens, so words that come after an unsubscription are lost, as
  // the tests of cancelled dictations need.
  const push = (name: string, payload: unknown) => listeners.get(name)?.(payload as never);
  // Goes to the newest worklet, which belongs to the dictation started last.
  const speak = (sample: number) => audio.worklets.at(-1)?.hear([sample]);
  /** Lets all that is under way end, and answers what happened since the last look. */
  const settled = async () => {
    // Longer than the 2000 ms ceiling and the 250 ms of quiet, so a finish that has begun comes to
    // its end. `splice` empties the array in place, because `note` and the tests hold on to the
    // same one.
    await pass(5000);
    return events.splice(0);
  };
  const start = () => engine.startRecording(engine.createDictation());
  // Starts a dictation and forgets the events of the start, so the expected lists begin with what
  // the test itself does.
  const begin = async () => {
    await start();
    await pass();
    events.length = 0;
  };
  // Adds to `scene` itself and does not copy it. The closures above therefore see what a test
  // assigns to `scene.started` or `scene.settings`; assigning to a destructured variable would not
  // reach them.
  return Object.assign(scene, {
    binding,
    engine,
    audio,
    events,
    push,
    speak,
    settled,
    start,
    begin,
    transcribe,
  });
}

// The corti row has an id but no secret, and the gemini row has a key but a model that is not
// marked as streaming, so each is turned down by its own provider's rule.
it.each<[Partial<SettingsFields>, boolean]>([
  [{ cloudTranscriptionProvider: '' }, true],
  [{ openaiApiKey: '' }, false],
  [{ transcriptionMode: 'local' }, false],
  [{ transcriptionMode: 'self-hosted', remoteTranscriptionUrl: 'http://nas.local' }, false],
  [{ cloudTranscriptionProvider: 'groq', groqApiKey: 'saved' }, false],
  [{ cloudTranscriptionProvider: 'deepgram', deepgramApiKey: 'saved' }, true],
  [{ cloudTranscriptionProvider: 'corti', cortiClientId: 'id' }, false],
  [
    {
      cloudTranscriptionProvider: 'gemini',
      geminiApiKey: 'saved',
      cloudTranscriptionModel: 'gemini-3.5-transcribe',
    },
    false,
  ],
])('with %j a dictation is streamed: %s', (changes, isStreamed) => {
  expect(shouldUseStreaming(cloudSettings(changes))).toBe(isStreamed);
});

it('keeps the first words until the provider listens, and hears nothing after a stop that comes before that', async () => {
  const scene = setScene();
  const { engine, start, speak, push, settled } = scene;
  // Stays open until the test resolves it, so the provider is not yet listening while both words
  // are spoken.
  const session = deferred<StreamingStart>();
  scene.started = session.promise;
  await start();
  await pass();
  speak(1);
  speak(2);
  // The items are evaluated from left to right: the stop is accepted first, and the warm-up is
  // then declined because that dictation is still being processed.
  expect([engine.stopRecording(), await engine.warmupStreamingConnection()]).toEqual([true, false]);
  // The microphone is let go at the stop, without waiting for the provider's answer.
  expect(scene.audio.mediaDevices.openCount).toBe(0);
  // Five seconds go by and still neither frame is sent: both wait for the session to open.
  expect(await settled()).toEqual(['recording', 'processing']);
  session.resolve({ success: true });
  await pass();
  // Comes within the 250 ms of quiet that begin once the held frames are sent and the finish
  // starts its wait, so it still counts.
  push('final', 'Hello');
  expect(await settled()).toEqual([
    'frame 1',
    'frame 2',
    'provider stopped',
    'result: Hello, openai-realtime-streaming',
    'idle',
    'warm-up',
  ]);
});

// The last number is when the provider is stopped, counted from the end of the recording. With
// nothing open it is the 250 ms of quiet; a final at 400 starts that quiet again, 400 + 250 = 650;
// a turn that stays open runs into the ceiling of 2000.
it.each([
  ['nothing is open', false, null, 250],
  ['a turn is open and its final comes', true, 400, 650],
  ['a turn stays open', true, null, 2000],
])('waits for the text to settle when %s', async (_when, isOpen, finalAt, stopAt) => {
  const { engine, begin, push, events } = setScene();
  await begin();
  if (isOpen) push('partial', 'Hel');
  if (finalAt) setTimeout(() => push('final', 'Hello'), finalAt);
  engine.stopRecording();
  // One millisecond before and then exactly on time, so both a wait that is too short and one that
  // is too long fail the test.
  await pass(stopAt - 1);
  expect(events).not.toContain('provider stopped');
  await pass(1);
  expect(events).toContain('provider stopped');
});

it('waits for nothing where only the stop ends a turn', async () => {
  const { binding, engine, begin, push, events } = setScene();
  // The finish looks at the binding when it runs, so taking the method away here is early enough.
  // The open turn then holds nothing up.
  binding.finalize = undefined;
  await begin();
  push('partial', 'Hel');
  engine.stopRecording();
  await pass(1);
  expect(events).toContain('provider stopped');
});

it('keeps the last words although their final never comes', async () => {
  const { engine, begin, push, settled } = setScene();
  await begin();
  push('final', 'One.');
  // This turn stays open until the ceiling ends the wait. The result joins it to the finished
  // text, and carries no warning because the stop answers plain success.
  push('partial', 'Two');
  engine.stopRecording();
  expect(await settled()).toContain('result: One. Two, openai-realtime-streaming');
});

const RECORDS_ON = 'error: streaming.errors.cloudUnreachable.recordsOn';

/**
 * With this code the recorder keeps recording and holds the sound, unlike a refused key, which
 * ends the dictation.
 */
const OFFLINE = { success: false, code: 'NETWORK_ERROR', error: 'offline' };

it('sends all of a dictation to another session when its connection breaks', async () => {
  const { engine, begin, speak, push, settled } = setScene();
  await begin();
  speak(1);
  push('final', 'One.');
  push('error', 'Connection lost');
  // The broken session drops this frame, since it sends nothing after a failure. The new session
  // gets it all the same, along with frame 1, because the dictation's sound is kept and sent from
  // its beginning.
  speak(2);
  await pass();
  speak(3);
  // Replaces the `One.` of the first session: the second one heard everything, so joining the two
  // would give those words twice.
  push('final', 'One. Two. Three.');
  engine.stopRecording();
  expect(await settled()).toEqual([
    'frame 1',
    'provider stopped',
    ...['frame 1', 'frame 2', 'frame 3'],
    'processing',
    'provider stopped',
    'result: One. Two. Three., openai-realtime-streaming',
    'idle',
    'warm-up',
  ]);
});

it.each([
  ['all of it is heard in the recording', 'One. Two. Three.', 'One. Two. Three., openai'],
  ['what was heard is delivered as a part', null, 'One. Tw, openai-realtime-streaming, truncated'],
])('records on while there is no connection, and %s', async (_outcome, whole, result) => {
  const scene = setScene();
  const { engine, begin, push, cloud, settled } = scene;
  // In the other row `cloud` keeps its refusal, and the streamed part is all there is to deliver:
  // `One.` and the open `Tw`, marked as truncated.
  if (whole) cloud.mockResolvedValue({ success: true, text: whole, source: 'openai' });
  await begin();
  push('final', 'One.');
  push('partial', 'Tw');
  // Set before the error is pushed, since the attempt to reconnect reads it.
  scene.started = Promise.resolve(OFFLINE);
  push('error', 'Connection lost');
  // Leaves out frames and stops, whose number depends on how often the recorder tries again.
  const told = async () => (await settled()).filter((event) => /^(error|result|recording)/.test(event));
  // The user is told once in these five seconds, and the recording is still running afterwards.
  expect([await told(), engine.getState().isRecording]).toEqual([[RECORDS_ON], true]);
  engine.stopRecording();
  await pass(5000);
  expect(await told()).toEqual([`result: ${result}`]);
});

it('hears the end of a dictation live once the network is back, where the provider takes no recordings', async () => {
  const scene = setScene();
  scene.settings = cloudSettings({ cloudTranscriptionProvider: 'deepgram', deepgramApiKey: 'saved' });
  scene.started = Promise.resolve(OFFLINE);
  const { engine, start, speak, push, settled } = scene;
  await start();
  // Long enough for the recorder to have met the failed start well before the first word.
  await pass(12_000);
  speak(1);
  // Set right before the stop, with nothing awaited in between, so it is a session opened after
  // the end of the recording that gets the frame.
  scene.started = Promise.resolve({ success: true });
  engine.stopRecording();
  await pass(100);
  push('final', 'One.');
  expect((await settled()).filter((event) => /^(frame|result)/.test(event))).toEqual([
    'frame 1',
    'result: One., deepgram-streaming',
  ]);
});

// One second without text is dropped and its copy released. Three seconds are worth a second
// hearing by `cloud`, and where that refuses, the recording is kept with the reason. The empty
// `result: ` ends the dictation without text.
it.each([
  ['a slip of the finger', 1000, null, ['copy released', 'result: ']],
  ['a recording that another way hears', 3000, 'Hello', ['result: Hello, openai']],
  ['a recording that nobody takes', 3000, null, ['kept: takes no recordings', 'result: ']],
])('makes the best of a stream without text: %s', async (_what, milliseconds, text, outcome) => {
  const { engine, begin, cloud, settled } = setScene();
  if (text) cloud.mockResolvedValue({ success: true, text, source: 'openai' });
  await begin();
  await pass(milliseconds);
  engine.stopRecording();
  expect((await settled()).filter((event) => /^(result|kept|copy)/.test(event))).toEqual(outcome);
});

it.each([
  ['hears the recording', 'Cancel the order. Wait until Monday.', undefined],
  ['gives what it has, and says so', null, 'truncated'],
])('takes no part of a text for the whole: %s', async (_what, whole, warning) => {
  const { binding, engine, begin, push, cloud, settled } = setScene();
  // `incomplete` makes the text count as a part even though the stop succeeded. The recording is
  // therefore heard again, and the streamed words are used only if that fails. This replacement
  // notes no event, so `provider stopped` is missing here.
  binding.stop = async () => ({ success: true, incomplete: true });
  if (whole) cloud.mockResolvedValue({ success: true, text: whole, source: 'openai' });
  await begin();
  push('final', 'Wait until Monday.');
  engine.stopRecording();
  expect((await settled()).filter((event) => event.startsWith('result'))).toEqual([
    `result: ${whole ? `${whole}, openai` : `Wait until Monday., openai-realtime-streaming, ${warning}`}`,
  ]);
});

it('keeps nothing of a slip of the finger that the provider never answered', async () => {
  const { binding, engine, begin, cloud, settled } = setScene();
  // An incomplete stop leaves open whether anything was said, so shortness alone does not settle
  // it: `cloud` is asked, and only its answer that nothing was heard lets the recording go.
  binding.stop = async () => ({ success: true, incomplete: true });
  cloud.mockRejectedValue(codedError(NOTHING_HEARD.message, NOTHING_HEARD));
  await begin();
  await pass(700);
  engine.stopRecording();
  expect((await settled()).filter((event) => /^(result|kept|copy)/.test(event))).toEqual([
    'copy released',
    'result: ',
  ]);
});

it('takes a short word that the provider still owes for no slip of the finger', async () => {
  const { binding, engine, begin, cloud, settled } = setScene();
  binding.stop = async () => ({ success: true, incomplete: true });
  // The same 700 ms and the same incomplete stop as above, but here there is a word in the
  // recording, so it must be delivered and not dropped for being short.
  cloud.mockResolvedValue({ success: true, text: 'Yes', source: 'openai' });
  await begin();
  await pass(700);
  engine.stopRecording();
  expect(await settled()).toContain('result: Yes, openai');
});

it('says that the provider did not answer, where nobody else can hear the recording', async () => {
  const scene = setScene();
  scene.settings = cloudSettings({ cloudTranscriptionProvider: 'deepgram', deepgramApiKey: 'saved' });
  scene.binding.stop = async () => ({ success: true, incomplete: true });
  // This code says that the provider hears live sound only. The user is then told of the
  // provider's silence, which is the cause, and not of the `live only` refusal.
  scene.cloud.mockRejectedValue(codedError('live only', { code: 'STREAMING_ONLY_PROVIDER' }));
  await scene.begin();
  await pass(3000);
  scene.engine.stopRecording();
  // The colon picks out errors, results and kept recordings, so the list also shows that no result
  // is delivered.
  expect((await scene.settled()).filter((event) => event.includes(':'))).toEqual([
    'error: streaming.errors.cloudUnreachable.timeout',
    'kept: The provider did not answer',
  ]);
});

it('keeps the recording of a stream that broke before its first word, and says why nobody hears it', async () => {
  const scene = setScene();
  const { engine, begin, push, settled } = scene;
  await begin();
  // The first session opened well; only the one after the break fails.
  scene.started = Promise.resolve(OFFLINE);
  push('error', 'Connection lost');
  await pass(100);
  engine.stopRecording();
  // With no streamed word to fall back on, the refusal from `cloud` is both shown as an error and
  // kept with the recording.
  expect((await settled()).filter((event) => event.includes(':'))).toEqual([
    RECORDS_ON,
    'error: takes no recordings',
    'kept: takes no recordings',
  ]);
});

it('keeps what was said until a provider refused the key, and ends there', async () => {
  const scene = setScene();
  const failure = { success: false, error: 'wrong key', code: 'INVALID_KEY' };
  // Runs on the fake clock from here, so the refusal comes three seconds into the recording.
  // Nobody calls `stopRecording` in this test: the recorder ends the dictation by itself and keeps
  // the sound up to that point.
  scene.started = new Promise((resolve) => setTimeout(() => resolve(failure), 3000));
  await scene.start();
  expect(await scene.settled()).toEqual([
    'recording',
    'provider stopped',
    'processing',
    'kept: wrong key',
    'idle',
    'error: wrong key',
    'warm-up',
  ]);
  expect(scene.audio.mediaDevices.openCount).toBe(0);
});

it('records as a whole when the provider is not set up', async () => {
  const scene = setScene();
  scene.started = Promise.resolve({ success: false, code: 'NO_API' });
  await scene.begin();
  // This failure does not interrupt the dictation: it records on with the one microphone it has.
  expect([scene.engine.getState().isRecording, scene.audio.mediaDevices.openCount]).toEqual([true, 1]);
  scene.engine.stopRecording();
  await scene.settled();
  // The whole recording takes the ordinary way, as if streaming had never been chosen.
  expect(scene.transcribe).toHaveBeenCalledTimes(1);
});

it.each(['cancel', 'cleanup'])('never records after a %s while the microphone opens', async (end) => {
  const { engine, audio, start, settled } = setScene();
  const microphone = deferred<FakeStream>();
  audio.mediaDevices.open = () => microphone.promise;
  const started = start();
  // Lets the start get as far as asking for the microphone, so that the end falls into that wait.
  await pass();
  if (end === 'cancel') engine.cancelRecording();
  else engine.cleanup();
  // The start has to answer before the microphone does, otherwise this line would wait forever.
  expect(await started).toBe(false);
  microphone.resolve(new FakeStream());
  // Not even `recording` was noted, so the user never saw this dictation begin.
  expect([await settled(), audio.mediaDevices.openCount]).toEqual([[], 0]);
});

it('lets go of the microphone after a cancel while the audio graph loads, and streams the next dictation', async () => {
  const { engine, audio, start, begin, push, settled } = setScene();
  const graph = deferred<void>();
  // One step later than in the test above: the microphone is already open and has to be closed
  // again, and the copy of the recording has to be released.
  audio.workletModule = graph.promise;
  const started = start();
  await pass();
  engine.cancelRecording();
  graph.resolve();
  expect(await started).toBe(false);
  expect([await settled(), audio.mediaDevices.openCount]).toEqual([['copy released'], 0]);
  // The graph's promise is resolved by now, so this start no longer waits for it.
  await begin();
  push('final', 'Next');
  engine.stopRecording();
  expect(await settled()).toContain('result: Next, openai-realtime-streaming');
});

it('delivers nothing of a dictation that is cancelled while its text settles, and nothing of it reaches the next', async () => {
  const { engine, begin, push, settled } = setScene();
  await begin();
  push('partial', 'Secret');
  engine.stopRecording();
  // The open turn would hold the finish until 2000 ms, so the cancel at 100 falls well inside the
  // wait and has to end it.
  await pass(100);
  engine.cancelProcessing();
  // Sorted because the test asks that all of these happen, not in which order.
  expect((await settled()).sort()).toEqual([
    'idle',
    'kept as discarded',
    'preview closed',
    'processing',
    'provider stopped',
  ]);
  await begin();
  push('final', 'Next');
  engine.stopRecording();
  // The same listener names serve both dictations, so a subscription left over from the first
  // could bring `Secret` in here.
  expect(await settled()).toContain('result: Next, openai-realtime-streaming');
});

it('records the next dictation while the last words of one are on their way, and has it heard whole after that', async () => {
  const { engine, start, begin, speak, push, settled } = setScene();
  await begin();
  speak(1);
  push('partial', 'One');
  engine.stopRecording();
  // The first dictation is still waiting for the final of `One`. The second records meanwhile, but
  // its sound is held back until the first session has stopped, as providers do not say which
  // session their words belong to.
  await start();
  speak(2);
  await pass(100);
  // Only the first session is subscribed at this point, so the words go to it.
  push('final', 'One.');
  engine.stopRecording();
  // The first session stops 250 ms after its final and the second then opens and gets frame 2.
  // That leaves 50 of the 300 ms, so `Two.` arrives while the second finish is still waiting.
  await pass(300);
  push('final', 'Two.');
  expect(await settled()).toEqual([
    'frame 1',
    'processing',
    'recording and processing',
    'processing',
    'provider stopped',
    'frame 2',
    'result: One., openai-realtime-streaming',
    'provider stopped',
    'result: Two., openai-realtime-streaming',
    'idle',
    'warm-up',
  ]);
});

it('goes on with another microphone when one dies', async () => {
  const { engine, audio, begin, speak, settled } = setScene();
  await begin();
  audio.mediaDevices.opened[0]?.tracks[0]?.die();
  await pass(1000);
  speak(7);
  // No `provider stopped` comes before the frame: the session lives on, and only the source of the
  // sound changes.
  expect(await settled()).toEqual(['frame 7']);
  // The first worklet now takes its sound from the second stream, so the audio graph is kept as
  // well.
  expect([audio.worklets[0]?.source, engine.getState().isRecording]).toEqual([
    audio.mediaDevices.opened[1],
    true,
  ]);
});

it('closes the session that stands by when a key changes, and leaves a dictation its own', async () => {
  const { engine, begin, settled } = setScene();
  await engine.warmupStreamingConnection();
  dispatchEvent(new Event('api-key-changed'));
  // The waiting session was opened with the old key, so it is closed and not kept for the next
  // dictation.
  expect(await settled()).toEqual(['warm-up', 'provider stopped']);
  await engine.warmupStreamingConnection();
  // Takes over the warmed session. From then on it belongs to the dictation, and the change of key
  // must not cut that off.
  await begin();
  dispatchEvent(new Event('api-key-changed'));
  expect(await settled()).toEqual([]);
});

it('shares one warm-up, and closes its session when the user chooses a local engine', async () => {
  const scene = setScene();
  // Both calls are made before either is answered, so the second has to join the first instead of
  // opening a session of its own.
  await Promise.all([scene.engine.warmupStreamingConnection(), scene.engine.warmupStreamingConnection()]);
  // Nothing has changed yet, so this must not close the session; the single stop in the expected
  // list belongs to the second call. The listener is called through `scene` because a destructured
  // copy would still be the empty function from before the engine subscribed.
  scene.onSettingsChange();
  scene.settings = cloudSettings({ transcriptionMode: 'local' });
  scene.onSettingsChange();
  expect(await scene.settled()).toEqual(['warm-up', 'provider stopped']);
});
