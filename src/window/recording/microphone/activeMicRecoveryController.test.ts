/*
 * Drives the recovery controller with fake devices, streams and timers, and checks the reasons it
 * passes to acquire and the statuses it reports. Each case builds its own set through watch(),
 * starts on a fake stream, then ends or mutes a track or changes the device list. Time moves by
 * exact steps, so the limits of 250, 800 and 2000 milliseconds are tested right at their edges.
 * Advancing by 0 lets pending promises settle without passing any of them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeMediaDevices, FakeStream, FakeTrack } from '../testing/fakeAudio.ts';
import {
  ActiveMicRecoveryController,
  activeTrackIsAvailable,
  describeAudioInputs,
} from './activeMicRecoveryController.ts';

/**
 * The empty groupId is dropped by describeAudioInputs, so a device can be matched by its deviceId
 * alone.
 */
const input = (deviceId: string) => ({ kind: 'audioinput' as const, deviceId, groupId: '', label: deviceId });

function watch() {
  const mediaDevices = new FakeMediaDevices();
  const statuses: string[] = [];
  // Without a prepared answer, acquire gives a new open stream, so a recovery succeeds unless a
  // test says otherwise.
  const acquire = vi.fn(async (_reason: string) => new FakeStream().asMediaStream());
  const onRecovered = vi.fn(async () => undefined);
  const controller = new ActiveMicRecoveryController({
    mediaDevices: mediaDevices as unknown as MediaDevices,
    acquire,
    onRecovered,
    onStatusChange: (status) => statuses.push(status),
  });
  const reasons = () => acquire.mock.calls.map(([reason]) => reason);
  return { mediaDevices, statuses, acquire, onRecovered, controller, reasons };
}

describe('the recovery of an active microphone', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('replaces a microphone that ends, and watches the new one', async () => {
    const { controller, acquire, onRecovered, statuses, reasons } = watch();
    const first = new FakeStream();
    const second = new FakeStream();
    // Prepared for the first recovery alone; the second one gets the default stream.
    acquire.mockResolvedValueOnce(second.asMediaStream());
    await controller.start(first.asMediaStream());
    first.tracks[0]?.die();
    await vi.advanceTimersByTimeAsync(0);
    expect(onRecovered).toHaveBeenCalledWith(second, first, 'ended');
    // This triggers a recovery only if the listeners have moved from the first stream to the
    // second.
    second.tracks[0]?.die();
    await vi.advanceTimersByTimeAsync(0);
    expect(reasons()).toEqual(['ended', 'ended']);
    // One active from the start, then a reconnecting and active pair for each of the two
    // recoveries.
    expect(statuses).toEqual(['active', 'reconnecting', 'active', 'reconnecting', 'active']);
  });

  it('reconnects at once when it starts on a dead microphone', async () => {
    const { controller, statuses, reasons } = watch();
    const stream = new FakeStream();
    stream.tracks[0]?.stop();
    await controller.start(stream.asMediaStream());
    await vi.advanceTimersByTimeAsync(0);
    expect(reasons()).toEqual(['start']);
    // No inactive comes first: start calls stop, but the status is inactive already and a repeated
    // status is not reported.
    expect(statuses).toEqual(['unavailable', 'reconnecting', 'active']);
  });

  it.each([
    ['unmutes in time', 799, []],
    ['stays muted', 800, ['muted']],
  ])('gives a microphone that %s its grace', async (_name, mutedMs, expected) => {
    const { controller, reasons } = watch();
    const stream = new FakeStream();
    stream.tracks[0]?.setMuted(true);
    await controller.start(stream.asMediaStream());
    // The grace began inside start, as the track was muted before it. At 799 milliseconds the
    // timer is still pending and the unmute cancels it; at 800 it has fired.
    await vi.advanceTimersByTimeAsync(mutedMs);
    stream.tracks[0]?.setMuted(false);
    await vi.advanceTimersByTimeAsync(2000);
    expect(reasons()).toEqual(expected);
  });

  it.each([
    ['from the start', 0],
    ['as soon as it is open', 50],
  ])(
    'keeps a replacement that is muted too, %s, until the user mutes it anew',
    async (_when, mutedAfterMs) => {
      const { controller, acquire, reasons } = watch();
      const [first, second] = [new FakeStream(), new FakeStream()];
      acquire.mockResolvedValueOnce(second.asMediaStream());
      await controller.start(first.asMediaStream());
      if (mutedAfterMs === 0) second.tracks[0]?.setMuted(true);
      first.tracks[0]?.setMuted(true);
      // The first 800 milliseconds use up the grace of the first stream and bring the replacement.
      // The rest puts the next mute 0 or 50 milliseconds after its opening, inside the span in
      // which a replacement's mute is ignored.
      await vi.advanceTimersByTimeAsync(800 + mutedAfterMs);
      second.tracks[0]?.setMuted(true);
      // Two minutes show that the ignored mute does not start a recovery later either.
      await vi.advanceTimersByTimeAsync(120_000);
      expect(reasons()).toEqual(['muted']);
      // The replacement has now been open far longer than 800 milliseconds, so a new mute counts
      // and gets the usual grace.
      second.tracks[0]?.setMuted(false);
      second.tracks[0]?.setMuted(true);
      await vi.advanceTimersByTimeAsync(800);
      expect(reasons()).toEqual(['muted', 'muted']);
    },
  );

  it.each([
    ['the default moves while it is followed', true, ['usb', 'mic'], ['devicechange']],
    ['the default moves while it is not followed', false, ['usb', 'mic'], []],
    ['the microphone vanishes', false, ['usb'], ['devicechange']],
  ])('looks at the devices once they are quiet: %s', async (_name, followDefault, devices, expected) => {
    const { controller, mediaDevices, reasons } = watch();
    await controller.start(new FakeStream().asMediaStream(), { followDefault });
    mediaDevices.devices = devices.map(input);
    // Changes come at 0, 200 and 400 milliseconds, and each restarts the wait of 250. After the
    // loop the clock is at 600, and the devices are looked at when it reaches 650.
    for (let change = 0; change < 3; change += 1) {
      mediaDevices.change();
      await vi.advanceTimersByTimeAsync(200);
    }
    expect(reasons()).toEqual([]);
    await vi.advanceTimersByTimeAsync(50);
    expect(reasons()).toEqual(expected);
  });

  it('tries again every two seconds until a microphone comes', async () => {
    const { controller, acquire, statuses, reasons } = watch();
    const stream = new FakeStream();
    await controller.start(stream.asMediaStream());
    acquire.mockRejectedValueOnce(new Error('gone'));
    stream.tracks[0]?.die();
    // The rejected attempt ends at time 0 and sets its retry for 2000, so one millisecond earlier
    // the status is still unavailable.
    await vi.advanceTimersByTimeAsync(1999);
    expect(statuses.at(-1)).toBe('unavailable');
    await vi.advanceTimersByTimeAsync(1);
    expect(reasons()).toEqual(['ended', 'retry']);
    expect(statuses.at(-1)).toBe('active');
  });

  it('runs one attempt at a time and drops what arrives after a stop', async () => {
    const { controller, acquire, onRecovered, statuses } = watch();
    const late = new FakeStream();
    let arrive: (stream: MediaStream) => void = () => undefined;
    // Leaves the first attempt hanging until the test calls arrive, which makes room for a stop
    // and a new start in between.
    acquire.mockReturnValueOnce(
      new Promise((resolve) => {
        arrive = resolve;
      }),
    );
    await controller.start(new FakeStream().asMediaStream());
    const attempt = controller.recover('ended');
    // The very same promise comes back, so the second reason starts nothing of its own.
    expect(controller.recover('muted')).toBe(attempt);
    controller.stop();
    await controller.start(new FakeStream().asMediaStream());
    const next = controller.recover('ended');
    // The stream now belongs to a watch that was stopped: its tracks must be closed and its
    // attempt must answer false, without touching the new watch.
    arrive(late.asMediaStream());
    expect(await attempt).toBe(false);
    expect(late.isOpen).toBe(false);
    expect(await next).toBe(true);
    // The one call comes from the second watch; the late stream was not handed over.
    expect(onRecovered).toHaveBeenCalledTimes(1);
    expect(statuses.at(-1)).toBe('active');
  });

  it('counts a live track without exposed ids as present', () => {
    const inputs = describeAudioInputs([input('usb')]);
    const available = (track: FakeTrack) =>
      activeTrackIsAvailable(track as unknown as MediaStreamTrack, inputs);
    // A live track without ids cannot be looked up in the list, so it gets the benefit of the
    // doubt.
    expect(available(new FakeTrack(''))).toBe(true);
    expect(available(new FakeTrack('usb'))).toBe(true);
    expect(available(new FakeTrack('gone'))).toBe(false);
  });
});
