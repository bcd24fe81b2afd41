/*
 * Checks that hearOnServer gets through a long silent recording without asking any server.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pcm16ToWav } from '../../../shared/speech/audioUtils.ts';
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../../../shared/speech/wav.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { scratchFolder } from '../testing/madeAudio.ts';
import { hearOnServer, type ServedEar } from './hearOnServer.ts';

test('takes a meeting of any length, with which its time limit grows', async () => {
  const wav = join(scratchFolder(), 'long.wav');
  writeFileSync(wav, pcm16ToWav(new Uint8Array(2)));
  // Lengthens the file with zero bytes, which are silent samples: 25 minutes at 32,000 bytes a
  // second make 48,000,000.
  truncateSync(wav, 25 * 60 * PCM16_MONO_16K_BYTES_PER_SECOND + 46);
  // It is silent, so no server is asked
  const ear = { missingLagSeconds: 0, run: {} } as ServedEar;
  // The ear has no methods and no program, so any attempt to hear a piece would fail here.
  expect(await hearOnServer(ear, wav, {}, {} as ServerProcessNeeds)).toEqual([]);
});
