/*
 * Runs MicrophoneAccess on fake audio devices and a fake clock, so that timeouts of seconds or an
 * hour pass at once. Each test builds its own access through openAccess, then prepares, takes or
 * releases captures while it changes the facts, the settings or the way the fake devices open.
 * What the fake devices recorded is then compared: the requests made, the streams opened, how many
 * are still open, and the reports of an open microphone sent over the bridge. Openings are
 * asynchronous, so a test that looks at a half-finished one first lets pending promises run by
 * advancing the clock, often by zero.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { FakeAudio, FakeStream } from '../testing/fakeAudio.ts';
import { MicrophoneAccess } from './microphoneAccess.ts';
import type { ResolveMicrophone } from './preferredMicrophone.ts';

/**
 * Its controller is not kept, so this signal can never abort and no start here ends through
 * cancellation.
 */
const signal = new AbortController().signal;

/**
 * By default nothing is held after a recording and the resolver names no device, so requests carry
 * no device id unless a test asks for one.
 */
function openAccess({ holdSeconds = 0, device = null as string | null } = {}) {
  const audio = new FakeAudio();
  const { mediaDevices } = audio;
  let settings = {
    micWarmHoldSeconds: holdSeconds,
    microphoneSelectionMode: 'specific',
    selectedMicDeviceId: 'usb',
  } as RecordingSettings;
  // Does nothing until the constructor of MicrophoneAccess subscribes and puts its listener here.
  let changed: (settings: RecordingSettings) => void = () => undefined;
  // Read through closures at each call, so a test can flip a value between two steps and the next
  // lookup or countdown sees it.
  const facts = { isCapturing: false, willStream: false, isScreenReaderOn: false, device };
  const openReports: boolean[] = [];
  const refreshes: unknown[] = [];
  const resolveMicrophone = vi.fn<ResolveMicrophone>(async () => ({
    mode: 'specific',
    status: 'exact',
    device: facts.device === null ? null : { deviceId: facts.device, label: 'Microphone' },
  }));
  const access = new MicrophoneAccess({
    platform: audio.platform,
    settings: {
      get: () => settings,
      subscribe: (listener) => {
        changed = listener;
        return () => undefined;
      },
    },
    bridge: {
      micWarmHoldChanged: (open) => openReports.push(open),
      isScreenReaderOn: async () => facts.isScreenReaderOn,
      getSystemDefaultMicrophone: async (options) => {
        refreshes.push(options);
        // The call is recorded before it fails. The device-change handler must swallow this
        // rejection, or it would surface as an unhandled one.
        throw new Error('no answer');
      },
    },
    logger: silentLogger,
    resolveMicrophone,
    isCapturing: () => facts.isCapturing,
    willStream: () => facts.willStream,
    localEngineAudio: { startPcmTap: () => null, createLivePreview: () => null },
  });
  // Replaces the settings before telling the listener, as a subject would find them through get.
  // The listener runs synchronously, so its effect can be checked on the next line.
  const change = (values: Partial<RecordingSettings>) => {
    settings = { ...settings, ...values };
    changed(settings);
  };
  // The device id each request insisted on, in order; undefined stands for a request that left the
  // choice to the platform.
  const pinned = () => mediaDevices.requests.map(({ deviceId }) => (deviceId as { exact: string })?.exact);
  return { access, audio, mediaDevices, facts, openReports, refreshes, resolveMicrophone, change, pinned };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('a prepared microphone', () => {
  it('opens once, however often it is asked for, and goes to the start that takes it', async () => {
    const { access, mediaDevices, openReports } = openAccess();
    const [first, second] = await Promise.all([access.prepareMicCapture(), access.prepareMicCapture()]);
    expect(second).toBe(first);
    expect(await access.take(signal)).toBe(first);
    // Both preparations and the start share one opening. The report turns false on the take
    // because the hold is zero seconds and keeps no master.
    expect(mediaDevices.opened).toHaveLength(1);
    expect(openReports).toEqual([true, false]);
  });

  it('that nobody prepared counts as open just the same while a start opens it', async () => {
    const { access, openReports } = openAccess();
    const taking = access.take(signal);
    // Lets the start get past its wait for a prepared capture, to the point where it counts itself
    // as opening and reports that.
    await vi.advanceTimersByTimeAsync(0);
    expect(openReports[0]).toBe(true);
    await taking;
    expect(openReports).toEqual([true, false]);
  });

  it('is given up after ten seconds', async () => {
    const { access, audio, mediaDevices, openReports } = openAccess();
    await access.prepareMicCapture();
    await vi.advanceTimersByTimeAsync(9999);
    expect(mediaDevices.openCount).toBe(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(mediaDevices.openCount).toBe(0);
    expect(audio.recorders[0]?.state).toBe('inactive');
    expect(openReports).toEqual([true, false]);
  });

  it('counts as open while an abandoned opening still owns the device, and is closed when it arrives', async () => {
    const { access, mediaDevices, openReports } = openAccess();
    const arrivals: Array<(stream: FakeStream) => void> = [];
    // Openings now wait until the test resolves them by hand, in whatever order it needs.
    mediaDevices.open = () => new Promise((resolve) => arrivals.push(resolve));
    const abandoned = access.prepareMicCapture();
    await vi.advanceTimersByTimeAsync(0);
    // Cancelled while the device has not answered yet, so there is no stream to stop at this
    // point; it must be stopped on arrival.
    access.cancelPreparedMicCapture();
    const wanted = access.prepareMicCapture();
    await vi.advanceTimersByTimeAsync(0);
    const [late, fresh] = [new FakeStream(), new FakeStream()];
    arrivals[0]?.(late);
    expect(await abandoned).toBeNull();
    arrivals[1]?.(fresh);
    expect((await wanted)?.stream).toBe(fresh);
    expect([late.isOpen, fresh.isOpen]).toEqual([false, true]);
    // A single report: the gate never falls to false between the abandoned opening and the wanted
    // one, since one of them owns the device throughout.
    expect(openReports).toEqual([true]);
  });

  it('that died since is opened anew', async () => {
    const { access, mediaDevices } = openAccess();
    await access.prepareMicCapture();
    mediaDevices.opened[0]?.tracks[0]?.die();
    expect((await access.take(signal)).stream).toBe(mediaDevices.opened[1]);
  });

  it('that failed to open is opened anew by the start, which meets the failure', async () => {
    const { access, mediaDevices } = openAccess();
    mediaDevices.open = () => Promise.reject(new Error('busy'));
    const preparing = access.prepareMicCapture();
    await expect(access.take(signal)).rejects.toThrow('busy');
    expect(await preparing).toBeNull();
    // One request from the preparation, which turns its failure into null, and one from the start,
    // which passes the error on.
    expect(mediaDevices.requests).toHaveLength(2);
  });

  it('has no recorder when the dictation will be streamed', async () => {
    const { access, facts, audio } = openAccess();
    facts.willStream = true;
    expect((await access.prepareMicCapture())?.recorder).toBeNull();
    expect(audio.recorders).toEqual([]);
  });
});

describe('the idle hold', () => {
  // One whole recording: what it gives back is already released, so with a hold only the master
  // stays open.
  const record = async ({ access }: ReturnType<typeof openAccess>) => {
    const capture = await access.take(signal);
    access.disposePreparedCapture(capture);
    return capture.stream as unknown as FakeStream;
  };

  it('gives the next recording a clone, and lets go when its time is over and nothing records', async () => {
    const opened = openAccess({ holdSeconds: 10 });
    const { mediaDevices, facts, openReports, audio } = opened;
    await record(opened);
    await record(opened);
    expect(mediaDevices.opened).toHaveLength(1);
    expect(audio.clones.map(({ isOpen }) => isOpen)).toEqual([false, false]);
    // The countdown that ends during a capture starts over instead of closing the master. It
    // therefore runs out at 10 s, is renewed, and closes the device at 20 s, when nothing records
    // any more.
    facts.isCapturing = true;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(mediaDevices.openCount).toBe(1);
    facts.isCapturing = false;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(mediaDevices.openCount).toBe(0);
    expect(openReports).toEqual([true, false]);
  });

  it('keeps nothing that opens after the window has let go', async () => {
    const { access, mediaDevices } = openAccess({ holdSeconds: 60 });
    const taking = access.take(signal);
    // Closing sets the hold to zero while the device is still opening. The stream that arrives is
    // then handed out itself, not a clone of a kept master, so disposing of it closes the device.
    access.close();
    access.disposePreparedCapture(await taking);
    expect(mediaDevices.openCount).toBe(0);
  });

  it('is replaced when its microphone fell silent', async () => {
    const opened = openAccess({ holdSeconds: 10 });
    await record(opened);
    // The hold checks its master only when a clone is asked for: a muted one is dropped there, and
    // the recording opens the device anew.
    opened.mediaDevices.opened[0]?.tracks[0]?.setMuted(true);
    await record(opened);
    expect(opened.mediaDevices.opened.map(({ isOpen }) => isOpen)).toEqual([false, true]);
  });

  it('ends when the user turns it off, chooses another microphone or plugs one in', async () => {
    for (const end of [
      (opened: ReturnType<typeof openAccess>) => opened.change({ micWarmHoldSeconds: 0 }),
      (opened: ReturnType<typeof openAccess>) => opened.change({ selectedMicDeviceId: 'other' }),
      (opened: ReturnType<typeof openAccess>) => opened.mediaDevices.change(),
    ]) {
      const opened = openAccess({ holdSeconds: 60 });
      await record(opened);
      // Notifies with unchanged values, which must leave the hold alone; only then does the real
      // change end it.
      opened.change({ micWarmHoldSeconds: 60 });
      expect(opened.mediaDevices.openCount).toBe(1);
      end(opened);
      expect(opened.mediaDevices.openCount).toBe(0);
      expect(opened.openReports).toEqual([true, false]);
    }
  });
});

describe('the input device', () => {
  it('is looked up once, until the devices or the choice change', async () => {
    const { access, mediaDevices, refreshes, resolveMicrophone, pinned, change } = openAccess({
      device: 'usb',
    });
    await access.device.cacheMicrophoneDeviceId();
    await access.take(signal);
    expect(resolveMicrophone).toHaveBeenCalledTimes(1);
    mediaDevices.change();
    expect(refreshes).toEqual([{ refresh: true }]);
    await access.take(signal);
    // The choice is compared as mode and id together, so "specific|usb" becoming "built-in|usb"
    // forgets the cached id. That makes the third lookup, after the first one and the one that
    // followed the device change.
    change({ microphoneSelectionMode: 'built-in' });
    await access.take(signal);
    expect(resolveMicrophone).toHaveBeenCalledTimes(3);
    expect(pinned()).toEqual(['usb', 'usb', 'usb']);
  });

  it('called "default" is pinned for one recording only', async () => {
    const { access, facts, pinned } = openAccess({ device: 'default' });
    await access.take(signal);
    facts.device = 'usb';
    await access.take(signal);
    expect(pinned()).toEqual(['default', 'usb']);
  });

  it('whose id went stale gives way to the default one, once', async () => {
    const { access, mediaDevices, facts, resolveMicrophone } = openAccess({ device: 'stale' });
    const stale = Object.assign(new Error('gone'), { name: 'OverconstrainedError', constraint: 'deviceId' });
    mediaDevices.open = () => {
      // The second lookup finds nothing to pin. The opening still throws, which shows that the
      // start gives up after one retry.
      facts.device = null;
      throw stale;
    };
    await expect(access.take(signal)).rejects.toBe(stale);
    expect(mediaDevices.requests).toHaveLength(2);
    expect(resolveMicrophone).toHaveBeenLastCalledWith({
      forceSystemDefault: true,
      refreshSystemDefault: true,
    });
  });

  const silent = () => {
    const stream = new FakeStream();
    stream.tracks[0]?.setMuted(true);
    return stream;
  };

  it('that stays silent is replaced by the default one and not chosen again', async () => {
    const { access, mediaDevices, pinned } = openAccess({ device: 'silent' });
    mediaDevices.open = ({ deviceId }) => (deviceId ? silent() : new FakeStream());
    const taking = access.take(signal);
    // Two waits of 600 ms, one for each attempt at the pinned device. The default one is not muted
    // and needs no wait.
    await vi.advanceTimersByTimeAsync(1200);
    await taking;
    await access.take(signal);
    // The second recording makes one unpinned request: the resolver still names the silent device,
    // but a rejected id is not pinned.
    expect(pinned()).toEqual(['silent', 'silent', undefined, undefined]);
    expect(mediaDevices.openCount).toBe(2);
  });

  it('fails the start when nothing delivers sound, and leaves nothing open', async () => {
    const { access, mediaDevices } = openAccess({ device: 'silent' });
    mediaDevices.open = silent;
    // The expectation is attached before the clock moves, so that the rejection already has a
    // handler when it comes.
    const taking = expect(access.take(signal)).rejects.toMatchObject({ name: 'MicUnusableError' });
    // Three waits of 600 ms: two for the pinned device and one for the default, which is muted as
    // well.
    await vi.advanceTimersByTimeAsync(1800);
    await taking;
    expect(mediaDevices.openCount).toBe(0);
  });

  it('that wakes up within a moment is kept', async () => {
    const { access, mediaDevices } = openAccess({ device: 'usb' });
    const waking = silent();
    mediaDevices.open = () => waking;
    const taking = access.take(signal);
    // Within the 600 ms limit, so the unmute ends the wait early and the first stream is kept.
    await vi.advanceTimersByTimeAsync(300);
    waking.tracks[0]?.setMuted(false);
    expect((await taking).stream).toBe(waking);
  });
});

describe('a cold driver', () => {
  it('is opened and closed ahead of a streamed dictation, unless it was open a moment ago', async () => {
    const { access, mediaDevices } = openAccess();
    await access.streams.warmMicDriverIfCold('streaming');
    expect([mediaDevices.opened.length, mediaDevices.openCount]).toEqual([1, 0]);
    // One millisecond short of five seconds the driver still counts as warm. The skipped call does
    // not renew that time, so one more millisecond is enough for a new opening.
    vi.advanceTimersByTime(4999);
    await access.streams.warmMicDriverIfCold('streaming');
    expect(mediaDevices.opened).toHaveLength(1);
    vi.advanceTimersByTime(1);
    await access.streams.warmMicDriverIfCold('streaming');
    expect(mediaDevices.opened).toHaveLength(2);
  });

  it('that answers after the deadline is closed all the same, and counts as warm', async () => {
    const { access, mediaDevices } = openAccess();
    let arrive: (stream: FakeStream) => void = () => undefined;
    mediaDevices.open = () =>
      new Promise((resolve) => {
        arrive = resolve;
      });
    const warming = access.streams.warmMicDriverIfCold('streaming');
    // Past the deadline the warming returns without its stream, so a device that hangs does not
    // hold up the caller.
    await vi.advanceTimersByTimeAsync(15_001);
    await warming;
    const late = new FakeStream();
    arrive(late);
    await vi.advanceTimersByTimeAsync(0);
    expect(late.isOpen).toBe(false);
    expect(access.streams.isMicWarm()).toBe(true);
  });
});

it('stays open as long as a screen reader is on, which would say aloud that it opens', async () => {
  const { access, facts, mediaDevices } = openAccess();
  facts.isScreenReaderOn = true;
  await access.followScreenReader();
  // Only a clone is released here; the master that followScreenReader opened stays, and its
  // endless hold sets no countdown.
  access.streams.release((await access.take(signal)).stream);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect([mediaDevices.opened.length, mediaDevices.openCount]).toEqual([1, 1]);
  // The old master is dropped at once, and since the screen reader is still followed, a new one is
  // opened in the background. The zero advance lets that finish.
  mediaDevices.change();
  await vi.advanceTimersByTimeAsync(0);
  expect([mediaDevices.opened.length, mediaDevices.openCount]).toEqual([2, 1]);
  facts.isScreenReaderOn = false;
  // The hold falls back to the configured zero seconds, which closes the master immediately.
  await access.followScreenReader();
  expect(mediaDevices.openCount).toBe(0);
});
