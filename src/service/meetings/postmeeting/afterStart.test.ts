import { expect, test, vi } from 'vitest';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { rawTrack, scratchFolder, tones } from '../testing/madeAudio.ts';
import { scheduleAfterStart } from './afterStart.ts';

const bed = storageTestBed();
const NOW = Date.parse('2027-01-15T08:00:00Z');

test('a meeting of the version before the update gets its pass, and one of long ago does not', async () => {
  const archive = new MeetingAudioArchive({ root: scratchFolder(), getFFmpegPath: () => null });
  const line = JSON.stringify([{ text: 'Hello.', source: 'mic', timestamp: 0 }]);
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  for (const daysAgo of [30, 0.1]) {
    vi.setSystemTime(NOW - daysAgo * 86_400_000);
    const { id } = bed.database.notes.saveNote('Old', '', 'meeting').note;
    bed.database.notes.updateNote(id, { transcript: line });
    await archive.archive(id, { mic: { ...rawTrack(tones(1), 1), systemAudio: 'none' } });
  }
  vi.setSystemTime(NOW);
  const queued: number[] = [];
  const stop = scheduleAfterStart({
    ...bed,
    archive,
    queue: { holds: () => false, queueMeetingReprocess: (noteId: number) => queued.push(noteId) } as never,
    engines: { canRunPass: () => true },
    speakers: { embedder: () => null } as never,
    log: () => undefined,
  });
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  await expect.poll(() => [archive.unprocessedNoteIds(), queued]).toEqual([[2], [2]]);
  stop();
});
