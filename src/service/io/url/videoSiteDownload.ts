import { chmod, readdir, rename, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { codedError, detailsOf } from '../../../shared/codedError.ts';
import { type Fields, fieldsOf, textOf } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { extractYouTubeVideoId, isPlaylistUrl, watchUrlOf } from '../../../shared/speech/videoSite.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import {
  type DownloadResult,
  type DownloadWatch,
  downloadError,
  downloadFailed,
  MAX_DOWNLOAD_BYTES,
  newDownloadPath,
  risingPercent,
  tooLarge,
} from './downloads.ts';
import type { YtDlpRun } from './runYtDlp.ts';
import type { YtDlpCopy } from './ytDlpCopy.ts';

const METADATA_TIMEOUT_MS = 120_000;
const EXTRACTION_TIMEOUT_MS = 1_800_000;
const MAX_DURATION_SECONDS = 6 * 3600;

/** The site's player sets riddles that take a script runtime. */
const SCRIPT_RUNTIME = ['--js-runtimes', `node:${process.execPath}`];

/** The site has changed, and a newer yt-dlp is needed. */
const STALE_EXTRACTOR =
  /unable to extract|nsig|signature|player|sig extraction|failed to extract|update yt-dlp|confirm.*latest version|please report/i;
/** The site refuses this network, however new yt-dlp is. */
const BLOCKED = /sign in to confirm|not a bot|login_required|http error 403|403 forbidden|sabr/i;
const PROGRESS = /\[download\]\s+(\d{1,3}(?:\.\d+)?)%/g;

const AUDIO = /\.(m4a|mp3|opus|webm|ogg|wav|aac|flac)$/i;
const SCRATCH = /-frag\d|\.(part|ytdl|aria2|meta|temp)$|\.(temp|orig)\./i;
const SINGLE_FORMAT = /\.f\d+\./i;

/** When the site has changed under it, yt-dlp is updated and tried once more. */
async function withSelfHeal<Result>(
  ytDlp: YtDlpCopy,
  signal: AbortSignal,
  run: () => Promise<Result>,
): Promise<Result> {
  const healed = async (failure: unknown) => {
    if (signal.aborted || !STALE_EXTRACTOR.test(messageOf(failure))) throw failure;
    await ytDlp.update(signal, { force: true });
    return run();
  };
  return run()
    .catch(healed)
    .catch((failure) => {
      if (!BLOCKED.test(messageOf(failure))) throw failure;
      throw downloadError(
        'YOUTUBE_BLOCKED',
        'YouTube is temporarily blocking downloads from your network. Try again later.',
      );
    });
}

async function readMetadata(ytDlp: YtDlpCopy, watchUrl: string, signal: AbortSignal): Promise<Fields> {
  const args = [...SCRIPT_RUNTIME, '--dump-single-json', '--no-warnings', watchUrl];
  try {
    return fieldsOf(
      JSON.parse(
        await withSelfHeal(ytDlp, signal, () => ytDlp.run({ args, signal, timeoutMs: METADATA_TIMEOUT_MS })),
      ),
    );
  } catch (failure) {
    if (detailsOf(failure).code === 'YOUTUBE_BLOCKED') throw failure;
    // A stalled network is worth another try; a video that is gone is not.
    if (/timed out/i.test(messageOf(failure))) throw downloadFailed('yt-dlp timed out');
    throw downloadError('VIDEO_UNAVAILABLE', messageOf(failure) || 'Video unavailable');
  }
}

/** The finished file among what yt-dlp left: audio before the rest, the final one before a step towards it, the newest. */
export async function selectYtDlpOutput(folder: string): Promise<{ path: string; size: number }> {
  const tierOf = (name: string) => (AUDIO.test(name) ? Number(SINGLE_FORMAT.test(name)) : 2);
  const names = (await readdir(folder)).filter((name) => !SCRATCH.test(name));
  const files = await Promise.all(
    names.map(async (name) => {
      const { size, mtimeMs } = await stat(join(folder, name));
      return { path: join(folder, name), size, mtimeMs, tier: tierOf(name) };
    }),
  );
  const [best] = files.sort((one, other) => one.tier - other.tier || other.mtimeMs - one.mtimeMs);
  if (!best) throw downloadFailed('Download produced no output');
  return best;
}

/** yt-dlp gives its files the usual rights, so it works in a folder that nobody else can open. */
const extractAudio = (ytDlp: YtDlpCopy, { args, ...run }: Omit<YtDlpRun, 'timeoutMs'>) =>
  withPrivateFolder('url', async (folder) => {
    const output = await ytDlp.run({
      ...run,
      timeoutMs: EXTRACTION_TIMEOUT_MS,
      args: [
        ...SCRIPT_RUNTIME,
        '-x',
        '--audio-format',
        'best',
        '--max-filesize',
        '500M',
        '-o',
        join(folder, 'audio.%(ext)s'),
        ...args,
      ],
    });
    // It skips such a file and still ends well; and its limit does not hold for a stream of unknown size.
    if (/larger than max-filesize/i.test(output)) throw tooLarge();
    const { path, size } = await selectYtDlpOutput(folder);
    if (size > MAX_DOWNLOAD_BYTES) throw tooLarge();
    const tempPath = newDownloadPath(extname(path).slice(1) || 'audio');
    await chmod(path, 0o600);
    await rename(path, tempPath);
    return { tempPath, sizeBytes: size };
  });

/** The audio of one video. Nothing of the pasted address reaches yt-dlp but the video's id. */
export async function downloadYouTube(
  address: string,
  watch: DownloadWatch,
  ytDlp: YtDlpCopy,
): Promise<DownloadResult> {
  const { signal, onProgress } = watch;
  ytDlp.seed();
  if (!ytDlp.program()) {
    throw codedError('yt-dlp binary not found in resources/bin', {
      code: 'DOWNLOAD_FAILED',
      messageKey: 'notes.upload.urlNoVideoProgram',
    });
  }
  const ffmpeg = getFFmpegPath();
  if (!ffmpeg) throw downloadFailed('FFmpeg not found — required for YouTube audio extraction');
  onProgress({ stage: 'resolving', percent: 0 });
  if (isPlaylistUrl(address))
    throw downloadError('PLAYLIST_URL', 'Playlists are not supported. Paste a single video URL.');
  const id = extractYouTubeVideoId(address);
  if (!id) throw downloadError('INVALID_URL', 'Could not extract video ID from URL');

  const video = await readMetadata(ytDlp, watchUrlOf(id), signal);
  if (video.is_live === true) throw downloadError('VIDEO_UNAVAILABLE', 'Live streams are not supported');
  const [title, durationSeconds] = [textOf(video.title) || `youtube-${id}`, Number(video.duration) || null];
  if ((durationSeconds ?? 0) > MAX_DURATION_SECONDS) {
    throw downloadError('FILE_TOO_LARGE', 'Video is too long to download. Maximum length is 6 hours.');
  }
  onProgress({ stage: 'downloading', percent: 0, title });
  const report = risingPercent(watch, title);
  const onOutput = (piece: string) => report(Number([...piece.matchAll(PROGRESS)].at(-1)?.[1] ?? 0));
  const args = ['--ffmpeg-location', ffmpeg, '--newline', '--no-warnings', watchUrlOf(id)];
  const file = await withSelfHeal(ytDlp, signal, () => extractAudio(ytDlp, { args, signal, onOutput }));
  return { ...file, title, durationSeconds };
}
