import { cpSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { realModels, realSpeech } from '../../../../tests/realModels.ts';
import { installEngines } from '../../../../tests/servers/installEngines.ts';
import { attempt } from '../../../shared/attempt.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { DiarizationModels } from '../../speakers/diarization/diarizationModels.ts';
import { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { gatherEngineDeps } from '../engines/gatherEngineDeps.ts';
import { createDiarizationEngines } from '../engines/meetingDiarizationEngines.ts';
import { createTranscriptionEngines } from '../engines/meetingTranscriptionEngines.ts';
import { decoded, rawTrack, scratchFolder } from '../testing/madeAudio.ts';
import { reprocessMeeting } from './reprocessMeeting.ts';

interface Utterance {
  start: number;
  end: number;
  speaker: string;
  text: string;
}

const WHISPER_SERVER = join(process.cwd(), 'resources/bin/whisper-server');
/** The one that is built sooner would take an hour. */
const isServerFull = attempt(() => / full\b/.test(readFileSync('build/whisper-server/built', 'utf8')), false);
/** Two minutes in which everybody speaks. */
const [FROM, TO] = [160, 280];
const START = 1_800_000_000_000;
const hasAll = realModels && realSpeech && isServerFull;

async function realEngines(models: string) {
  const resources = scratchFolder();
  const bin = await installEngines(resources, 'meeting-pass-helper');
  symlinkSync(WHISPER_SERVER, join(bin, 'whisper-server'));
  vi.stubEnv('ORVANE_RESOURCES', resources);
  const modelsDir = scratchFolder();
  cpSync(join(models, 'diarization-models'), modelsDir, { recursive: true });
  const whisper = {
    isModelDownloaded: (model: string) => model === 'base',
    getModelPath: (model: string) => join(models, 'whisper-models', `ggml-${model}.bin`),
  };
  return gatherEngineDeps({
    logger,
    whisper,
    pidFiles: new SidecarPidFiles(modelsDir),
    parakeet: { isModelDownloaded: () => false, getModelPath: () => '' },
    diarization: { models: new DiarizationModels({ logger, modelsDir }), getFluidBinaryPath: () => null },
    environment: { DICTATION_LANGUAGE: 'en' },
  });
}

test.skipIf(!hasAll)(
  'real models give a meeting’s words to those who said them',
  { timeout: 1_800_000 },
  async () => {
    const deps = await realEngines(realModels ?? '');
    const recorded = (name: string) =>
      rawTrack(decoded(join(realSpeech ?? '', 'meeting', name), `atrim=${FROM}:${TO}`), START);
    const archive = new MeetingAudioArchive({ root: scratchFolder() });
    const meta = await archive.archive(1, {
      system: recorded('others.flac'),
      mic: recorded('microphone.flac'),
    });
    const result =
      meta &&
      (await reprocessMeeting(meta, {
        ffmpegPath: 'ffmpeg',
        engineId: FLUID_ENGINE_ID,
        diarizerId: FLUID_DIARIZER_ID,
        transcribe: createTranscriptionEngines(deps).transcribeWords,
        diarize: createDiarizationEngines(deps).diarize,
        logger,
      }));
    vi.unstubAllEnvs();

    const script: Utterance[] = JSON.parse(
      readFileSync(join(realSpeech ?? '', 'meeting/words.json'), 'utf8'),
    );
    const heard = (result?.segments ?? []).flatMap(({ words = [] }) => words);
    const told = heard.flatMap(({ start, speaker }) => {
      const speaking = script.filter((one) => one.start - FROM <= start && start <= one.end - FROM + 0.3);
      // Where two speak at once a word may be either's.
      return speaking.length === 1 ? [{ speaker, truth: speaking[0]?.speaker }] : [];
    });
    const right = [...groupBy(told, ({ speaker }) => speaker).values()].map((own) =>
      Math.max(...[...groupBy(own, ({ truth }) => truth).values()].map(({ length }) => length)),
    );
    expect(right.reduce((sum, count) => sum + count, 0) / told.length).toBeGreaterThan(0.95);
    expect(new Set(told.map(({ speaker }) => speaker)).size).toBe(4);
    expect(told.length).toBeGreaterThan(200);
  },
);
