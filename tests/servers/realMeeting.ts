import { cpSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { SidecarPidFiles } from '../../src/service/core/processes/sidecarPidFiles.ts';
import { gatherEngineDeps } from '../../src/service/meetings/engines/gatherEngineDeps.ts';
import { createDiarizationEngines } from '../../src/service/meetings/engines/meetingDiarizationEngines.ts';
import { createTranscriptionEngines } from '../../src/service/meetings/engines/meetingTranscriptionEngines.ts';
import type { PassOptions } from '../../src/service/meetings/pass/passOptions.ts';
import type { PassResult } from '../../src/service/meetings/pass/reprocessMeeting.ts';
import { DiarizationManager } from '../../src/service/speakers/diarization/diarizationManager.ts';
import { DiarizationModels } from '../../src/service/speakers/diarization/diarizationModels.ts';
import { groupBy } from '../../src/shared/groupBy.ts';
import { silentLogger as logger } from '../../src/shared/logger.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../src/shared/meetings/engineIds.ts';
import { installEngines } from './installEngines.ts';

/** What somebody says in a meeting, in seconds from its beginning. */
export interface Utterance {
  start: number;
  end: number;
  speaker: string;
  text: string;
}

const WHISPER_SERVER = join(process.cwd(), 'resources/bin/whisper-server');

/** The pass after a meeting with the real speech and speaker models, which lie in `models`. `home` is an empty folder. */
export async function realPass(models: string, home: string): Promise<PassOptions> {
  const bin = await installEngines(home, 'sherpa-onnx-diarize');
  symlinkSync(WHISPER_SERVER, join(bin, 'whisper-server'));
  process.env.ORVANE_RESOURCES = home;
  const modelsDir = join(home, 'speaker-models');
  cpSync(join(models, 'diarization-models'), modelsDir, { recursive: true });
  const pidFiles = new SidecarPidFiles(home);
  const diarizationModels = new DiarizationModels({ logger, modelsDir });
  const deps = gatherEngineDeps({
    logger,
    whisper: {
      isModelDownloaded: (model) => model === 'base',
      getModelPath: (model) => join(models, 'whisper-models', `ggml-${model}.bin`),
    },
    pidFiles,
    parakeet: { isModelDownloaded: () => false, getModelPath: () => '' },
    diarization: new DiarizationManager({ models: diarizationModels, pidFiles, logger }),
    environment: { DICTATION_LANGUAGE: 'en' },
  });
  return {
    ffmpegPath: 'ffmpeg',
    engineId: FLUID_ENGINE_ID,
    diarizerId: FLUID_DIARIZER_ID,
    transcribe: createTranscriptionEngines(deps).transcribeWords,
    diarize: createDiarizationEngines(deps).diarize,
    logger,
  };
}

/**
 * Of the words that a pass has told, how many stand under their own speaker. Each speaker of the transcript is one person:
 * whoever says most under that name, and is not found under another already.
 */
export function wordsUnderTheirVoice(result: PassResult | null, script: readonly Utterance[]) {
  const heard = (result?.segments ?? []).flatMap(({ words = [] }) => words);
  const told = heard.flatMap(({ start, speaker }) => {
    const speaking = script.filter((one) => one.start <= start && start <= one.end + 0.3);
    // Where two speak at once a word may be either's.
    return speaking.length === 1 ? [{ speaker, person: speaking[0]?.speaker }] : [];
  });
  const pairs = [...groupBy(told, ({ speaker, person }) => `${speaker} ${person}`).values()].sort(
    (one, other) => other.length - one.length,
  );
  const taken = new Set<string | undefined>();
  let right = 0;
  for (const words of pairs) {
    const [{ speaker, person } = {}] = words;
    if (taken.has(speaker) || taken.has(person)) continue;
    taken.add(speaker).add(person);
    right += words.length;
  }
  return { told: told.length, right, speakers: new Set(told.map(({ speaker }) => speaker)).size };
}
