import { CONFIRM_SIMILARITY } from './matching/speakerProfileMatch.ts';

/** Held in memory only: windows send the user's values when they open, and on every change. */
export interface SpeakerSettings {
  /** From this likeness on a saved voice names a speaker unasked; 0 is never. */
  speakerConfirmThreshold: number;
  diarizationEnabled: boolean;
}

export const defaultSpeakerSettings = (): SpeakerSettings => ({
  speakerConfirmThreshold: CONFIRM_SIMILARITY,
  diarizationEnabled: true,
});

export const isConfirmThreshold = (value: number): boolean => value === 0 || (value >= 0.65 && value <= 0.95);
