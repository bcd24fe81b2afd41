/*
 * Drives the meeting recorder through starts, stops, switches and device trouble, with a fake
 * service on one side and fake audio devices on the other. Each test builds its window with
 * windowWith, steers the service's answers through mocks, and reads the outcome from the shared
 * recording state, the calls the service received and the state of the opened tracks. Since the
 * recording state belongs to the module and not to one recorder, each window stops its recorder
 * when its test finishes.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { delay } from '../../../shared/async/delay.ts';
import type {
  MeetingStartResult,
  MeetingStopResult,
  MeetingTrackKind,
} from '../../../shared/bridge/meetingRecords.ts';
import type { SystemAudioStrategy } from '../../../shared/bridge/systemAccess.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { useSettingsStore } from '../../settings/index.ts';
import type { MeetingDevices } from '../capture/meetingDevices.ts';
import { createMeetingRecorder } from './meetingRecorder.ts';
import { getMeetingRecordingState as state } from './meetingRecordingState.ts';
import type { RecordingSwitch } from './recordingSwitch.ts';
import { setSessionExpectedCount } from './sessionSpeakerConfig.ts';

/**
 * Base of the faked clocks, so that expected times can be written as offsets from it.
 */
const EPOCH = 1_800_000_000_000;

/**
 * Microphone and display captures add their tracks to one list in the order they were opened.
 * Tests that open microphones alone can therefore read index 0 as the first and index 1 as its
 * successor.
 */
function fakeDevices() {
  const tracks: Array<EventTarget & { readyState: string }> = [];
  const open = async () => {
    const track = Object.assign(new EventTarget(), {
      readyState: 'live',
      // As in a browser, stopping a track changes its readyState without raising an "ended" event.
      // A test that wants an unplugged device has to dispatch that event itself.
      stop: () => Object.assign(track, { readyState: 'ended' }),
    });
    tracks.push(track);
    return { getTracks: () => [track], getAudioTracks: () => [track] } as unknown as MediaStream;
  };
  return {
    tracks,
    // Also true when no track was ever opened, so it proves a release only in tests that got as
    // far as opening one.
    isReleased: () => tracks.every(({ readyState }) => readyState === 'ended'),
    mediaDevices: Object.assign(new EventTarget(), { enumerateDevices: async () => [] }),
    openMicrophone: vi.fn(open),
    captureDisplayAudio: vi.fn(open),
    followsDefaultMicrophone: () => true,
    /** Each pipeline delivers one frame at once. */
    async openPipeline(_stream, onFrame) {
      // The frame arrives before the pipeline is handed back, so the recorder must cope with sound
      // from a pipeline it does not hold yet. No further frame follows, which the stall test
      // relies on.
      onFrame(Uint8Array.of(1, 2));
      return { analyser: {} as AnalyserNode, replaceStream: () => undefined, close: async () => undefined };
    },
  } satisfies MeetingDevices & Record<string, unknown>;
}

/**
 * The access check answers with the planned strategy and the start with the one in force. Giving
 * them different values shows which of the two the recorder goes by.
 */
function windowWith({
  planned = 'pipewire-loopback',
  inForce = planned,
}: {
  planned?: SystemAudioStrategy;
  inForce?: SystemAudioStrategy;
} = {}) {
  useSettingsStore.setState({ meetingTranscriptionMode: 'local' });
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
  });
  const devices = fakeDevices();
  const askToSwitch = vi.fn(async (_question: RecordingSwitch) => true);
  const recorder = createMeetingRecorder({
    askToSwitch,
    devices: () => devices,
    ensureConsent: async () => ({ proceed: true, card: null }),
    showConsentCard: () => undefined,
  });
  // Real timers come back first, so that the stop does not wait on a frozen clock, and the service
  // closes last because stopping the recorder still calls it.
  onTestFinished(async () => {
    vi.useRealTimers();
    await recorder.stopMeetingRecording();
    service.stop();
  });
  return {
    ...{ service, devices, recorder, answerStart, answerStop, askToSwitch },
    start: () => recorder.startRecording({ noteId: 7 }),
    // A call is recorded as its name followed by its arguments, and this keeps the last argument
    // of each. For a call without arguments that would be the name itself.
    sent: (name: string) => service.calls.filter(([called]) => called === name).map((call) => call.at(-1)),
    hear: (source: MeetingTrackKind, type: 'partial' | 'final', text: string, voice = {}) =>
      service.push('onMeetingTranscriptionSegment', { type, source, text, ...voice }),
  };
}

describe('a recording', () => {
  it('shows what is being said until its line stands in the note, and ends once for all stops', async () => {
    const { recorder, start, hear, devices } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    await start();
    hear('mic', 'partial', 'So');
    hear('system', 'partial', 'And', { speaker: 'speaker_0' });
    hear('mic', 'final', 'So be it.');
    expect(state()).toMatchObject({
      micPartial: '',
      systemPartial: 'And',
      systemPartialSpeakerId: 'speaker_0',
    });
    // The first stop names a session that is not running and changes nothing. Of the two that name
    // none, the earlier ends the recording and reports it, while the later reports false.
    const stops = await Promise.all([
      recorder.stopMeetingRecording('another'),
      recorder.stopMeetingRecording(),
      recorder.stopMeetingRecording(),
    ]);
    expect(stops.map(({ stopped }) => stopped)).toEqual([false, true, false]);
    expect(state()).toMatchObject({
      isRecording: false,
      recordingNoteId: 7,
      diarizationSessionId: 'diar-1',
      error: null,
    });
    // Three stops lead to one finalized call, so whatever hangs on the end of a recording happens
    // once.
    expect([devices.isReleased(), finalized.mock.calls]).toEqual([
      true,
      [[{ noteId: 7, startedAt: expect.any(Number) }]],
    ]);
  });

  it('rebuilds a microphone that has stopped delivering', async () => {
    const { start, sent } = windowWith();
    // Only the interval functions and the date are faked; other timers, such as setTimeout, go on
    // in real time.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    await start();
    // The fake pipeline gave its single frame at the start, so these 30 seconds are silent and the
    // recorder takes the microphone for stalled. The rebuilt one falls silent as well, which is
    // why only the first two events are compared.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(sent('meetingCaptureEvent').slice(0, 2)).toMatchObject([
      { type: 'mic-stalled' },
      { type: 'mic-restarted' },
    ]);
  });

  it('goes on with another microphone when its own is unplugged', async () => {
    const { start, devices, sent } = windowWith();
    await start();
    // Stands for pulling the plug, since the track's own stop would raise no event.
    devices.tracks[0]?.dispatchEvent(new Event('ended'));
    await expect
      .poll(() => sent('meetingCaptureEvent'))
      .toEqual([
        { type: 'mic-track-ended', reason: 'ended' },
        { type: 'mic-restarted', reason: 'recovered-ended' },
      ]);
  });

  it('goes on in the same note after a break, also when the devices are not back at once', async () => {
    // The faked clock moves on with real time, one second at a step, so code that waits on a timer
    // still gets ahead.
    vi.useFakeTimers({ now: EPOCH + 10_000, shouldAdvanceTime: true, advanceTimeDelta: 1000 });
    const { recorder, start, answerStart } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    await start();
    const shown = state().recordingStartedAt ?? 0;
    const sessionId = recorder.getActiveMeetingSessionId() ?? '';
    // Naming a session that is not running must leave the current one alone.
    await recorder.recordOn('another');
    expect(recorder.getActiveMeetingSessionId()).toBe(sessionId);
    const asleep = 600_000;
    // Shifts the date by ten minutes without firing the timers in between, much like a machine
    // that was asleep.
    vi.setSystemTime(Date.now() + asleep);
    // The first attempt to go on is refused and the second accepted, so the recorder has to try
    // again by itself.
    answerStart
      .mockResolvedValueOnce({ success: false, error: 'No server' })
      .mockResolvedValueOnce({ success: true, linesBeganAt: EPOCH + 1000 });
    await recorder.recordOn(sessionId);
    expect(recorder.getActiveMeetingSessionId()).not.toBe(sessionId);
    // The shown start moves by the 600,000 ms of the break, which keeps the break out of the
    // elapsed time. Nothing is finalized yet, because for the note this is still one recording.
    expect([finalized.mock.calls, state().recordingStartedAt]).toEqual([[], shown + asleep]);
    await recorder.stopMeetingRecording();
    // The finalized start comes from the service's linesBeganAt and not from the shown one: EPOCH
    // + 1000, although the clock began at EPOCH + 10,000.
    expect(finalized.mock.calls).toEqual([[{ noteId: 7, startedAt: EPOCH + 1000 }]]);
  });

  it('hears on in the same note while somebody else begins to write it down', async () => {
    // The real clocks differ by parts of a millisecond
    vi.useFakeTimers({ now: EPOCH + 100_000, shouldAdvanceTime: true });
    const { recorder, start, answerStart, devices } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    const microphones = () => devices.tracks.map(({ readyState }) => readyState);
    await start();
    const { recordingStartedAt } = state();
    // Runs while the next session is being asked for. The first microphone must still be live
    // then, or words spoken during the change would be lost.
    answerStart.mockImplementationOnce(async () => {
      expect(microphones()[0]).toBe('live');
      return { success: true, linesBeganAt: Date.now() - 60_000 };
    });
    await recorder.recordOn(recorder.getActiveMeetingSessionId() ?? '', { hearsOn: true });
    // The answer says the lines began a minute ago, yet the shown start stays what it was, as the
    // user has seen no break.
    expect(state()).toMatchObject({ isRecording: true, recordingNoteId: 7, recordingStartedAt, error: null });
    expect([finalized.mock.calls, microphones()]).toEqual([[], ['ended', 'live']]);
  });

  it('hears on, for as many people, also when its user chooses again while the next one starts', async () => {
    const { recorder, start, answerStart, devices } = windowWith();
    const microphones = () => devices.tracks.map(({ readyState }) => readyState);
    const hearOn = () => recorder.recordOn(recorder.getActiveMeetingSessionId() ?? '', { hearsOn: true });
    await start();
    setSessionExpectedCount(5);
    // Holding back the first answer keeps one change under way while a second is asked for. The
    // next start notes which microphones are open at its own moment.
    const [answered, heard] = [deferred<MeetingStartResult>(), vi.fn()];
    answerStart.mockReturnValueOnce(answered.promise).mockImplementationOnce(async () => {
      heard(microphones());
      return { success: true };
    });
    const first = hearOn();
    // Two calls are the original start and the first change, so the second choice surely falls
    // into the middle of that change.
    await expect.poll(() => answerStart.mock.calls.length).toBe(2);
    const second = hearOn();
    answered.resolve({ success: true });
    await Promise.all([first, second]);
    // When the third start is asked for, the first microphone has ended and the second is live, so
    // the changes ran one after the other. In the end three were opened and only the last is left
    // on.
    expect([heard.mock.calls, microphones()]).toEqual([[[['ended', 'live']]], ['ended', 'ended', 'live']]);
    // The number of people chosen by the user has to outlast both changes, although each begins a
    // new session.
    expect(state()).toMatchObject({ isRecording: true, sessionExpectedCount: 5, userTouchedStepper: true });
  });

  it('is over, and gets its title, also when its user stops it while it goes over to another provider', async () => {
    const { recorder, start, answerStart } = windowWith();
    const finalized = vi.fn();
    recorder.onRecordingFinalized(finalized);
    await start();
    const answered = deferred<MeetingStartResult>();
    answerStart.mockReturnValueOnce(answered.promise);
    const next = recorder.recordOn(recorder.getActiveMeetingSessionId() ?? '', { hearsOn: true });
    // Waits until the change is at the service, so that the stop below overtakes a start that has
    // no answer yet.
    await expect.poll(() => answerStart.mock.calls.length).toBe(2);
    const stop = recorder.stopMeetingRecording();
    answered.resolve({ success: true });
    await Promise.all([next, stop]);
    // The late success must not revive the recording or finalize it a second time.
    expect([finalized.mock.calls.length, state().isRecording]).toEqual([1, false]);
  });

  it('gives way to another note only when the user says so', async () => {
    const { recorder, start, askToSwitch, answerStart, sent } = windowWith();
    await start();
    const running = recorder.getActiveMeetingSessionId();
    askToSwitch.mockResolvedValueOnce(false);
    // Starting note 7 again asks nothing, as it is the one being recorded. The first try with note
    // 8 is declined and the second accepted, which makes two equal questions but only two starts
    // in all, one for each note.
    for (const noteId of [7, 8, 8]) await recorder.startRecording({ noteId, noteTitle: `Note ${noteId}` });
    const question = { running: { noteId: 7 }, next: { noteId: 8, noteTitle: 'Note 8' } };
    expect(askToSwitch.mock.calls).toMatchObject(Array(2).fill([question]));
    expect([answerStart.mock.calls.length, state().recordingNoteId]).toEqual([2, 8]);
    // The running session is told to make way once, after the accepted question; the declined one
    // sends nothing.
    expect(sent('meetingTranscriptionMakeWay')).toEqual([running]);
  });

  it('gives way to the next call without a question, and hears on meanwhile', async () => {
    const { recorder, start, askToSwitch, answerStart, devices } = windowWith();
    const microphones = () => devices.tracks.map(({ readyState }) => readyState);
    await start();
    // The old microphone is checked from inside the second start, the moment at which a gap would
    // open if it were released too early.
    answerStart.mockImplementationOnce(async () => {
      expect(microphones()[0]).toBe('live');
      return { success: true, linesBeganAt: 5000 };
    });
    await recorder.startRecording({ noteId: 8, endsRunning: true });
    expect(askToSwitch).not.toHaveBeenCalled();
    // Read from two clocks
    const recordingStartedAt = expect.closeTo(5000, -1);
    // A precision of -1 accepts a difference below 10 / 2 = 5 ms, enough for two clocks read one
    // after the other.
    expect(state()).toMatchObject({
      recordingNoteId: 8,
      recordingStartedAt,
      error: null,
      micCaptureStatus: 'active',
    });
    expect(microphones()).toEqual(['ended', 'live']);
  });

  it('hears nothing twice while another one takes over', async () => {
    const { recorder, start, devices, service } = windowWith();
    // Holds the frame handler of each opened microphone, so that the first can still speak after a
    // second has opened.
    const microphones: Array<(frame: Uint8Array) => void> = [];
    const pipeline = {
      analyser: {} as AnalyserNode,
      replaceStream: () => undefined,
      close: async () => undefined,
    };
    // Each opening sends its own number and then a 9 through the first microphone. The first start
    // thus yields 1 and 9, the takeover 2 and another 9.
    vi.spyOn(devices, 'openPipeline').mockImplementation(async (_stream, onFrame) => {
      microphones.push(onFrame);
      onFrame(Uint8Array.of(microphones.length));
      microphones[0]?.(Uint8Array.of(9));
      return pipeline;
    });
    await start();
    await recorder.startRecording({ noteId: 8, endsRunning: true });
    const frames = service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    // The second 9 is missing: from the takeover on, the old microphone's sound is dropped, or the
    // same words would be heard through both.
    expect(frames.map(([, frame]) => [...(frame as Uint8Array)])).toEqual([[1], [9], [2]]);
  });

  it('shows an interruption from before its commit until the sound is back', async () => {
    const { start, service, answerStart } = windowWith();
    const interruption = { reason: 'device_invalidated', recovering: true } as const;
    // The interruption is pushed before the start has answered, so committing the new recording
    // must not wipe it from the state.
    answerStart.mockImplementationOnce(async () => {
      service.push('onMeetingSystemAudioInterrupted', { systemAudioStrategy: 'native', ...interruption });
      return { success: true };
    });
    await start();
    // A resume without a payload does not prove that sound is back; the interruption stays until
    // one says it has recovered.
    service.push('onMeetingSystemAudioResumed', undefined);
    expect(state().systemAudioInterrupted).toEqual(interruption);
    service.push('onMeetingSystemAudioResumed', { recovered: true });
    expect(state().systemAudioInterrupted).toBeNull();
  });
});

describe('a start', () => {
  // The columns are the planned strategy, the one answered, the sources the window sends, and
  // whether system audio is reported as available. The window sends system sound itself only in
  // the row answered with "loopback". In the other rows it sends the microphone alone, and
  // availability is false just for "unsupported".
  it.each<[SystemAudioStrategy, SystemAudioStrategy, string[], boolean]>([
    ['pipewire-loopback', 'pipewire-loopback', ['mic'], true],
    ['pipewire-loopback', 'unsupported', ['mic'], false],
    ['wasapi-loopback', 'loopback', ['mic', 'system'], true],
    ['loopback', 'wasapi-loopback', ['mic'], true],
  ])('planned as %s and answered as %s sends %j', async (planned, inForce, sources, hasSystemAudio) => {
    const { start, sent, service } = windowWith({ planned, inForce });
    await start();
    const frames = () => service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    // Polled, because a source may begin to send only after the start has returned. The source is
    // the third entry of a call, after its name and the frame.
    await expect.poll(() => frames().map(([, , source]) => source)).toEqual(sources);
    expect(sent('meetingTranscriptionSetSystemAudioAvailable')).toEqual([hasSystemAudio]);
  });

  // System audio alone is enough to keep a recording going, with an error shown beside it. With
  // neither source there is nothing to record and the start is undone.
  it.each<[SystemAudioStrategy, boolean, string]>([
    ['pipewire-loopback', true, 'systemAudioOnly'],
    ['unsupported', false, 'noSoundOnDevice'],
  ])('without a microphone and with %s goes on: %s', async (planned, isRecording, error) => {
    const { start, devices, answerStop } = windowWith({ planned });
    devices.openMicrophone.mockRejectedValue(new Error('Denied'));
    await start();
    expect(state()).toMatchObject({ isRecording, error });
    // The failed start had already reached the service, which therefore needs one stop; the one
    // that goes on must not send any.
    expect(answerStop).toHaveBeenCalledTimes(isRecording ? 0 : 1);
  });

  it('that the service refuses asks for no stop and can be tried again', async () => {
    const { start, devices, answerStart, answerStop } = windowWith();
    answerStart.mockResolvedValueOnce({ success: false, error: '401', code: 'INVALID_KEY' });
    // The start resolves to true even though the service refused, so a caller learns of the
    // failure from the state and not from this value.
    expect(await start()).toBe(true);
    expect(state()).toMatchObject({
      isRecording: false,
      error: expect.stringContaining('rejected the API key'),
    });
    await expect.poll(devices.isReleased).toBe(true);
    // Two starts at once become one: the count of 2 is the refused start plus a single new one.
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
    // The pipeline hands over its frame as it opens, so by now the user has been heard although
    // the service has not answered.
    await expect.poll(() => openPipeline.mock.calls.length).toBe(1);
    const heardBy = Date.now();
    // Sets the answer clearly apart from the hearing. A frame stamped only when it is sent would
    // be about 50 ms late and fail the comparison.
    await delay(50);
    answer.resolve({ success: true });
    await starting;
    // The fourth entry of a call is the time its frame was heard. If nothing was sent, it is
    // undefined, becomes NaN as a number and fails the check below.
    const [[, , , heardAt] = []] = service.calls.filter(([name]) => name === 'meetingTranscriptionSend');
    expect(Number(heardAt)).toBeLessThanOrEqual(heardBy);
  });

  it('that a stop overtakes sends no sound and has the service stopped once', async () => {
    const { recorder, start, devices, answerStart, answerStop, sent } = windowWith();
    const answer = deferred<MeetingStartResult>();
    answerStart.mockReturnValueOnce(answer.promise);
    // Not awaited, since it cannot finish before the answer that is given further down.
    void start();
    await expect.poll(() => answerStart.mock.calls.length).toBe(1);
    const stops = [recorder.stopMeetingRecording(), recorder.stopMeetingRecording()];
    answer.resolve({ success: true });
    await Promise.all(stops);
    // Sound heard before the answer is dropped and not sent late. Both stops share one request to
    // the service, and the tracks are released although the start itself succeeded.
    expect([sent('meetingTranscriptionSend'), answerStop.mock.calls.length, devices.isReleased()]).toEqual([
      [],
      1,
      true,
    ]);
    expect(state()).toMatchObject({ isRecording: false, error: null });
  });
});
