import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { personNamed } from '../../../shared/speakers/knownPeople.ts';
import { bridge } from '../../bridge/index.ts';
import { AS_RECORDING } from './noteTranscript.ts';

/** As if the user had named them now. Their voices must be saved first, so that the next meeting knows them. */
export async function nameToldVoices(
  { id, participants }: NoteItem,
  names: ReadonlyMap<string, string>,
): Promise<void> {
  if (names.size === 0) return;
  const profiles = await bridge.getSpeakerProfiles();
  for (const [speakerId, name] of names) {
    const { email, profileId } = personNamed(name, parseAttendeeList(participants), profiles);
    await bridge.setSpeakerMapping(id, speakerId, name, email, profileId, AS_RECORDING);
  }
}
