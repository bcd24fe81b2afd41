import { createReadStream, createWriteStream } from 'node:fs';
import { rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { pcm16ToWav, viewOf } from '../../../shared/speech/audioUtils.ts';
import { convertToWav } from '../../speech/audio/ffmpegUtils.ts';

const LARGEST_CHUNK = 0xffff_ffff;

function wavHeader(dataBytes: number, sampleRate: number): Uint8Array {
  const header = pcm16ToWav(new Uint8Array(), sampleRate);
  viewOf(header).setUint32(4, Math.min(36 + dataBytes, LARGEST_CHUNK), true);
  viewOf(header).setUint32(40, Math.min(dataBytes, LARGEST_CHUNK), true);
  return header;
}

/** Writes a raw capture into `folder` as the 16 kHz WAV file that diarizers take. It is never read whole into memory. */
export async function convertRawPcmToWav(
  pcmPath: string,
  sampleRate: number,
  folder: string,
): Promise<string> {
  const { size } = await stat(pcmPath);
  if (size === 0) throw new Error('Raw PCM file is empty');
  const [input, output] = [join(folder, 'input.wav'), join(folder, 'diarized.wav')];
  await writeFile(input, wavHeader(size, sampleRate));
  await pipeline(createReadStream(pcmPath), createWriteStream(input, { flags: 'a' }));
  await convertToWav(input, output);
  await rm(input);
  return output;
}
