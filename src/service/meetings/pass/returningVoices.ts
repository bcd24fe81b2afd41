import { matchSpeakerProfiles } from '../../speakers/matching/speakerProfileMatch.ts';

/**
 * Each recording of a note is diarized by itself. Answers, for every voice, its clusters in the order of the
 * recordings; two are one voice where a saved profile of the one would name the other.
 */
export function returningVoices(recordings: ReadonlyArray<ReadonlyMap<string, Float32Array>>): string[][] {
  const voices: Array<{ clusters: string[]; embedding: Float32Array }> = [];
  for (const fingerprints of recordings) {
    const heard = [...fingerprints].map(([speaker_id, embedding]) => ({ speaker_id, embedding }));
    const known = voices.map(({ embedding }, id) => ({ id, embedding, display_name: '', email: null }));
    const matches = matchSpeakerProfiles(heard, known).filter(({ confirmed }) => confirmed);
    for (const { speaker_id: cluster, embedding } of heard) {
      const match = matches.find(({ speakerId }) => speakerId === cluster);
      if (match) voices[match.profile.id]?.clusters.push(cluster);
      else voices.push({ clusters: [cluster], embedding });
    }
  }
  return voices.map(({ clusters }) => clusters);
}
