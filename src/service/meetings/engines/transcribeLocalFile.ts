/*
 * Turns a sound file into text with an engine on this machine. With an engineId the whole file
 * goes to that engine, which answers with timed words; otherwise it is cut into pieces for
 * parakeet or whisper and their texts are joined. Both ways first decode the file into a wav in a
 * private folder, so the engines get one form of sound whatever the input was. A piece that fails
 * with an error ends the run, while a silent one is only left out.
 */
import { join } from 'node:path';
import { pcm16ToWav } from '../../../shared/speech/audioUtils.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { isSherpaLocalProvider } from '../../../shared/speech/parakeetModelInfo.ts';
import { planChunks } from '../../../shared/speech/planChunks.ts';
import { isDiskFull } from '../../core/files/isDiskFull.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import type { LocalTranscriptionResult } from '../../speech/localTranscriptionResult.ts';
import type { ParakeetManager, ParakeetTranscriptionOptions } from '../../speech/sherpa/parakeetManager.ts';
import type { VoiceActivitySettings } from '../../speech/voiceActivitySettings.ts';
import type { WhisperManager, WhisperTranscriptionOptions } from '../../speech/whisper/whisperManager.ts';
import type { TranscriptionEngineDeps, WordOptions } from './engineDeps.ts';
import { listReprocessEngines } from './engineLists.ts';
import { createTranscriptionEngines } from './meetingTranscriptionEngines.ts';
import { assertNotCancelled } from './runHelper.ts';
import { decodeToWav, wavOnDisk } from './wavFiles.ts';

/** The longest piece that an engine is given, and the stretch at its end in which a pause is looked for. */
const PIECE_SECONDS = [120, 20] as const;

export interface LocalFileOptions extends WhisperTranscriptionOptions, ParakeetTranscriptionOptions {
  /** An engine that only takes whole files. */
  engineId?: string;
  provider?: string;
  onHeard?: WordOptions['onHeard'];
}

export interface LocalFileNeeds {
  whisper: Pick<WhisperManager, 'transcribeLocalWhisper'>;
  parakeet: Pick<ParakeetManager, 'transcribeLocalParakeet'>;
  voiceActivity: VoiceActivitySettings;
  engineDeps(): TranscriptionEngineDeps;
}

/** Transcribes a file with the local engine that the options name. The caller has made sure that it may be read. */
export async function transcribeLocalFile(path: string, options: LocalFileOptions, needs: LocalFileNeeds) {
  // An engineId wins over the provider. On this way onHeard is not called, as the file is heard in
  // one go.
  if (options.engineId) return transcribeUploadEngine(path, options.engineId, options, needs.engineDeps());
  // Settings from voiceActivity and canWait come after the options of the caller, and so replace
  // those of the same name.
  const hear = (audio: Uint8Array) =>
    isSherpaLocalProvider(options.provider)
      ? needs.parakeet.transcribeLocalParakeet(audio, options)
      : needs.whisper.transcribeLocalWhisper(audio, {
          ...options,
          ...needs.voiceActivity.optionsFor('noteRecording'),
          canWait: true,
        });
  return asWav(path, options, (wav) => hearInPieces(wav, hear, options.onHeard));
}

/**
 * Lends the path of the decoded wav to one user. What that user answers or throws is passed on
 * unchanged; only a failure to decode is reworded.
 */
const asWav = <Result>(path: string, { signal }: WordOptions, use: (wav: string) => Promise<Result>) =>
  withPrivateFolder('upload-engine', async (folder) => {
    const [ffmpeg, wav] = [getFFmpegPath(), join(folder, 'audio.wav')];
    await decodeToWav(ffmpeg, path, wav, signal).catch((failure) => {
      // Asked first, because a cancelled decoding fails too and would else be reported as a file
      // without audio.
      assertNotCancelled(signal);
      // A missing ffmpeg or a full disk says nothing about the file, so these failures keep their
      // own message.
      if (!ffmpeg || isDiskFull(failure)) throw failure;
      throw new Error('The file holds no audio that can be read', { cause: failure });
    });
    return use(wav);
  });

/** Hours of audio are never in memory at once, and what a dictation interrupts is little. */
async function hearInPieces(
  wav: string,
  hear: (audio: Uint8Array) => Promise<LocalTranscriptionResult>,
  onHeard?: WordOptions['onHeard'],
): Promise<LocalTranscriptionResult> {
  const samples = wavOnDisk(wav);
  const heard: Array<LocalTranscriptionResult & { success: true }> = [];
  // Stays the answer if no piece is heard. Each silent piece replaces it, so the last one's reason
  // is given.
  let silence: LocalTranscriptionResult = { success: false, ...NOTHING_HEARD };
  for (const [start, end] of planChunks(samples, ...PIECE_SECONDS)) {
    // Taking the whole buffer is right only because wavOnDisk reads a stretch into a buffer of its
    // own. With a view on a larger array, each piece would hold the entire track.
    const piece = await hear(pcm16ToWav(new Uint8Array(samples.subarray(start, end).buffer)));
    if (piece.success) heard.push(piece);
    // Half a text must not pass for the whole.
    else if (piece.error) return piece;
    else silence = piece;
    // The part of the file that is done, silent pieces included: a piece that ends at 116 of 290
    // seconds reports 0.4.
    onHeard?.(end / samples.length);
  }
  if (heard.length === 0) return silence;
  const text = heard.map((piece) => piece.text).join(' ');
  // All fields of the first piece with a warning are taken over, then success and the joined text
  // replace its own. Without a warning nothing is spread.
  return { ...heard.find(({ warning }) => warning), success: true, text };
}

async function transcribeUploadEngine(
  path: string,
  engineId: string,
  { language, signal }: WordOptions,
  deps: TranscriptionEngineDeps,
) {
  const engine = listReprocessEngines(deps).find(({ id }) => id === engineId);
  // Also refuses an unknown id, for which find answers undefined.
  if (engine?.provider !== 'qwen') throw new Error('Invalid upload engine');
  if (engine.unavailableReason)
    throw new Error(`${engine.label} is unavailable: ${engine.unavailableReason}`);
  assertNotCancelled(signal);
  const { words } = await asWav(path, { signal }, (wav) =>
    createTranscriptionEngines(deps).transcribeWords(engineId, wav, { language, signal }),
  );
  // Each word becomes a segment of its own, so the text is the words with single spaces between
  // them.
  const segments = words.map(({ word: text, start, end }) => ({ text, start, end }));
  return { success: true as const, text: segments.map(({ text }) => text).join(' '), segments };
}
