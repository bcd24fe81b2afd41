import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getRequiredModelFiles } from '../../../shared/speech/parakeetModelInfo.ts';
import { whisperTestBed } from './whisperTestBed.ts';

export const OFFLINE = 'parakeet-tdt-0.6b-v3';
export const ONLINE = 'nemotron-speech-streaming-en-0.6b';
export const COHERE = 'cohere-transcribe-03-2026';

/** A machine of its own for each test, with the stand-ins as the sherpa servers. They answer `cpu` to everything. */
export const sherpaTestBed = () => whisperTestBed();

/** Puts a model in place that the stand-ins take. Answers its folder. */
export function installTestModel(id: string, cache = process.env.ORVANE_CACHE_ROOT ?? ''): string {
  const folder = join(cache, 'parakeet-models', id);
  mkdirSync(folder, { recursive: true });
  for (const file of getRequiredModelFiles(id)) writeFileSync(join(folder, file), file);
  return folder;
}
