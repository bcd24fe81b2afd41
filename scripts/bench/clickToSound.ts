/*
 * Measures how long a two-hour recording takes to play from a moment somewhere inside it. A
 * meeting note is saved through the bridge, its sound and its meta.json are laid into the note's
 * recordings folder, and only then is the playback asked for, because the answer holds the address
 * to play. Audio elements in the pill's page then load that address one after another, each
 * jumping to another place, and their times become the values of one figure.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { playableUrl } from '../../src/shared/meetings/mediaAddress.ts';
import { launchOrvane } from '../../tests/desktop/orvane.ts';
import type { VirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import type { Figure } from './figure.ts';

const MEETING_SECONDS = 7200;
const RUNS = 9;

/** One minute, encoded once and repeated. */
async function layMeeting(desktop: VirtualDesktop, noteFolder: string): Promise<void> {
  const [minute, session] = [join(desktop.home, 'minute.m4a'), join(noteFolder, 'sessions', '1')];
  mkdirSync(session, { recursive: true });
  const ffmpeg = (...args: string[]) => desktop.run('ffmpeg', ['-v', 'error', '-y', ...args]);
  await ffmpeg('-f', 'lavfi', '-i', 'anoisesrc=d=60:r=24000:a=0.1', '-b:a', '64k', minute);
  // The loop count leaves out the first pass: 7200 / 60 - 1 = 119 repeats make 120 minutes.
  // Copying the stream saves encoding two hours of sound.
  await ffmpeg(
    '-stream_loop',
    `${MEETING_SECONDS / 60 - 1}`,
    '-i',
    minute,
    '-c',
    'copy',
    join(session, 'mic.m4a'),
  );
  const tracks = { mic: { file: 'mic.m4a', startedAt: 1, durationSeconds: MEETING_SECONDS } };
  writeFileSync(
    join(noteFolder, 'meta.json'),
    JSON.stringify({ reprocessedAt: 'done', sessions: [{ id: '1', tracks }] }),
  );
}

/** From the wish for a moment of a long meeting until it plays, each time in a player that knows only the file's index, as that of a note just opened. */
export async function clickToSound(desktop: VirtualDesktop): Promise<Figure> {
  const orvane = await launchOrvane(desktop);
  try {
    const noteId = (await orvane.bridge.saveNote('A long meeting', '', 'meeting')).note?.id ?? 0;
    await layMeeting(desktop, orvane.recordingsOf(noteId));
    const playback = await orvane.bridge.getMeetingPlayback(noteId);
    const url = playableUrl((playback.status === 'ready' && playback.sessions[0]?.url) || '');
    const page = await orvane.window('pill');
    const values: number[] = [];
    for (let run = 1; run <= RUNS; run++) {
      // Each run has its own address through `run`, so it does not ask for the one just loaded.
      // The places are spread evenly, from 720 s in run 1 to 6480 s in run 9, and never touch the
      // start or the end.
      const playing = page.evaluate(
        async ([address, seconds]) => {
          const audio = Object.assign(new Audio(), { preload: 'metadata', src: address });
          // The index has to be there before the clock starts, since only the jump and the sound
          // after it are to count.
          await new Promise((resolve) => audio.addEventListener('loadedmetadata', resolve));
          const clickedAt = performance.now();
          audio.currentTime = seconds;
          await Promise.all([
            new Promise((resolve) => audio.addEventListener('seeked', resolve)),
            audio.play(),
          ]);
          const milliseconds = performance.now() - clickedAt;
          // Lets go of the recording, so that this player does not go on loading or playing during
          // the next run.
          audio.removeAttribute('src');
          audio.load();
          return milliseconds;
        },
        [`${url}&run=${run}`, (MEETING_SECONDS * run) / (RUNS + 1)] as const,
      );
      values.push(await playing);
    }
    return { name: 'Click to sound in a meeting of two hours', unit: 'ms', aim: 200, values };
  } finally {
    await orvane.quit();
  }
}
