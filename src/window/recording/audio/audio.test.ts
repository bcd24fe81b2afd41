import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { FakeAudio, FakeStream } from '../testing/fakeAudio.ts';
import { downmixToMono, needsWavConversion } from './audioContainer.ts';
import { analyserRms } from './audioLevel.ts';
import { DictationCues } from './dictationCues.ts';
import processorSource from './pcmStreamingProcessor.js?raw';
import { PcmTap } from './pcmTap.ts';
import { buildWav, encodeWav } from './wavBuilder.ts';

interface Processor {
  port: { onmessage(event: { data: string }): void };
  process(inputs: Float32Array[][]): boolean;
}

/** Runs the worklet's module as the audio thread does, and gathers what it posts. */
function createProcessor() {
  const posted: unknown[] = [];
  // Buffers are turned into plain number arrays, so that toEqual can compare frames and the text
  // marker in one list.
  class AudioWorkletProcessor {
    port = {
      postMessage: (data: ArrayBuffer | string) =>
        posted.push(typeof data === 'string' ? data : [...new Int16Array(data)]),
    };
  }
  let processor: Processor | undefined;
  const register = (_name: string, Type: new () => Processor) => {
    processor = new Type();
  };
  // The module expects its base class and the register function as globals, so they are passed in
  // as parameters of those names. Registering creates the processor at once, which is why it is
  // set when this call returns.
  new Function('AudioWorkletProcessor', 'registerProcessor', processorSource)(
    AudioWorkletProcessor,
    register,
  );
  return { processor: processor as Processor, posted };
}

describe('the PCM worklet', () => {
  it('posts frames of 800 samples, then the rest and the end marker, then nothing more', () => {
    const { processor, posted } = createProcessor();
    // Ten blocks of 100 make 1,000 samples: one full frame of 800 and a rest of 200 that is posted
    // only on stop.
    for (let block = 0; block < 10; block += 1) processor.process([[new Float32Array(100).fill(0.5)]]);
    processor.port.onmessage({ data: 'stop' });
    expect(processor.process([[new Float32Array(1000)]])).toBe(false);
    expect(posted).toEqual([Array(800).fill(16383), Array(200).fill(16383), 'flushed']);
  });

  it('clamps samples and rounds them towards silence', () => {
    const { processor, posted } = createProcessor();
    expect(processor.process([])).toBe(true);
    processor.process([[Float32Array.of(1.5, -1.5, 0.5, -0.5)]]);
    processor.port.onmessage({ data: 'stop' });
    // The two signs scale differently: 0.5 × 32767 is 16383.5 and loses its fraction, while -0.5 ×
    // 32768 is exactly -16384.
    expect(posted).toEqual([[32767, -32768, 16383, -16384], 'flushed']);
  });
});

const bytesOf = async (wav: Blob) => new DataView(await wav.arrayBuffer());

describe('WAV files', () => {
  it('carry the canonical header and the pieces in order', () => {
    const wav = buildWav([Int16Array.of(1, -2), Int16Array.of(3)], 16_000);
    const bytes = new DataView(wav.buffer);
    expect(new TextDecoder().decode(bytes.buffer.slice(0, 4))).toBe('RIFF');
    // Three samples of 2 bytes give 6 bytes of data at offset 40, and 36 + 6 = 42 at offset 4. The
    // byte rate is 16,000 × 2.
    expect([4, 16, 24, 28, 40].map((offset) => bytes.getUint32(offset, true))).toEqual([
      42, 16, 16_000, 32_000, 6,
    ]);
    expect([20, 22, 32, 34].map((offset) => bytes.getUint16(offset, true))).toEqual([1, 1, 2, 16]);
    expect([44, 46, 48].map((offset) => bytes.getInt16(offset, true))).toEqual([1, -2, 3]);
    expect(new DataView(buildWav([], 16_000).buffer).getUint32(4, true)).toBe(36);
  });

  it('interleave floating-point channels, clamped', async () => {
    // The order in the file is frame by frame: 1 and 1.5 from the first frame, then -1 and -1.5
    // from the second. The values beyond 1 end at the same limits as those at 1.
    const bytes = await bytesOf(encodeWav([Float32Array.of(1, -1), Float32Array.of(1.5, -1.5)], 48_000));
    expect([44, 46, 48, 50].map((offset) => bytes.getInt16(offset, true))).toEqual([
      32767, 32767, -32768, -32768,
    ]);
    expect(() => encodeWav([], 48_000)).toThrow('encodeWav requires at least one channel');
  });

  it('are made only for custom endpoints that would not take the recording', () => {
    expect(needsWavConversion('custom', 'audio/webm;codecs=opus')).toBe(true);
    for (const type of ['audio/wav', 'audio/mpeg', 'audio/FLAC', '']) {
      expect(needsWavConversion('custom', type)).toBe(false);
    }
    expect(needsWavConversion('custom', 'audio/webm', 0)).toBe(false);
    expect(needsWavConversion('openai', 'audio/webm')).toBe(false);
    // Averages each frame over the channels: (1 - 1) / 2 is 0 and (0 + 1) / 2 is 0.5.
    expect(downmixToMono([Float32Array.of(1, 0), Float32Array.of(-1, 1)])).toEqual(Float32Array.of(0, 0.5));
  });
});

it('reads an analyser as the root mean square of its window, in one buffer', () => {
  const holder = { current: null };
  const analyser = {
    fftSize: 4,
    getByteTimeDomainData: () => undefined,
    // Every sample squares to 0.25, so the mean is 0.25 and its root 0.5.
    getFloatTimeDomainData: (buffer: Float32Array) => void buffer.set([0.5, -0.5, 0.5, -0.5]),
  };
  expect(analyserRms(analyser, holder)).toBe(0.5);
  const buffer = holder.current;
  analyserRms(analyser, holder);
  // toBe compares identity: a new buffer with equal content would fail here.
  expect(holder.current).toBe(buffer);
});

describe('the 16 kHz copy of a recording', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  async function createTap(maxSamples?: number) {
    const audio = new FakeAudio();
    const tap = new PcmTap({ platform: audio.platform, workletUrl: 'blob:worklet', maxSamples });
    // Moves no time, but lets pending promises settle, so that the worklet exists before it is
    // looked up.
    await vi.advanceTimersByTimeAsync(0);
    const [worklet] = audio.worklets;
    if (!worklet) throw new Error('No worklet was made');
    return { tap, worklet, audio };
  }
  // One second of sound at 16 kHz; the times and counts in these tests are reckoned from it.
  const second = Array<number>(16_000).fill(7);

  it('is a WAV of everything both microphones gave', async () => {
    const { tap, worklet, audio } = await createTap();
    tap.attach(new FakeStream().asMediaStream());
    vi.advanceTimersByTime(1000);
    worklet.hear(second);
    tap.attach(new FakeStream().asMediaStream());
    vi.advanceTimersByTime(1000);
    worklet.hear(second);
    // Two seconds of 16,000 samples at 2 bytes each, after a header of 44 bytes.
    expect((await tap.stop())?.length).toBe(44 + 64_000);
    // Were the context closed before its processor has ended, the page would keep both for ever
    expect(audio.contexts[0]?.state).toBe('running');
    await vi.advanceTimersByTimeAsync(300);
    expect(audio.contexts[0]?.state).toBe('closed');
  });

  it('tells where it has missed something, and not what only came late', async () => {
    const { tap, worklet } = await createTap();
    tap.transcribe({ take: () => undefined, finish: async () => null });
    tap.attach(new FakeStream().asMediaStream());
    vi.advanceTimersByTime(1500);
    worklet.hear(second);
    vi.advanceTimersByTime(500);
    worklet.hear(second.slice(0, 12_800));
    expect(await tap.stop()).toBeNull();
    // After 1.5 seconds 24,000 samples are due and 16,000 are there, so 8,000 are behind. After 2
    // seconds it is 28,800 of 32,000. Only the 3,200 still lacking are reported; the rest had
    // merely come late.
    expect([tap.early === null, tap.missedBy]).toEqual([false, [3200, 3200]]);
  });

  it.each<[string, number, { heard: number[]; attached?: boolean; flushes?: boolean }]>([
    ['lost more than a moment', 1200, { heard: second }],
    ['was never attached', 0, { heard: second, attached: false }],
    ['heard nothing', 50, { heard: [] }],
    ['cannot tell whether all has arrived', 1000, { heard: second, flushes: false }],
    ['grew over its limit', 1000, { heard: [...second, 1] }],
  ])('is nothing when it %s', async (_name, lastedMs, { heard, attached = true, flushes = true }) => {
    // The limit equals one full second, so `second` just fits and a single sample more exceeds it.
    const { tap, worklet } = await createTap(16_000);
    worklet.flushes = flushes;
    if (attached) tap.attach(new FakeStream().asMediaStream());
    vi.advanceTimersByTime(lastedMs);
    worklet.hear(heard);
    // The promise is kept and not awaited yet: under fake timers a timeout inside stop() could
    // fire only once the clock is moved.
    const wav = tap.stop();
    await vi.advanceTimersByTimeAsync(1001);
    expect(await wav).toBeNull();
  });
});

describe('dictation cues', () => {
  function createCues(enabled: boolean) {
    const audio = new FakeAudio();
    const notes: unknown[] = [];
    const createOutputContext = () => {
      const context = audio.platform.createOutputContext();
      const ramp = (name: string) => (value: number, at: number) => notes.push([name, value, at.toFixed(3)]);
      return Object.assign(context, {
        createOscillator: () => ({
          frequency: {
            // Frequencies are noted as bare numbers and gain changes as triples, so one list shows
            // the order of both.
            set value(hertz: number) {
              notes.push(hertz);
            },
          },
          // Hands back the node it is given, as Web Audio does, because the cue chains a second
          // connect on the result.
          connect: (node: unknown) => node,
          start: () => undefined,
          stop: () => undefined,
        }),
        createGain: () => ({
          gain: {
            setValueAtTime: ramp('from'),
            linearRampToValueAtTime: ramp('rise'),
            exponentialRampToValueAtTime: ramp('fall'),
          },
          connect: () => undefined,
        }),
      });
    };
    const cues = new DictationCues({
      platform: { createOutputContext },
      areEnabled: () => enabled,
      logger: silentLogger,
    });
    return { cues, audio, notes };
  }

  it('play two notes, one after the other', async () => {
    const { cues, notes } = createCues(true);
    cues.playStartCue();
    // Playing goes on asynchronously after the call returns. Each note leaves four entries, one
    // frequency and three gain steps, hence eight.
    await vi.waitFor(() => expect(notes).toHaveLength(8));
    expect(notes).toEqual([
      523.25,
      ['from', 0.0001, '0.005'],
      ['rise', 0.2, '0.020'],
      ['fall', 0.0001, '0.095'],
      659.25,
      ['from', 0.0001, '0.120'],
      ['rise', 0.2, '0.135'],
      ['fall', 0.0001, '0.210'],
    ]);
  });

  it('touch no audio output when they are off', () => {
    const { cues, audio } = createCues(false);
    cues.playStopCue();
    // No waiting is needed: the check for being enabled runs before the first await, and so would
    // the creation of a context.
    expect(audio.contexts).toEqual([]);
  });
});
