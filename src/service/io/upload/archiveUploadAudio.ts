import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { UploadedSegment } from '../../../shared/bridge/audioFiles.ts';
import { codedError } from '../../../shared/codedError.ts';
import { recordsOf, textOf } from '../../../shared/looseJson.ts';
import type { ArchivedSession, MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import { isTimedWord, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { isDiskFull } from '../../core/files/isDiskFull.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { runFfmpeg } from '../../meetings/archive/ffmpeg.ts';
import type { MeetingAudioArchive } from '../../meetings/archive/meetingAudioArchive.ts';
import { DEFAULT_SAMPLE_RATE } from '../../meetings/archive/metaFile.ts';
import { writeStage } from '../../meetings/pass/stageCache.ts';
import { outsideSound } from '../../speech/audio/ffmpegUtils.ts';
import { DISK_FULL } from '../fileFailure.ts';

const DECODING_LIMIT_MS = 2 * 3_600_000;
/** Engines let their last word run a little past the end. */
const OVERRUN_SECONDS = 0.5;
const NO_AUDIO = { messageKey: 'notes.upload.noAudio' };
const NO_FFMPEG = { messageKey: 'notes.upload.noDecoder' };

export interface UploadAudioOptions {
  /** Epoch milliseconds at which the audio begins; now by default. */
  anchorMs?: number;
  /** The engine that heard `segments`. The pass then need not run it again. */
  engineId?: string | undefined;
  segments?: UploadedSegment[] | undefined;
}

interface ArchivingNeeds {
  archive: MeetingAudioArchive;
  ffmpegPath: string | null;
  signal: AbortSignal;
  /** May throw to keep the decoded audio out of the archive. */
  beforeArchive?(): void;
}

export interface ArchivedUpload {
  meta: MeetingAudioMeta;
  session: ArchivedSession;
  durationSeconds: number;
  cachedWords: boolean;
}

async function decode(file: string, pcmPath: string, { ffmpegPath, signal }: ArchivingNeeds): Promise<void> {
  const output = ['-vn', '-ar', String(DEFAULT_SAMPLE_RATE), '-ac', '1', '-f', 's16le', pcmPath];
  try {
    await runFfmpeg(
      ffmpegPath,
      [...outsideSound(file), ...output],
      AbortSignal.any([signal, AbortSignal.timeout(DECODING_LIMIT_MS)]),
    );
  } catch (failure) {
    signal.throwIfAborted();
    const why = isDiskFull(failure) ? DISK_FULL : ffmpegPath ? NO_AUDIO : NO_FFMPEG;
    // What ffmpeg says holds the user's path, and this reaches logs and windows.
    throw codedError('Unable to decode uploaded audio', why);
  }
  if ((await stat(pcmPath)).size === 0) throw codedError('No audio in uploaded file', NO_AUDIO);
}

/** All or none: a pass replaces the whole transcript by the words that it finds. */
function wordsToSeed(segments: unknown, durationSeconds: number): TimedWord[] {
  const words = recordsOf(segments).map(({ text, start, end }): unknown => ({
    word: textOf(text).trim(),
    start,
    end,
  }));
  const fits = ({ word, start, end }: TimedWord) =>
    word !== '' && start >= 0 && end > start && end <= durationSeconds + OVERRUN_SECONDS;
  return words.every(isTimedWord) && words.every(fits) ? words : [];
}

/** Makes an audio or video file the first session of a note's archive, so that it plays like a recorded meeting. */
export async function archiveUploadAudio(
  noteId: number,
  file: string,
  { anchorMs, engineId, segments }: UploadAudioOptions,
  needs: ArchivingNeeds,
): Promise<ArchivedUpload> {
  const { archive, signal } = needs;
  const assertNoAudio = () => {
    if (archive.read(noteId)) throw new Error('Upload audio is already attached');
  };
  const keep = async (folder: string) => {
    const pcmPath = join(folder, 'system.pcm');
    await decode(file, pcmPath, needs);
    needs.beforeArchive?.();
    assertNoAudio();
    const startedAt = Number.isFinite(anchorMs) ? anchorMs : Date.now();
    return archive.archive(noteId, { system: { pcmPath, startedAt } }, { source: 'upload', signal });
  };
  assertNoAudio();
  const meta = await withPrivateFolder('upload-archive', keep, tmpdir());
  const session = meta?.sessions.find(({ source }) => source === 'upload');
  if (!meta || !session?.tracks.system) throw new Error('Unable to retain upload audio');

  const { durationSeconds } = session.tracks.system;
  const words = engineId ? wordsToSeed(segments, durationSeconds) : [];
  if (engineId && words.length > 0)
    writeStage(session.dir, 'words', 'system', { engineId, clockOffset: 0, words });
  return { meta, session, durationSeconds, cachedWords: words.length > 0 };
}
