import { MAPPING_SOURCES } from '../../../shared/speakers/constants.ts';
import { cosineSimilarity } from '../../../shared/speakers/voiceVector.ts';
import type { Speakers } from '../../storage/speakers/speakers.ts';
import type { LiveSpeakerState } from '../live/liveClusters.ts';
import { applySpeakerName, type Transcript } from '../storedTranscript.ts';

const CARRY_OVER_SIMILARITY = 0.6;

/** Each final voice in turn takes the closest live one that is still free. */
function pairUp(state: LiveSpeakerState, fingerprints: ReadonlyMap<string, Float32Array>) {
  const free = new Map(Object.entries(state));
  return [...fingerprints].flatMap(([finalId, fingerprint]) => {
    const [best] = [...free]
      .map(([liveId, voice]) => ({
        ...voice,
        liveId,
        similarity: cosineSimilarity(fingerprint, Float32Array.from(voice.embedding)),
      }))
      .sort((a, b) => b.similarity - a.similarity);
    if (!best || best.similarity <= CARRY_OVER_SIMILARITY) return [];
    free.delete(best.liveId);
    return [{ ...best, finalId }];
  });
}

/** Carries the names given during a meeting over to its final speaker ids. Answers the ids that got a name so. */
export function reconcileLiveSpeakerState(
  speakers: Speakers,
  state: LiveSpeakerState,
  fingerprints: ReadonlyMap<string, Float32Array>,
  lines: Transcript,
): Set<string> {
  // Live and final ids look alike, so all is read before anything is removed, and removed before anything is written.
  const pairs = pairUp(state, fingerprints).map((pair) => {
    const mapping = pair.noteId === null ? null : speakers.getSpeakerMapping(pair.noteId, pair.liveId);
    return { ...pair, mapping, name: mapping?.display_name || pair.displayName };
  });
  for (const { mapping } of pairs)
    if (mapping) speakers.removeSpeakerMapping(mapping.note_id, mapping.speaker_id);
  for (const { finalId, noteId, profileId, mapping, name } of pairs) {
    applySpeakerName(lines, finalId, name);
    if (noteId === null || !name) continue;
    // The profile may have been merged away since.
    const profile = speakers.getProfile(mapping?.profile_id ?? profileId);
    speakers.setSpeakerMapping(
      noteId,
      finalId,
      profile?.id ?? null,
      name,
      mapping ?? { source: MAPPING_SOURCES.AUTO_PROFILE },
    );
  }
  return new Set(pairs.flatMap(({ finalId, name }) => (name ? [finalId] : [])));
}
