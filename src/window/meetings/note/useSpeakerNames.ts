import { useEffect, useEffectEvent, useState } from 'react';
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { SpeakerProfile } from '../../../shared/bridge/speakerRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { inBackground } from '../../inBackground.ts';

type Names = Readonly<Record<string, string>>;

export type SpeakerNames = ReturnType<typeof useSpeakerNames>;

const areSame = (one: Names, other: Names): boolean => JSON.stringify(one) === JSON.stringify(other);

/** The names of a note's voices, and every saved voice. Whoever rewrites the transcript may have changed both. */
export function useSpeakerNames(noteId: number, storedTranscript: string | null) {
  const [names, setNames] = useState<Names>({});
  const [profiles, setProfiles] = useState<SpeakerProfile[]>([]);
  const [profileIds, setProfileIds] = useState<Readonly<Record<string, number | null>>>({});
  /** Voices that the user has given the name of another one. */
  const [joined, setJoined] = useState<ReadonlySet<string>>(new Set());
  const [requests] = useState(() => new NewestRequest());

  async function read(): Promise<void> {
    const isNewest = requests.begin();
    const [mappings, saved] = await Promise.all([
      bridge.getSpeakerMappings(noteId),
      bridge.getSpeakerProfiles(),
    ]);
    if (!isNewest()) return;
    const stored = Object.fromEntries(
      mappings.map(({ speaker_id, display_name }) => [speaker_id, display_name]),
    );
    // New names have every turn built again
    setNames((shown) => (areSame(shown, stored) ? shown : stored));
    setProfiles(saved);
    setJoined(new Set(mappings.flatMap(({ joined: isJoined, speaker_id }) => (isJoined ? speaker_id : []))));
    setProfileIds(Object.fromEntries(mappings.map(({ speaker_id, profile_id }) => [speaker_id, profile_id])));
  }
  const readAgain = () => inBackground(read(), 'Failed to load the names of speakers', 'meeting');

  const readNow = useEffectEvent(readAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => readNow(), [storedTranscript]);

  /** Until they are read again. */
  function show(speakerIds: readonly string[], name: string): void {
    requests.begin();
    setNames((shown) => ({ ...shown, ...Object.fromEntries(speakerIds.map((id) => [id, name])) }));
  }
  return { names, profiles, profileIds, joined, show, readAgain };
}
