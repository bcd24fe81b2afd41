/*
 * Runs the conversions against a real ffmpeg, with tones that ffmpeg makes itself, and judges them
 * by parsing the WAV that comes back. The tests share one temporary folder, which also stands in
 * as the system's own, so that working folders left behind by a conversion can be seen there. The
 * search for ffmpeg is tested apart, on empty files with chosen permissions.
 */
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { isPcm16Mono16kWav, parseWavFormat, wavToFloat32Samples } from '../../../shared/speech/wav.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import {
  convertBufferToWav,
  convertToMp3,
  convertToWav,
  findFFmpeg,
  mergeAudioSegments,
} from './ffmpegUtils.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-audio-test-'));
  // On Unix, tmpdir() reads TMPDIR at each call, so mergeAudioSegments puts its private folder in
  // here. Without this, leftovers() would look in the wrong place and find nothing whatever
  // happened.
  vi.stubEnv('TMPDIR', folder);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The encoding arguments follow the input and so apply to the output; the container comes from the
 * extension in the name. ffmpeg's stderr is the message of the check, which shows why a tone could
 * not be made.
 */
async function tone(name: string, seconds: number, ...encoding: string[]): Promise<string> {
  const path = join(folder, name);
  const source = `sine=frequency=440:duration=${seconds}`;
  const { stderr, code } = await runProgram('ffmpeg', ['-f', 'lavfi', '-i', source, ...encoding, '-y', path]);
  expect(code, stderr).toBe(0);
  return path;
}
/**
 * Holds only for 16 kHz mono, the default shape: 32,000 samples are 2 seconds.
 */
const secondsOf = (wav: Uint8Array) => wavToFloat32Samples(wav).length / 16_000;
const leftovers = () => readdirSync(folder).filter((name) => /^orvane-(reencode|audio-merge)-/.test(name));

describe('finding ffmpeg', () => {
  const program = (path: string, mode = 0o755) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
    chmodSync(path, mode);
    return path;
  };

  test('prefers the own build, then fixed places, then the first executable on the search path', () => {
    const root = join(folder, 'find');
    // The search path begins with an empty entry and quotes its folders, so searchPath has to drop
    // the one and strip the other. The given system locations replace the usual ones, which keeps
    // an ffmpeg installed on the machine out of the result.
    const surroundings = {
      platform: 'linux' as const,
      arch: 'x64' as const,
      folders: { resources: null, source: root },
      environment: { PATH: `:"${root}/plain":"${root}/path"` },
      systemLocations: [join(root, 'usr/ffmpeg')],
    };
    expect(findFFmpeg(surroundings)).toBe(null);
    // Not executable, so it is passed over although its folder comes first.
    program(join(root, 'plain/ffmpeg'), 0o644);
    const onPath = program(join(root, 'path/ffmpeg'));
    expect(findFFmpeg(surroundings)).toBe(onPath);
    const fixed = program(join(root, 'usr/ffmpeg'));
    expect(findFFmpeg(surroundings)).toBe(fixed);
    // Lacks the executable bit too, yet wins: the own build is tested with becomesExecutable, not
    // with mayExecute.
    const own = program(join(root, 'resources/bin/ffmpeg-linux-x64'), 0o644);
    expect(findFFmpeg(surroundings)).toBe(own);
  });
});

describe('converting', () => {
  test('a recording becomes what the engines take, and an MP3 for uploads', async () => {
    const webm = await tone('a.webm', 1, '-ar', '48000', '-ac', '2', '-c:a', 'libopus');
    const wav = await convertBufferToWav(readFileSync(webm));
    expect(isPcm16Mono16kWav(wav)).toBe(true);
    expect(secondsOf(wav)).toBeCloseTo(1, 1);

    await convertToWav(webm, join(folder, 'b.wav'), { sampleRate: 8000, channels: 2 });
    expect(parseWavFormat(readFileSync(join(folder, 'b.wav')))).toMatchObject({
      sampleRate: 8000,
      channels: 2,
    });

    await convertToMp3(webm, join(folder, 'a.mp3'));
    // Zero digits allow half a second of difference, as MP3 pads the sound at its ends.
    expect(secondsOf(await convertBufferToWav(readFileSync(join(folder, 'a.mp3'))))).toBeCloseTo(1, 0);
    expect(leftovers()).toEqual([]);
  });

  test('the pause that a telephone has left out of its recording is there again', async () => {
    const [sound, nothing] = [Buffer.alloc(32).fill(0x3c, 0, 1), Buffer.from([0x7c])];
    // 350 frames of 20 ms make the 7 seconds expected below. Frames 50 to 299 are the single byte
    // without sound, so 5 of those seconds exist only if the conversion fills them in.
    const frames = Array<Buffer>(350).fill(sound).fill(nothing, 50, 300);
    const amr = join(folder, 'voice.amr');
    writeFileSync(amr, Buffer.concat([Buffer.from('#!AMR\n'), ...frames]));
    await convertToWav(amr, join(folder, 'voice.wav'));
    expect(secondsOf(readFileSync(join(folder, 'voice.wav')))).toBeCloseTo(7, 1);
  });

  test('fails with the last words of ffmpeg, and with a cancellation when it is cancelled', async () => {
    const output = join(folder, 'never.wav');
    await expect(convertBufferToWav(Buffer.from('no audio'))).rejects.toThrow(
      /^FFmpeg exited with code 1: .*Invalid data/s,
    );
    // The signal is looked at before ffmpeg is started, so the input that does not exist never
    // matters.
    await expect(convertToWav('missing', output, { signal: AbortSignal.abort() })).rejects.toMatchObject({
      name: 'AbortError',
    });
    // Nobody writes to this pipe, so ffmpeg is still waiting for input when the signal fires after
    // 100 ms. That tests a cancellation in mid-run.
    const silentPipe = join(folder, 'pipe');
    await runProgram('mkfifo', [silentPipe]);
    const signal = AbortSignal.timeout(100);
    await expect(convertToMp3(silentPipe, output, { signal })).rejects.toMatchObject({ name: 'AbortError' });
    expect(leftovers()).toEqual([]);
  });
});

test('the pieces of one recording join end to end, whatever their containers', async () => {
  const pieces = [
    { path: await tone('1.ogg', 1, '-c:a', 'libopus'), mimeType: 'audio/ogg;codecs=opus' },
    { path: await tone('2.m4a', 2, '-ar', '44100', '-ac', '2'), mimeType: 'audio/mp4' },
    { path: await tone('3.webm', 1, '-c:a', 'libopus') },
  ];
  // The third piece has no type and is therefore written as webm, the default of extensionOf.
  const segments = pieces.map(({ path, ...type }) => ({ buffer: readFileSync(path), ...type }));
  const merged = await mergeAudioSegments(segments);
  expect(secondsOf(await convertBufferToWav(merged))).toBeCloseTo(4, 0);
  // A single piece comes back byte for byte, without a run of ffmpeg.
  expect(await mergeAudioSegments(segments.slice(0, 1))).toEqual(segments[0]?.buffer);
  await expect(mergeAudioSegments([])).rejects.toThrow('At least one audio segment is required');
  expect(leftovers()).toEqual([]);
});
