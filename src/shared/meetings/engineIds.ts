import type { ReprocessEngine } from '../bridge/postMeetingRecords.ts';

/** The engine and the diarizer that a pass after a meeting uses when nobody chose others. */
export const FLUID_ENGINE_ID = 'fluid:parakeet-unified-en-0.6b';
export const FLUID_DIARIZER_ID = 'fluid:pyannote-community-1';

/** The most people that a pass can be told to expect. */
export const MAX_SPEAKERS = 12;

// The model is used as a file's name, so it never begins with a dot.
const ENGINE_ID_PATTERN = /^(fluid|whisper|nvidia|cohere|qwen):([A-Za-z0-9][\w.-]{0,79})$/;
const DIARIZER_ID_PATTERN = /^[a-z]+:[A-Za-z0-9][\w.-]{0,79}$/;
const REPROCESS_LANGUAGE = /^(auto|[a-z]{2,3}([-_][A-Za-z0-9]{2,8})?)$/;

export function parseEngineId(engineId: unknown): Pick<ReprocessEngine, 'provider' | 'model'> | null {
  const [, provider, model] = (typeof engineId === 'string' && ENGINE_ID_PATTERN.exec(engineId)) || [];
  return model ? { provider: provider as ReprocessEngine['provider'], model } : null;
}

/** "<family>:<name>", as diarizers and stored engines are named. */
export const isWellFormedId = (id: unknown): id is string =>
  typeof id === 'string' && DIARIZER_ID_PATTERN.test(id);

/** "auto", "en" or "pt-BR". */
export const isLanguageChoice = (language: unknown): language is string =>
  typeof language === 'string' && REPROCESS_LANGUAGE.test(language);

export const isSpeakerCount = (count: unknown): count is number =>
  Number.isInteger(count) && (count as number) >= 1 && (count as number) <= MAX_SPEAKERS;
