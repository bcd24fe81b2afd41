import { readFileSync } from 'node:fs';
import { test, vi } from 'vitest';
import { realModels } from '../../../../tests/realModels.ts';
import { realPass } from '../../../../tests/servers/realMeeting.ts';
import { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { decoded, rawTrack, scratchFolder } from '../testing/madeAudio.ts';
import { reprocessMeeting } from './reprocessMeeting.ts';
test('mixed', { timeout: 1_800_000 }, async () => {
  vi.stubEnv('ORVANE_RESOURCES', '');
  const pass = await realPass(realModels ?? '', scratchFolder());
  const recorded = (name: string) => rawTrack(decoded(`/tmp/calls/s/${name}`, 'anull'), 1_800_000_000_000);
  const archive = new MeetingAudioArchive({ root: scratchFolder() });
  const meta = await archive.archive(1, { system: recorded('mixed-others.flac'), mic: recorded('mixed-mic.flac') });
  const result = meta && (await reprocessMeeting(meta, pass));
  console.log(JSON.stringify(result?.stats));
  for (const s of (result as any)?.segments ?? []) console.log(Math.round(s.timestamp + 100), s.speaker, s.text);
});
