import { describe, expect, it, vi } from 'vitest';
import type { MeetingChunk } from '../live/records.ts';
import { noise, samplesOf, toPcm } from '../testing/madeSound.ts';
import { createMeetingAudioTimeline } from './meetingAudioTimeline.ts';
import { MeetingEchoLeakDetector } from './meetingEchoLeakDetector.ts';
import { resolveMicChunkAction } from './meetingMicGate.ts';
import { MeetingSystemAudioWatchdog } from './meetingSystemAudioWatchdog.ts';

describe('the echo detector', () => {
  const played = noise(samplesOf(1000), 0.2);
  const own = noise(800, 0.2, 77);
  const excerpt = played.subarray(-samplesOf(200) - 800, -samplesOf(200));
  const mix = (echo: number, voice: number) =>
    toPcm(excerpt.map((sample, at) => echo * sample + voice * (own[at] ?? 0)));
  const SOUNDS = {
    echo: mix(0.5, 0),
    voice: mix(0, 1),
    both: mix(0.5, 0.6),
    blurred: mix(0.5, 0.9),
    faint: mix(0.02, 0),
  };

  function hear(sounds: Array<keyof typeof SOUNDS>, reference = played) {
    const detector = new MeetingEchoLeakDetector();
    detector.recordSystemChunk(toPcm(reference.subarray(0, 5000)), 9500);
    detector.recordSystemChunk(toPcm(reference.subarray(5000)), 10_000);
    return { detector, last: sounds.map((sound) => detector.analyzeMicChunk(SOUNDS[sound], 10_000)).at(-1) };
  }

  it.each<[Array<keyof typeof SOUNDS>, string, boolean]>([
    [['echo'], 'suspected_render_bleed', true],
    [['voice'], 'clean_local', false],
    [['faint'], 'clean_local', false],
    [['both'], 'double_talk', false],
    [['both', 'echo'], 'suspected_render_bleed', false],
  ])('takes the last of %j for %s, muted: %s', (sounds, state, shouldMute) => {
    expect(hear(sounds).last).toMatchObject({ state, shouldMute });
  });

  it('does not judge before it has half a second of the loudspeakers', () => {
    expect(hear(['echo'], played.subarray(0, samplesOf(400))).last?.state).toBe('awaiting_reference');
  });

  it.each<[Array<keyof typeof SOUNDS>, string, boolean]>([
    [['echo'], 'insufficient_signal', false],
    [['echo', 'echo', 'echo'], 'render_bleed', true],
    [['echo', 'echo', 'voice', 'voice'], 'render_bleed', false],
    [['echo', 'voice', 'voice', 'voice'], 'mixed_signal', false],
    [['echo', 'echo', 'both'], 'mixed_signal', false],
    [['voice', 'both', 'voice'], 'double_talk', false],
  ])('judges a line of %j as %s, mostly echo: %s', (sounds, reason, isMostlyEcho) => {
    const { detector } = hear(sounds);
    expect(detector.shouldSuppressMicSegment(9000, 10_000)).toMatchObject({
      reason,
      suppress: reason === 'render_bleed',
    });
    expect(detector.isMicProbablyRenderBleed(10_000)).toBe(isMostlyEcho);
  });

  it.each<[Array<keyof typeof SOUNDS>, string]>([
    [['voice', 'voice', 'voice', 'both'], 'mixed_signal'],
    [['blurred', 'blurred', 'blurred', 'both'], 'double_talk'],
  ])('judges a turn of %j as %s, as a room blurs an echo', (sounds, reason) => {
    const { detector } = hear(sounds);
    expect(detector.judgeTurn(9900, 10_000).reason).toBe(reason);
  });

  it('hears the loudspeakers for 300 ms after their end', () => {
    const { detector } = hear([]);
    expect([11_090, 11_100].map((start) => detector.isSystemSpeaking(start, 12_000))).toEqual([true, false]);
  });
});

it.each([
  ['streaming', 'mic', 0.001, 0.04, false, 'zero'],
  ['streaming', 'mic', 0.01, 0.06, true, 'zero'],
  ['streaming', 'mic', 0.01, 0.06, false, 'send'],
  ['streaming', 'mic', 0.01, 0.08, true, 'send'],
  ['streaming', 'system', 0, 0, true, 'send'],
  ['local', 'system', 0.001, 0.04, true, 'skip'],
  ['local', 'system', 0.01, 0.06, true, 'send'],
  ['local', 'mic', 0.01, 0.06, true, 'skip'],
] as const)(
  'gates %s %s sound of level %d and peak %d, others speaking: %s',
  (mode, source, rms, peak, speaks, action) => {
    const verdict = resolveMicChunkAction({
      mode,
      source,
      rms,
      peak,
      sampleCount: 800,
      isSystemSpeaking: () => speaks,
    });
    expect(verdict.action).toBe(action);
  },
);

it('fills the time of a restart, and only that, with silence', () => {
  let now = 0;
  const timeline = createMeetingAudioTimeline({ now: () => now, wallNow: () => 5000 });
  const chunks: MeetingChunk[] = [];
  for (now of [0, 180, 450]) {
    if (now === 450) timeline.markRestart();
    timeline.write(new Uint8Array(4800), (chunk) => chunks.push(chunk));
  }
  expect(chunks.map(({ bytes, synthetic, capturedAt }) => [capturedAt, bytes.length, synthetic])).toEqual([
    [5000, 4800, false],
    [5100, 4800, false],
    [5200, 4800, true],
    [5300, 4800, true],
    [5400, 2400, true],
    [5450, 4800, false],
  ]);
});

describe('the watchdog of the system sound', () => {
  function watch(watchesDelivery: boolean) {
    let now = 0;
    const reports: string[] = [];
    const capture = {
      stop: vi.fn(async () => undefined),
      start: vi.fn(async () => undefined),
      isGone: () => false,
    };
    const watchdog = new MeetingSystemAudioWatchdog({
      capture,
      watchesDelivery,
      now: () => now,
      onInterrupted: ({ reason, recovering }) => reports.push(`${reason} ${recovering}`),
      onResumed: (report) => reports.push(report ? 'recovered' : 'resumed'),
    });
    watchdog.recordChunk(true);
    const pass = async (seconds: number, stepMs = 2000) => {
      for (const end = now + seconds * 1000; now < end; await new Promise(setImmediate)) {
        now += stepMs;
        watchdog.tick();
      }
    };
    return { watchdog, capture, reports, pass };
  }

  it('restarts a dead capture three times, gives up, and still tries once a minute', async () => {
    const { watchdog, capture, reports, pass } = watch(true);
    await pass(60);
    expect(reports).toEqual(
      [true, true, true, false].map((recovering) => `no_audio_delivered ${recovering}`),
    );
    watchdog.recordChunk(true);
    await pass(40);
    expect([reports.length, capture.start.mock.calls.length]).toEqual([4, 4]);
    watchdog.recordChunk(false);
    expect(reports.at(-1)).toBe('recovered');
  });

  it('only reports a call that has gone quiet', async () => {
    const { watchdog, capture, reports, pass } = watch(false);
    await pass(400);
    watchdog.recordChunk(true);
    expect([reports, capture.stop.mock.calls]).toEqual([['gone_quiet false', 'resumed'], []]);
  });

  it("does not take the machine's sleep for a stall", async () => {
    const { reports, pass } = watch(true);
    await pass(2);
    await pass(600, 600_000);
    expect(reports).toEqual([]);
  });

  it('restarts once more when the replacement loses its device while it starts', async () => {
    const { watchdog, capture, pass } = watch(true);
    capture.start.mockImplementationOnce(async () => void watchdog.reportDeviceInvalidated());
    watchdog.reportDeviceInvalidated();
    watchdog.reportDeviceInvalidated();
    await pass(2);
    expect(capture.start).toHaveBeenCalledTimes(2);
  });

  it.each([
    ['stop', 0, 1],
    ['start', 1, 2],
  ] as const)(
    "leaves no helper running when the recording ends during a restart's %s",
    async (step, starts, stops) => {
      const { watchdog, capture, pass } = watch(true);
      capture[step].mockImplementationOnce(async () => void watchdog.stop());
      await pass(20);
      expect([capture.start.mock.calls.length, capture.stop.mock.calls.length]).toEqual([starts, stops]);
    },
  );
});
