/*
 * Sets up live meetings for tests, with fakes for the clock, the network, the sound helper, the
 * speakers and the notes. The capture folder, the wrap-ups and the note lines are the real ones. A
 * test sends its calls through the hub as a window would, lets time pass with `play`, and reads
 * the results from the gathered clients, events, files and pushed messages. Faults are switched on
 * through shared objects such as `network` and `notes.disk`, which the fakes read anew at each
 * use.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { onTestFinished, vi } from 'vitest';
import type {
  MeetingStartOptions,
  MeetingStartResult,
  MeetingStopResult,
} from '../../../shared/bridge/meetingRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { codedError } from '../../../shared/codedError.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { StoredTranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import type { ConnectOptions, StreamingClient } from '../../speech/cloud/streaming/streamingClient.ts';
import { VoiceActivitySettings } from '../../speech/voiceActivitySettings.ts';
import { ownersByNumber } from '../../storage/files/noteFileOwners.ts';
import { CaptureFolder } from '../capture/captureFolder.ts';
import { registerLiveMeetingChannels } from '../live/liveMeetingChannels.ts';
import type { LiveMeetingNeeds } from '../live/liveMeetingNeeds.ts';
import { LiveMeetings } from '../live/liveMeetings.ts';
import { NoteLines, type NoteLinesNeeds } from '../noteLines.ts';
import type { StoppedRecording } from '../postmeeting/atStop.ts';
import { WrapUps } from '../postmeeting/wrapUps.ts';
import type { CaptureCallbacks } from '../systemAudio/captureHelper.ts';
import type { MeetingSystemAudioPlan } from '../systemAudio/systemAudioSources.ts';
import { scratchFolder } from './madeAudio.ts';
import { NO_RECORDING_WATCHER } from './noRecordingWatcher.ts';

/**
 * The fake clock starts here, so expected times can be reckoned from it.
 */
export const STARTED_AT = 1_800_000_000_000;

export const fakeWindow = (): ShellWindow =>
  Object.assign(new EventEmitter(), { destroyed: false }) as ShellWindow;

/**
 * A streaming client with handles for the test: it shows the options and audio it was given, and
 * can be made to speak or to lose its connection.
 */
type FakeClient = StreamingClient & {
  isConnected: boolean;
  options?: ConnectOptions;
  audio: Uint8Array[];
  say(text: string, startedAt: number, endedAt?: number): void;
  drop(): void;
};

/**
 * The network is shared with the test bed, so switching it off also fails a later `connect` of a
 * client that already exists.
 */
function fakeClient(network: { isUp: boolean }): FakeClient {
  const completedSegments: string[] = [];
  const client: FakeClient = {
    isConnected: false,
    completedSegments,
    audio: [],
    socketState: null,
    sessionStartedAt: Date.now(),
    // Counts frames whatever their size, so it is above zero as soon as one was accepted.
    get audioBytesSent() {
      return client.audio.length;
    },
    async connect(options) {
      if (!network.isUp) throw codedError('No network', { code: 'ENETUNREACH' });
      Object.assign(client, { options, isConnected: true });
    },
    // `push` returns the new length, so an accepted frame gives true. A disconnected client gives
    // false and keeps nothing.
    sendAudio: (frame) => client.isConnected && client.audio.push(frame) > 0,
    cleanup: () => void Object.assign(client, { isConnected: false }),
    async disconnect() {
      // Has to be read before the cleanup, which clears `isConnected`. A client that dropped after
      // taking audio is incomplete; one that is still connected, or never got audio, is not.
      const incomplete = !client.isConnected && client.audio.length > 0;
      client.cleanup();
      return { text: completedSegments.join(' '), incomplete };
    },
    say(text, startedAt, endedAt = Date.now()) {
      completedSegments.push(text);
      // Hands on the whole text so far, not just the new piece: "Hello" and then "there" arrive as
      // "Hello" and "Hello there".
      client.onFinalTranscript?.(completedSegments.join(' '), startedAt, endedAt);
    },
    drop() {
      // The state changes first, so the handler of the loss already sees a disconnected client.
      client.cleanup();
      client.onConnectionLost?.(new Error('Connection lost'));
    },
  };
  return client;
}

function fakeSystemSound() {
  const sound = {
    // There is a process only while a listener is registered, so start, stop and `die` need not
    // track it separately.
    get process() {
      return sound.callbacks && ({} as ChildProcess);
    },
    callbacks: null as CaptureCallbacks | null,
    start: vi.fn(async (callbacks: CaptureCallbacks) => void Object.assign(sound, { callbacks })),
    stop: async () => void Object.assign(sound, { callbacks: null }),
    // Ends the sound as a helper does that exits unasked. The callbacks are cleared before the
    // error is told, since a handler that starts the sound again at once would otherwise have its
    // new callbacks erased. Without a listener nothing happens.
    die() {
      const { callbacks } = sound;
      sound.callbacks = null;
      callbacks?.onError?.(new Error('Helper exited'));
    },
  };
  return sound;
}

/**
 * The members made with `vi.fn` let a test check their calls or replace their answers; the rest
 * are fixed.
 */
function fakeSpeakers() {
  return {
    live: {
      isAvailable: () => true,
      start: vi.fn<LiveMeetingNeeds['speakers']['live']['start']>(async () => true),
      feedAudio: async () => undefined,
      recluster: vi.fn<LiveMeetingNeeds['speakers']['live']['recluster']>(async () => []),
      stop: vi.fn<LiveMeetingNeeds['speakers']['live']['stop']>(async () => ({})),
    },
    meeting: {
      isEnabled: true,
      expectedCount: 2,
      maxOtherSpeakers: 1,
      begin: () => undefined,
      end: () => null,
      getLiveSpeakerProfiles: () => [],
      resolveOneOnOneAttendeeForNote: vi.fn<
        LiveMeetingNeeds['speakers']['meeting']['resolveOneOnOneAttendeeForNote']
      >(() => null),
      bindOneOnOneAttendeeToSpeaker: vi.fn(() => true),
    },
  };
}

/** Two notes, 7 and 8, on a disk that may be full. */
function fakeNotes() {
  const rows = new Map(
    [7, 8].map((id) => [id, { id, transcript: '', deleted_at: null } as unknown as NoteItem]),
  );
  const disk = { isFull: false };
  return {
    disk,
    getNote: (id: number) => rows.get(id) ?? null,
    updateNote(id: number, changes: Pick<NoteItem, 'transcript'>) {
      // Thrown before anything is stored, so the note keeps its former transcript.
      if (disk.isFull) throw codedError('No room', { code: 'ENOSPC' });
      // Stores a new object, so a note that was read earlier does not change under its reader.
      const note = { ...(rows.get(id) as NoteItem), ...changes };
      rows.set(id, note);
      return { success: true, note };
    },
    restoreNote: (id: number) => Object.assign(rows.get(id) ?? {}, { deleted_at: null }),
    // A note without a transcript holds an empty string, which is read as an empty list.
    linesOf: (id: number): StoredTranscriptSegment[] => JSON.parse(rows.get(id)?.transcript || '[]'),
  };
}

/** The live meetings of a service, reached through their channels, on a clock that the test moves. */
export function liveMeetingTestBed(
  plan: Omit<MeetingSystemAudioPlan, 'source'> = { mode: 'loopback', strategy: 'pipewire-loopback' },
  changes: Partial<LiveMeetingNeeds> = {},
) {
  // Only the listed functions are faked. Others, such as `setImmediate` and `process.nextTick`, go
  // on by themselves while the faked timers wait for the test.
  vi.useFakeTimers({
    now: STARTED_AT,
    toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  const { hub, callFrom, pushed } = fakeHub();
  const window = fakeWindow();
  const network = { isUp: true };
  const clients: FakeClient[] = [];
  const stopped: StoppedRecording[] = [];
  const events: Array<{ event: string }> = [];
  const sound = fakeSystemSound();
  const speakers = fakeSpeakers();
  // Serves both local Whisper and the pieces sent to the cloud, so one mock sees the calls of
  // either. It hears nothing unless a test changes its answer.
  const transcribe = vi.fn(async (_wav: unknown, _options?: object) => ({
    success: true as const,
    text: '',
  }));
  const computer = { asleep: 0 };
  const notes = fakeNotes();
  /** The notes whose files were written, each time. */
  const files: number[] = [];
  const finishMeetingAudio = vi.fn(async () => undefined);
  // `changes` is spread last and replaces whole top-level entries: a test that passes `speech` has
  // to supply all of its engines.
  const needs: LiveMeetingNeeds = {
    platform: 'linux',
    // The source follows from the mode: any plan but an unsupported one gets the fake sound.
    planSystemAudio: async () => ({ ...plan, source: plan.mode === 'unsupported' ? null : sound }),
    canceller: {
      start: async () => false,
      stop: async () => undefined,
      processMicBuffer: () => false,
      processSystemBuffer: () => false,
    },
    captureFolder: new CaptureFolder(scratchFolder(), ownersByNumber),
    archive: { read: () => null },
    speech: {
      whisper: {
        transcribeLocalWhisper: transcribe,
        models: { isModelDownloaded: (id) => id !== 'missing' },
      },
      parakeet: {
        transcribeLocalParakeet: async () => ({ success: true, text: 'By the other engine.' }),
        models: { isModelDownloaded: () => true },
      },
      voiceActivity: new VoiceActivitySettings(),
    },
    cloud: {
      // One token for each stream, and two at most: a single stream gets only "first".
      fetchRealtimeTokens: async (_provider, streams) => ['first', 'second'].slice(0, streams),
      // `push` returns the new length, so one less is the index of the client just added: the
      // first call gives `clients[0]`. The test finds each client there in the order of creation.
      createStreamingClient: async () => clients[clients.push(fakeClient(network)) - 1] as FakeClient,
      transcribePiece: async (wav, request) => (await transcribe(wav, request)).text,
    },
    speakers,
    watcher: NO_RECORDING_WATCHER,
    atStop: {
      trackMeetingRecordingStopped: () => undefined,
      classifyRecordedNote: (_noteId, heard) => (heard ? 'meeting' : 'personal'),
      // Keeps the recording for the test to inspect and starts no work on it.
      startOrSkipDiarization: async (recording) => void stopped.push(recording),
      finishMeetingAudio,
    },
    wrapUps: new WrapUps(),
    noteLines: new NoteLines({
      notes: notes as unknown as NoteLinesNeeds['notes'],
      effects: { writeCopies: ({ id }) => void files.push(id) },
      push: hub.push,
      logger: silentLogger,
    }),
    restoreNote: notes.restoreNote,
    controlPanel: () => null,
    push: hub.push,
    timeAsleep: () => computer.asleep,
    // Name and fields end up in one flat object, so a test can compare an event as a whole.
    log: (event, fields) => void events.push({ event, ...fields }),
    logger: silentLogger,
    ...changes,
  };
  const live = new LiveMeetings(needs);
  registerLiveMeetingChannels(hub, live, needs);
  // The meetings are shut down while the clock is still faked, since their timers were made with
  // it; only then do the real timers return.
  onTestFinished(async () => {
    await live.shutDown();
    vi.useRealTimers();
  });
  const call = (name: string, ...values: unknown[]) => callFrom(window, name, ...values);
  const payloads = (name: string) =>
    pushed.filter(([pushedName]) => pushedName === name).map(([, payload]) => payload);

  return {
    ...{
      live,
      needs,
      window,
      network,
      computer,
      clients,
      stopped,
      events,
      sound,
      speakers,
      transcribe,
      notes,
      files,
      finishMeetingAudio,
    },
    call,
    payloads,
    // The defaults name the same session as `stop`, so a plain start and a plain stop belong
    // together. Another window can be passed to play a second caller.
    start: (options: Partial<MeetingStartOptions> = {}, from = window) =>
      callFrom(from, 'meetingTranscriptionStart', {
        provider: 'local',
        noteId: 7,
        sessionId: 'one',
        ...options,
      }) as Promise<MeetingStartResult>,
    stop: (sessionId = 'one') => call('meetingTranscriptionStop', sessionId) as Promise<MeetingStopResult>,
    /** What the window was told of the text, as "final mic: Hello". */
    lines: () =>
      (payloads('onMeetingTranscriptionSegment') as Array<Record<string, string>>)
        .filter(({ type }) => type !== 'partial')
        .map(({ type, source, text }) => `${type} ${source}: ${text}`),
    /** Lets the time pass in steps of 100 ms, each with its chunk of either source. */
    async play(
      milliseconds: number,
      chunkOf: Partial<Record<'mic' | 'system', (step: number) => Uint8Array>> = {},
    ) {
      // A part of a step counts as a whole one: 250 ms gives steps 0, 1 and 2, thus 300 ms.
      for (let step = 0; step < milliseconds / 100; step++) {
        // Timers that fall due in a step run before its chunks arrive.
        await vi.advanceTimersByTimeAsync(100);
        // While no sound is started the chunk is dropped, and `chunkOf.system` is not even called
        // for that step.
        if (chunkOf.system) sound.callbacks?.onChunk(chunkOf.system(step));
        if (chunkOf.mic) call('meetingTranscriptionSend', chunkOf.mic(step), 'mic');
      }
    },
  };
}
