/*
 * Builds a dictation that runs outside the desktop application but uses the window's own engine
 * and a real speech server. realDictation sets up a temporary home with links to the models,
 * registers the speech channels on a fake hub and joins the engine to them by a small bridge. hear
 * converts a sound file with ffmpeg, wraps it as a recording and sends it down that path. The
 * server is started before the object is handed out, and stop has to be called to end it and
 * remove the home.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { fakeHub } from '../../src/service/core/hub/testing/fakeHub.ts';
import { SidecarPidFiles } from '../../src/service/core/processes/sidecarPidFiles.ts';
import { registerSpeechChannels } from '../../src/service/speech/speechChannels.ts';
import { VoiceActivitySettings } from '../../src/service/speech/voiceActivitySettings.ts';
import { WhisperManager } from '../../src/service/speech/whisper/whisperManager.ts';
import { silentLogger as logger } from '../../src/shared/logger.ts';
import { pcm16ToWav } from '../../src/shared/speech/audioUtils.ts';
import type { HowHeard } from '../../src/shared/speech/howHeard.ts';
import { LocalModelDownloadStatus } from '../../src/shared/speech/localModelDownloadStatus.ts';
import type { DictationNeeds } from '../../src/window/recording/engine/dictation.ts';
import type { RecordingSettings } from '../../src/window/recording/recordingSettings.ts';
import { realModels } from '../realModels.ts';

const execute = promisify(execFile);

/** The environment in which the application finds the real speech models, with copies of none. */
export function withRealModels(folder: string): Record<'ORVANE_RESOURCES' | 'ORVANE_CACHE_ROOT', string> {
  if (!realModels) throw new Error('ORVANE_TEST_MATERIAL names no folder with real models');
  const [resources, cache] = [join(folder, 'resources'), join(folder, 'cache')];
  mkdirSync(join(resources, 'bin'), { recursive: true });
  mkdirSync(cache);
  // Links, so that removing the temporary folder later deletes the links and leaves the models
  // alone.
  symlinkSync(join(realModels, 'whisper-vad'), join(resources, 'bin/whisper-vad'));
  symlinkSync(join(realModels, 'whisper-models'), join(cache, 'whisper-models'));
  return { ORVANE_RESOURCES: resources, ORVANE_CACHE_ROOT: cache };
}

export interface RealDictation {
  /** The text that a dictation with this sound would bring. Empty when nobody was heard. */
  hear(soundFile: string): Promise<{ text: string; ms: number; heard: HowHeard | null }>;
  stop(): Promise<void>;
}

/** A sound as the speech server takes it: 16 kHz, one channel, 16 bits. */
export async function samplesOf(soundFile: string): Promise<Buffer> {
  const format = ['-ar', '16000', '-ac', '1', '-f', 's16le', '-'];
  // The samples come back through stdout as raw bytes. 64 MiB at 32000 bytes a second is room for
  // about 35 minutes; a longer sound makes the call reject.
  const { stdout } = await execute('ffmpeg', ['-v', 'error', '-i', soundFile, ...format], {
    encoding: 'buffer',
    maxBuffer: 64 << 20,
  });
  return stdout;
}

/** The window's code wants a page around it. */
async function importWindow() {
  // These must exist before the imports below, which is why those are dynamic: static ones would
  // be evaluated first. Globals that are already there are kept.
  Object.assign(globalThis, {
    document: globalThis.document ?? new EventTarget(),
    localStorage: globalThis.localStorage ?? { getItem: () => null },
  });
  return {
    ...(await import('../../src/window/recording/engine/dictation.ts')),
    ...(await import('../../src/window/recording/engine/dictationLanguage.ts')),
    ...(await import('../../src/window/recording/transcription/localEngines.ts')),
    ...(await import('../../src/window/recording/transcription/speechEngine.ts')),
    rules: await import('../../src/window/text/index.ts'),
  };
}

/** The way of a recording through the window's engine and the real speech server, without a desktop. */
export async function realDictation(changes: Partial<RecordingSettings> = {}): Promise<RealDictation> {
  const { createWhisperEngine, Dictation, DictationLanguage, heardNothing, rules } = await importWindow();
  const home = mkdtempSync(join(tmpdir(), 'orvane-dictation-'));
  // Set before the manager is created. The change holds for the whole process and stop does not
  // undo it.
  Object.assign(process.env, { HOME: home, ...withRealModels(home) });
  const whisper = new WhisperManager({ logger, userData: home, pidFiles: new SidecarPidFiles(home) });
  const { hub, call } = fakeHub();
  registerSpeechChannels(hub, {
    logger,
    whisper,
    voiceActivity: new VoiceActivitySettings(),
    downloads: new LocalModelDownloadStatus(),
    controlPanel: () => null,
    openPath: async () => false,
    trackTelemetry: () => undefined,
  });
  // The changes come last and so win over the defaults: a customDictionary that is passed in
  // replaces the empty one.
  const getSettings = () =>
    ({
      localTranscriptionProvider: 'whisper',
      whisperModel: 'base',
      preferredLanguage: 'auto',
      chineseScriptPreference: 'as-transcribed',
      customDictionary: [],
      snippets: [],
      ...changes,
    }) as unknown as RecordingSettings;
  const engine = createWhisperEngine({
    bridge: {
      // Object() turns a null or undefined answer into an empty object, so the engine can read
      // fields from it either way.
      transcribeLocalWhisper: async (...request) => Object(await call('transcribeLocalWhisper', ...request)),
      transcribeLocalParakeet: () => Promise.reject(new Error('Not here')),
    },
    languageOf: (dictation) =>
      new DictationLanguage({
        dictation,
        getSettings,
        rules,
        processTranscriptionCore: async (text) => text.trim(),
      }),
    getSettings,
    logger,
  });
  // Awaited here so that starting the server does not count in the time that hear reports.
  await call('whisperServerStart', 'base');
  return {
    async hear(soundFile) {
      const samples = await samplesOf(soundFile);
      // The duration follows from 16000 samples of two bytes a second: 64000 bytes are 2 s.
      const recording = {
        audio: new Blob([]),
        rawWav: pcm16ToWav(samples),
        durationSeconds: samples.length / 32_000,
        analyticsOccurredAt: '',
        routeKind: null,
      };
      // A new one for each sound, since what was heard is read from it afterwards.
      const dictation = new Dictation({}, {} as DictationNeeds);
      // Started after the conversion, so ms covers the engine alone.
      const startedAt = performance.now();
      const text = await engine(recording, dictation).then(
        (result) => result.text,
        (failure: Error & { code?: string }) => {
          // The engine reports silence as a failure, which becomes an empty text here. Any other
          // failure goes on to the caller.
          if (heardNothing(failure)) return '';
          throw failure;
        },
      );
      return { text, ms: performance.now() - startedAt, heard: dictation.heard };
    },
    async stop() {
      // The server is stopped before the home, with the links it was given, is deleted.
      await whisper.serverManager.shutDown();
      rmSync(home, { recursive: true, force: true });
    },
  };
}
