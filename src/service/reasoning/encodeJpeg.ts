/*
 * Encodes one raw BGRA picture as JPEG by piping it through an ffmpeg process, which also scales
 * it to the wanted size. Both ends are pipes, so no file is written.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Size } from '../../shell/index.ts';
import { getFFmpegPath } from '../speech/audio/ffmpegUtils.ts';

/** `quality` runs from 1 to 100. */
export type EncodeJpeg = (
  picture: Size & { bgra: Uint8Array },
  wanted: Size & { quality: number },
) => Promise<Buffer>;

const TIME_LIMIT_MS = 10_000;
const OUTPUT_LIMIT = 32 << 20;

/** ffmpeg multiplies its tables by eighths, where other encoders take a percentage. */
const quantiserOf = (quality: number) => Math.max(2, Math.round((200 - 2 * quality) / 12.5));

export const encodeJpeg: EncodeJpeg = async (picture, { width, height, quality }) => {
  const ffmpeg = getFFmpegPath();
  if (!ffmpeg) throw new Error('FFmpeg not found');
  // The raw input has no header, so its pixel format and size must come before `-i`. Quality 82
  // gives 36 / 12.5 = 2.88, so `-q:v 3`; quality 55 gives 7.2, so 7.
  const args = [
    ...[
      '-v',
      'error',
      '-f',
      'rawvideo',
      '-pix_fmt',
      'bgr0',
      '-s',
      `${picture.width}x${picture.height}`,
      '-i',
      '-',
    ],
    ...[
      '-vf',
      `scale=${width}:${height}:flags=lanczos`,
      '-pix_fmt',
      'yuvj420p',
      '-q:v',
      `${quantiserOf(quality)}`,
    ],
    ...['-frames:v', '1', '-f', 'mjpeg', '-'],
  ];
  const encoding = promisify(execFile)(ffmpeg, args, {
    encoding: 'buffer',
    timeout: TIME_LIMIT_MS,
    maxBuffer: OUTPUT_LIMIT,
    windowsHide: true,
  });
  // Its exit tells why it did not read on.
  encoding.child.stdin?.on('error', () => undefined).end(picture.bgra);
  // A bad exit, the time limit or too much output rejects here.
  return (await encoding).stdout;
};
