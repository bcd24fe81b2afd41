import type { SpeakerMapping, SpeakerMappingSource } from '../../../shared/bridge/speakerRecords.ts';
import { KNOWN_SOURCES, MAPPING_SOURCES } from '../../../shared/speakers/constants.ts';
import { isSpeakerLocked } from '../../../shared/speakers/speakerAssignmentPolicy.ts';
import { segmentsOf, type Transcript } from '../storedTranscript.ts';

/** Stands for a name that is older than the record of who picked it. Never stored. */
export const UNKNOWN_AUTO = 'auto-unknown';

export type NameSource = SpeakerMappingSource | typeof UNKNOWN_AUTO;

/** Only the user locks a line, so one locked line makes the name the user's, whatever its row says. */
export function mappingSource(mapping: SpeakerMapping, transcript: Transcript | null): NameSource {
  if (segmentsOf(transcript, mapping.speaker_id).some(isSpeakerLocked)) return MAPPING_SOURCES.USER;
  return mapping.source && KNOWN_SOURCES.has(mapping.source) ? mapping.source : UNKNOWN_AUTO;
}

export const isAutomaticSource = (source: NameSource): boolean =>
  source !== MAPPING_SOURCES.USER && source !== MAPPING_SOURCES.VOICES;
