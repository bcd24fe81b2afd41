import type { SpeakerMapping } from '../../../shared/bridge/speakerRecords.ts';
import type { MappingState, SpeakerProfileRow } from '../../storage/speakers/speakers.ts';
import type { RecordedLine, SpeakerFields } from '../storedTranscript.ts';

/** One voice of another meeting that a correction changed. Stored as JSON. */
export interface SpeakerCorrectionItem {
  noteId: number;
  speakerId: string;
  /** "review": the old name was taken off, and the new one is only suggested. */
  action: 'switched' | 'review';
  before: { mapping: MappingState | null };
  after: { mapping: MappingState | null };
  segments: Array<RecordedLine & { before: SpeakerFields; after: SpeakerFields }>;
}

export interface ProfileVoiceSnapshot {
  /** Base64. */
  embedding: string;
  sample_count: number;
}

export const mappingState = (mapping: SpeakerMapping | null): MappingState | null =>
  mapping && {
    profile_id: mapping.profile_id,
    display_name: mapping.display_name,
    source: mapping.source ?? null,
    similarity: mapping.similarity ?? null,
    created_at: mapping.created_at ?? null,
  };

export const voiceSnapshot = ({ embedding, sample_count }: SpeakerProfileRow): ProfileVoiceSnapshot => ({
  embedding: Buffer.from(embedding).toString('base64'),
  sample_count,
});

export const voiceOfSnapshot = ({ embedding, sample_count }: ProfileVoiceSnapshot) => ({
  embedding: Buffer.from(embedding, 'base64'),
  sample_count,
});
