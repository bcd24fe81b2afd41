import type { SpeakerMappingSource } from '../bridge/speakerRecords.ts';

/** The most people that a meeting is taken to have, the user included. */
export const MAX_SPEAKER_COUNT = 8;
/** The user and one other. */
export const DEFAULT_EXPECTED_SPEAKER_COUNT = 2;

export const MAPPING_SOURCES = {
  USER: 'user',
  VOICES: 'voices',
  AUTO_PROFILE: 'auto-profile',
  AUTO_CALENDAR: 'auto-calendar',
} as const satisfies Record<string, SpeakerMappingSource>;

export const KNOWN_SOURCES: ReadonlySet<unknown> = new Set(Object.values(MAPPING_SOURCES));
