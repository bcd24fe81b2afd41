import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { delay } from '../../../shared/async/delay.ts';
import type {
  MeetingStartResult,
  MeetingStopResult,
  MeetingTrackKind,
  TranscriptSegment,
} from '../../../shared/bridge/meetingRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { SystemAudioStrategy } from '../../../shared/bridge/systemAccess.ts';
import { nameTurn } from '../../../shared/meetings/view/index.ts';
import { PAGE_ENDING } from '../../../shared/windows/pageEnding.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { useSettingsStore } from '../../settings/index.ts';
import type { MeetingDevices } from '../capture/meetingDevices.ts';
import { followDiarizationResults } from './diarizationResults.ts';
import { createMeetingRecorder } from './meetingRecorder.ts';
import { getMeetingRecordingState as state, useMeetingRecordingStore } from './meetingRecordingState.ts';
import type { RecordingSwitch } from './recordingSwitch.ts';

const EPOCH = 1_800_000_000_000;

function fakeDevices() {
  const tracks: Array<EventTarget & { readyState: string }> = [];
  const open = async () => {
    const track = Object.assign(new EventTarget(), {
      readyState: 'live',
      stop: () => Object.assign(track, { readyState: 'ended' }),
    });
    tracks.push(track);
    return { getTracks: () => [track], getAudioTracks: () => [track] } as unknown as MediaStream;
  };
  return {
    tracks,
    isReleased: () => tracks.every(({ readyState }) => readyState === 'ended'),
    mediaDevices: Object.assign(new EventTarget(), { enumerateDevices: async () => [] }),
    openMicrophone: vi.fn(open),
    captureDisplayAudio: vi.fn(open),
    followsDefaultMicrophone: () => true,
    /** Each pipeline delivers one frame at once. */
    async openPipeline(_stream, onFrame) {
      onFrame(Uint8Array.of(1, 2));
      return { analyser: {} as AnalyserNode, replaceStream: () => undefined, close: async () => undefined };
    },
  } satisfies MeetingDevices & Record<string, unknown>;
}

function windowWith({
  planned = 'pipewire-loopback',
  inForce = planned,
}: {
  planned?: SystemAudioStrategy;
  inForce?: SystemAudioStrategy;
} = {}) {
  useSettingsStore.setState({ meetingTranscriptionMode: 'local' });
  const participants = JSON.stringify([{ email: 'anna@firm.test', displayName: 'Anna' }]);
  const note = { id: 7, transcript: '', participants, deleted_at: null as string | null };
  const disk = { isFull: false };
  const systemAudioMode = inForce === 'unsupported' ? 'unsupported' : 'loopback';
  const answerStart = vi.fn(
    async (): Promise<MeetingStartResult> => ({
      success: true,
      systemAudioMode,
      systemAudioStrategy: inForce,
    }),
  );
  const answerStop = vi.fn(
    async (): Promise<MeetingStopResult> => ({ success: true, diarizationSessionId: 'diar-1' }),
  );
  const service = fakeService({
    checkSystemAudioAccess: () => ({ granted: true, status: 'granted', mode: 'loopback', strategy: planned }),
    meetingTranscriptionStart: answerStart,
    meetingTranscriptionStop: answerStop,
    meetingTranscriptionSetSystemAudioAvailable: () => ({ success: true }),
    getNote: (id) => ({ ...note, transcript: id === 7 ? note.transcript : '' }) as NoteItem,
    updateNote: (_id, updates) => ({
      success: !disk.isFull && !note.deleted_at && Boolean(Object.assign(note, updates)),
    }),
    getSpeakerProfiles: () => [],
    restoreNote: () => {
      const success = note.deleted_at !== null;
      note.deleted_at = null;
      return { success };
    },
  });
  const devices = fakeDevices();
  const askToSwitch = vi.fn(async (_question: RecordingSwitch) => true);
  const recorder = createMeetingRecorder({
    askToSwitch,
    devices: () => devices,
    ensureConsent: async () => ({ proceed: true, card: null }),
    showConsentCard: () => undefined,
  });
  const unfollow = followDiarizationResults();
  onTestFinished(async () => {
    vi.useRealTimers();
    await recorder.stopMeetingRecording();
    unfollow();
    service.stop();
  });
  return {
    ...{ note, disk, service, devices, recorder, answerStart, answerStop, askToSwitch },
    start: () => recorder.startRecording({ noteId: 7 }),
    sent: (name: string) => service.calls.filter(([called]) => called === name).map((call) => call.at(-1)),
    saved: () =>
      (JSON.parse(note.transcript || '[]') as TranscriptSegment[]).map(({ text, speaker }) => [
        text,
        speaker,
      ]),
    hear: (source: MeetingTrackKind, text: string, second: number, type: 'final' | 'retract' = 'final') =>
      service.push('onMeetingTranscriptionSegment', { type, source, text, timestamp: EPOCH + second * 1000 }),
  };
}

describe('a recording', () => {
  it('keeps its lines in time order and saves them, with the last words that come during its stop', async () => {
    const { recorder, start, hear, saved, answerStop, devices } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    await start();
    hear('system', 'Second.', 2);
    hear('mic', 'First.', 1);
    hear('mic', 'Second.', 2);
    hear('mic', 'Second.', 2, 'retract');
    answerStop.mockImplementationOnce(async () => {
      await expect.poll(() => saved().length).toBe(2);
      hear('mic', 'Last.', 3);
      return { success: true, diarizationSessionId: 'diar-1' };
    });
    const stops = await Promise.all([
      recorder.stopMeetingRecording('another'),
      recorder.stopMeetingRecording(),
      recorder.stopMeetingRecording(),
    ]);
    expect(stops.map(({ stopped }) => stopped)).toEqual([false, true, false]);
    expect(saved()).toEqual([
      ['First.', undefined],
      ['Second.', 'speaker_0'],
      ['Last.', undefined],
    ]);
    expect(state()).toMatchObject({
      isRecording: false,
      recordingNoteId: 7,
      diarizationSessionId: 'diar-1',
      error: null,
    });
    expect([devices.isReleased(), finalized.mock.calls]).toEqual([
      true,
      [[{ noteId: 7, startedAt: expect.any(Number) }]],
    ]);
  });

  it('saves every half minute, and rebuilds a microphone that has stopped delivering', async () => {
    const { start, hear, saved, sent } = windowWith();
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    await start();
    hear('mic', 'Hello.', 1);
    await vi.advanceTimersByTimeAsync(30_000);
    await expect.poll(saved).toEqual([['Hello.', undefined]]);
    expect(sent('meetingCaptureEvent').slice(0, 2)).toMatchObject([
      { type: 'mic-stalled' },
      { type: 'mic-restarted' },
    ]);
  });

  it('saves when the application quits, and once a full disk takes them the lines of all that was recorded meanwhile', async () => {
    const { start, hear, saved, disk, recorder } = windowWith();
    await start();
    hear('mic', 'Hello.', 1);
    dispatchEvent(new Event(PAGE_ENDING));
    await expect.poll(saved).toEqual([['Hello.', undefined]]);
    hear('mic', 'Goodbye.', 2);
    disk.isFull = true;
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    await recorder.stopMeetingRecording();
    await vi.advanceTimersByTimeAsync(12_000);
    expect([state().error, saved().length]).toEqual(['transcriptNotSaved', 1]);
    await start();
    hear('mic', 'One more thing.', 3);
    await recorder.stopMeetingRecording();
    disk.isFull = false;
    await vi.advanceTimersByTimeAsync(5000);
    expect(saved().map(([text]) => text)).toEqual(['Hello.', 'Goodbye.', 'One more thing.']);
  });

  it('takes its note back from another device that deletes it, also during the stop', async () => {
    const { recorder, start, hear, saved, note, service, answerStop } = windowWith();
    await start();
    hear('mic', 'Hello.', 1);
    note.deleted_at = '2027-01-15 08:00:00';
    service.push('onNoteDeleted', { id: 7 });
    await expect.poll(saved).toEqual([['Hello.', undefined]]);
    answerStop.mockImplementationOnce(async () => {
      hear('mic', 'Goodbye.', 2);
      note.deleted_at = '2027-01-15 08:01:00';
      return { success: true };
    });
    await recorder.stopMeetingRecording();
    expect([note.deleted_at, saved().map(([text]) => text)]).toEqual([null, ['Hello.', 'Goodbye.']]);
  });

  it('goes on with another microphone when its own is unplugged', async () => {
    const { start, devices, sent } = windowWith();
    await start();
    devices.tracks[0]?.dispatchEvent(new Event('ended'));
    await expect
      .poll(() => sent('meetingCaptureEvent'))
      .toEqual([
        { type: 'mic-track-ended', reason: 'ended' },
        { type: 'mic-restarted', reason: 'recovered-ended' },
      ]);
  });

  it("without lines leaves the service's plain text, which the next one keeps", async () => {
    const { recorder, start, note, answerStop, hear, saved } = windowWith();
    answerStop.mockResolvedValueOnce({ success: true, transcript: '[Music] and a few words' });
    await start();
    await recorder.stopMeetingRecording();
    expect(note.transcript).toBe('[Music] and a few words');
    await start();
    hear('mic', 'More.', 1);
    await recorder.stopMeetingRecording();
    expect(saved().map(([text]) => text)).toEqual(['[Music] and a few words', 'More.']);
  });

  it('goes on in the same note after a break, also when the devices are not back at once', async () => {
    vi.useFakeTimers({ now: EPOCH + 10_000, shouldAdvanceTime: true, advanceTimeDelta: 1000 });
    const { recorder, start, hear, saved, answerStart } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    await start();
    const sessionId = recorder.getActiveMeetingSessionId() ?? '';
    hear('mic', 'Before.', 1);
    await recorder.recordOn('another');
    expect(recorder.getActiveMeetingSessionId()).toBe(sessionId);
    answerStart.mockResolvedValueOnce({ success: false, error: 'No server' });
    await recorder.recordOn(sessionId);
    expect(recorder.getActiveMeetingSessionId()).not.toBe(sessionId);
    hear('mic', 'After.', 600);
    expect(finalized).not.toHaveBeenCalled();
    await recorder.stopMeetingRecording();
    expect(finalized.mock.calls).toEqual([[{ noteId: 7, startedAt: EPOCH + 1000 }]]);
    expect(saved().map(([text]) => text)).toEqual(['Before.', 'After.']);
  });

  it('gives way to another note only when the user says so', async () => {
    const { recorder, start, askToSwitch, answerStart, sent } = windowWith();
    await start();
    const running = recorder.getActiveMeetingSessionId();
    askToSwitch.mockResolvedValueOnce(false);
    for (const noteId of [7, 8, 8]) await recorder.startRecording({ noteId, noteTitle: `Note ${noteId}` });
    expect(askToSwitch.mock.calls).toEqual(Array(2).fill([{ runningTitle: null, nextTitle: 'Note 8' }]));
    expect([answerStart.mock.calls.length, state().recordingNoteId]).toEqual([2, 8]);
    expect(sent('meetingTranscriptionMakeWay')).toEqual([running]);
  });

  it('gives way to the next call without a question, with what was already said in it and is said meanwhile', async () => {
    const { recorder, start, hear, askToSwitch, answerStart, answerStop, devices } = windowWith();
    const microphones = () => devices.tracks.map(({ readyState }) => readyState);
    await start();
    hear('mic', 'Goodbye.', 1);
    hear('mic', 'Hello.', 20);
    const next = { beganAt: EPOCH + 15_000, isAheadBy: 60_000 };
    answerStop.mockResolvedValueOnce({ success: true, next });
    answerStart.mockImplementationOnce(async () => {
      expect(microphones()[0]).toBe('live');
      return { success: true, systemAudioMode: 'loopback', systemAudioStrategy: 'pipewire-loopback' };
    });
    await recorder.startRecording({ noteId: 8, endsRunning: true });
    expect(askToSwitch).not.toHaveBeenCalled();
    const lines = [{ text: 'Hello.', timestamp: EPOCH + 80_000 }];
    const shown = { recordingNoteId: 8, segments: lines, error: null, micCaptureStatus: 'active' };
    expect(state()).toMatchObject(shown);
    expect(microphones()).toEqual(['ended', 'live']);
  });

  it('hears nothing twice while another one takes over', async () => {
    const { recorder, start, devices, service } = windowWith();
    const microphones: Array<(frame: Uint8Array) => void> = [];
    const pipeline = {
      analyser: {} as AnalyserNode,
      replaceStream: () => undefined,
      close: async () => undefined,
    };
    vi.spyOn(devices, 'openPipeline').mockImplementation(async (_stream, onFrame) => {
      microphones.push(onFrame);
      onFrame(Uint8Array.of(microphones.length));
      microphones[0]?.(Uint8Array.of(9));
      return pipeline;
    });
    await start();
    await recorder.startRecording({ noteId: 8, endsRunning: true });
    const frames = service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    expect(frames.map(([, frame]) => [...(frame as Uint8Array)])).toEqual([[1], [9], [2]]);
  });

  it('shows an interruption from before its commit until the sound is back', async () => {
    const { start, service, answerStart } = windowWith();
    const interruption = { reason: 'device_invalidated', recovering: true } as const;
    answerStart.mockImplementationOnce(async () => {
      service.push('onMeetingSystemAudioInterrupted', { systemAudioStrategy: 'native', ...interruption });
      return { success: true };
    });
    await start();
    service.push('onMeetingSystemAudioResumed', undefined);
    expect(state().systemAudioInterrupted).toEqual(interruption);
    service.push('onMeetingSystemAudioResumed', { recovered: true });
    expect(state().systemAudioInterrupted).toBeNull();
  });
});

describe('a start', () => {
  it.each<[SystemAudioStrategy, SystemAudioStrategy, string[], boolean]>([
    ['pipewire-loopback', 'pipewire-loopback', ['mic'], true],
    ['pipewire-loopback', 'unsupported', ['mic'], false],
    ['wasapi-loopback', 'loopback', ['mic', 'system'], true],
    ['loopback', 'wasapi-loopback', ['mic'], true],
  ])('planned as %s and answered as %s sends %j', async (planned, inForce, sources, hasSystemAudio) => {
    const { start, sent, service } = windowWith({ planned, inForce });
    await start();
    const frames = () => service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    await expect.poll(() => frames().map(([, , source]) => source)).toEqual(sources);
    expect(sent('meetingTranscriptionSetSystemAudioAvailable')).toEqual([hasSystemAudio]);
  });

  it.each<[SystemAudioStrategy, boolean, string]>([
    ['pipewire-loopback', true, 'systemAudioOnly'],
    ['unsupported', false, 'noSoundOnDevice'],
  ])('without a microphone and with %s goes on: %s', async (planned, isRecording, error) => {
    const { start, devices, answerStop } = windowWith({ planned });
    devices.openMicrophone.mockRejectedValue(new Error('Denied'));
    await start();
    expect(state()).toMatchObject({ isRecording, error });
    expect(answerStop).toHaveBeenCalledTimes(isRecording ? 0 : 1);
  });

  it('that the service refuses asks for no stop and can be tried again', async () => {
    const { start, devices, answerStart, answerStop } = windowWith();
    answerStart.mockResolvedValueOnce({ success: false, error: '401', code: 'INVALID_KEY' });
    expect(await start()).toBe(true);
    expect(state()).toMatchObject({
      isRecording: false,
      error: expect.stringContaining('rejected the API key'),
    });
    await expect.poll(devices.isReleased).toBe(true);
    await Promise.all([start(), start()]);
    expect([state().isRecording, answerStart.mock.calls.length, answerStop.mock.calls.length]).toEqual([
      true,
      2,
      0,
    ]);
  });

  it('hears the user while the service is not ready yet', async () => {
    const { start, service, answerStart, devices } = windowWith();
    const answer = deferred<MeetingStartResult>();
    answerStart.mockReturnValueOnce(answer.promise);
    const openPipeline = vi.spyOn(devices, 'openPipeline');
    const starting = start();
    await expect.poll(() => openPipeline.mock.calls.length).toBe(1);
    const heardBy = Date.now();
    await delay(50);
    answer.resolve({ success: true });
    await starting;
    const [[, , , heardAt] = []] = service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    expect(Number(heardAt)).toBeLessThanOrEqual(heardBy);
  });

  it('that a stop overtakes sends no sound and has the service stopped once', async () => {
    const { recorder, start, devices, answerStart, answerStop, sent } = windowWith();
    const answer = deferred<MeetingStartResult>();
    answerStart.mockReturnValueOnce(answer.promise);
    void start();
    await expect.poll(() => answerStart.mock.calls.length).toBe(1);
    const stops = [recorder.stopMeetingRecording(), recorder.stopMeetingRecording()];
    answer.resolve({ success: true });
    await Promise.all(stops);
    expect([sent('meetingTranscriptionSend'), answerStop.mock.calls.length, devices.isReleased()]).toEqual([
      [],
      1,
      true,
    ]);
    expect(state()).toMatchObject({ isRecording: false, error: null });
  });
});

describe("the speakers' result", () => {
  const found = (text: string, second: number, speaker: string): TranscriptSegment => ({
    id: 'segment-0',
    source: 'system',
    timestamp: EPOCH + second * 1000,
    text,
    speaker,
  });

  it('is saved with its voices and shown', async () => {
    const { recorder, start, hear, service, saved, sent } = windowWith();
    await start();
    hear('system', 'Okay.', 1);
    await recorder.stopMeetingRecording();
    const segments = [found('Okay.', 1, 'speaker_3')];
    service.push('onMeetingDiarizationComplete', {
      sessionId: 'diar-1',
      noteId: 7,
      segments,
      speakerEmbeddings: {},
    });
    await expect.poll(() => sent('saveNoteSpeakerEmbeddings')).toEqual([{ origin: 'recording' }]);
    expect([saved(), state().completedDiarization]).toMatchObject([[['Okay.', 'speaker_3']], { noteId: 7 }]);
  });

  it('gives the name of a turn to the voice that spoke in it, and to no other', async () => {
    const { recorder, start, hear, service, note, sent } = windowWith();
    await start();
    const said = ['Hello.', 'Welcome to the meeting.', 'Thanks.', 'Good.'];
    for (const [index, text] of said.entries()) hear('system', text, index * 20);
    const { segments } = state();
    // Until the voices are told apart, both stand in one turn
    const clicked = segments.slice(1, 3).map(({ id }) => id);
    useMeetingRecordingStore.setState({ segments: nameTurn(segments, clicked, 'Anna') });
    await recorder.stopMeetingRecording();
    service.push('onMeetingDiarizationComplete', {
      noteId: 7,
      segments: said.map((text, index) => found(text, index * 20, `speaker_${index % 2}`)),
      speakerEmbeddings: {},
    });
    await expect.poll(() => sent('setSpeakerMapping')).toHaveLength(1);
    expect(service.calls.findLast(([name]) => name === 'setSpeakerMapping')).toEqual([
      'setSpeakerMapping',
      7,
      'speaker_1',
      'Anna',
      'anna@firm.test',
      null,
      { origin: 'recording' },
    ]);
    const lines: TranscriptSegment[] = JSON.parse(note.transcript);
    expect(lines.map(({ speakerName }) => speakerName)).toEqual([undefined, 'Anna', undefined, 'Anna']);
  });

  it('leaves no line out that a full disk had refused', async () => {
    const { recorder, start, hear, service, saved, disk } = windowWith();
    const record = async (text: string, second: number) => {
      await start();
      hear('system', text, second);
      await recorder.stopMeetingRecording();
    };
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    await record('Hello.', 1);
    disk.isFull = true;
    await record('Welcome.', 30);
    await record('Okay.', 60);
    disk.isFull = false;
    service.push('onMeetingDiarizationComplete', { noteId: 7, segments: [found('Okay.', 60, 'speaker_1')] });
    await vi.advanceTimersByTimeAsync(5000);
    expect(saved().map(([text]) => text)).toEqual(['Hello.', 'Welcome.', 'Okay.']);
  });

  it('survives when the note already records again, and never takes a line of the other part', async () => {
    const { recorder, start, hear, service, saved } = windowWith();
    const arrive = (segments: TranscriptSegment[]) =>
      service.push('onMeetingDiarizationComplete', { noteId: 7, segments });
    await start();
    hear('system', 'Okay.', 1);
    await recorder.stopMeetingRecording();
    await start();
    hear('system', 'Go on.', 60);
    arrive([found('Okay.', 1, 'speaker_1')]);
    await expect.poll(() => state().segments[0]?.speaker).toBe('speaker_1');
    arrive([found('Okay.', 30, 'speaker_2')]);
    await recorder.stopMeetingRecording();
    expect(saved()).toEqual([
      ['Okay.', 'speaker_1'],
      ['Go on.', 'speaker_1'],
      ['Okay.', 'speaker_2'],
    ]);
    expect(state().completedDiarization).toBeNull();
  });
});
