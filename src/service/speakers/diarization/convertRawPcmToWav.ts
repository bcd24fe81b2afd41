import { createReadStream, createWriteStream } from 'node:fs';
import { rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { wavHeader } from '../../../shared/speech/wav.ts';
import { convertToWav } from '../../speech/audio/ffmpegUtils.ts';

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
