import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isSherpaLocalProvider } from '../../../shared/speech/parakeetModelInfo.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { convertToWav } from '../../speech/audio/convertAudio.ts';
import type { ParakeetManager, ParakeetTranscriptionOptions } from '../../speech/sherpa/parakeetManager.ts';
import type { VoiceActivitySettings } from '../../speech/voiceActivitySettings.ts';
import type { WhisperManager, WhisperTranscriptionOptions } from '../../speech/whisper/whisperManager.ts';
import type { EngineDeps, WordOptions } from './engineDeps.ts';
import { listReprocessEngines } from './engineLists.ts';
import { createEngineRuns } from './runEngines.ts';
import { assertNotCancelled } from './runHelper.ts';

export interface LocalFileOptions extends WhisperTranscriptionOptions, ParakeetTranscriptionOptions {
  /** An engine that only takes whole files. */
  engineId?: string;
  provider?: string;
}

export interface LocalFileNeeds {
  whisper: Pick<WhisperManager, 'transcribeLocalWhisper'>;
  parakeet: Pick<ParakeetManager, 'transcribeLocalParakeet'>;
  voiceActivity: VoiceActivitySettings;
  engineDeps(): EngineDeps;
}

/** Transcribes a file with the local engine that the options name. The caller has made sure that it may be read. */
export async function transcribeLocalFile(path: string, options: LocalFileOptions, needs: LocalFileNeeds) {
  if (options.engineId) return transcribeUploadEngine(path, options.engineId, options, needs.engineDeps());
  const audio = await readFile(path);
  return isSherpaLocalProvider(options.provider)
    ? needs.parakeet.transcribeLocalParakeet(audio, options)
    : needs.whisper.transcribeLocalWhisper(audio, {
        ...options,
        ...needs.voiceActivity.optionsFor('noteRecording'),
      });
}

async function transcribeUploadEngine(
  path: string,
  engineId: string,
  { language, signal }: WordOptions,
  deps: EngineDeps,
) {
  const engine = listReprocessEngines(deps).find(({ id }) => id === engineId);
  if (engine?.provider !== 'qwen') throw new Error('Invalid upload engine');
  if (engine.unavailableReason)
    throw new Error(`${engine.label} is unavailable: ${engine.unavailableReason}`);
  assertNotCancelled(signal);
  const { words } = await withPrivateFolder('upload-engine', async (folder) => {
    const wav = join(folder, 'audio.wav');
    await convertToWav(path, wav, { signal });
    return createEngineRuns(deps).transcribe(engineId, wav, { language, signal });
  });
  const segments = words.map(({ word: text, start, end }) => ({ text, start, end }));
  return { success: true as const, text: segments.map(({ text }) => text).join(' '), segments };
}
