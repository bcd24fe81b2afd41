// A note calls its user "you". A team's record is read by others, for whom that is somebody else, so there he has his name.
import { type Fields, isRecord, parseJson, textOf } from '../../../shared/looseJson.ts';
import {
  isTranscriptSpeakerLocked,
  type SpeakerLockFields,
  TEAMMATE_PREFIXES,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { summarySourceHash } from '../../../shared/notes/noteContentHash.ts';
import type { RecordCipher } from '../crypto/recordSealing.ts';
import type { Person } from './teamTrust.ts';

type Self = Pick<Person, 'userId' | 'name'>;

const { user: USER, microphone: MICROPHONE } = TEAMMATE_PREFIXES;

/** Changes the list that a field holds as text. Any other text stays as it is. */
function changeList(payload: Fields, field: string, change: (entries: Fields[]) => Fields[]): Fields {
  const stored = textOf(payload[field]);
  const list = stored.startsWith('[') ? parseJson(stored) : null;
  if (!Array.isArray(list) || !list.every(isRecord)) return payload;
  const entries = change(list);
  const isChanged = entries.length !== list.length || entries.some((entry, index) => entry !== list[index]);
  return isChanged ? { ...payload, [field]: JSON.stringify(entries) } : payload;
}

function changeNote(
  payload: Fields,
  line: (line: Fields) => Fields,
  people: (attendees: Fields[], hasSpoken: boolean) => Fields[],
): Fields {
  const spoken = changeList(payload, 'transcript', (lines) => lines.map(line));
  const changed = changeList(spoken, 'participants', (list) => people(list, spoken !== payload));
  const sourceOf = ({ content, transcript }: Fields) =>
    summarySourceHash(textOf(content), textOf(transcript));
  // A summary stays that of its transcript
  return payload.enhancedAtContentHash === sourceOf(payload)
    ? { ...changed, enhancedAtContentHash: sourceOf(changed) }
    : changed;
}

const isNamed = (line: Fields): boolean =>
  Boolean(line.speakerName) && isTranscriptSpeakerLocked(line as SpeakerLockFields);

/** As everybody may read it. */
const forTeam = (payload: Fields, { userId, name }: Self): Fields =>
  changeNote(
    payload,
    (line) => {
      const isUnheard = line.source === 'mic' && !line.speaker;
      if (!isUnheard && line.speaker !== YOU_SPEAKER_KEY) return line;
      const speaker = (isUnheard ? MICROPHONE : USER) + userId;
      return { ...line, speaker, ...(!isNamed(line) && { speakerName: name }) };
    },
    (attendees, hasSpoken) => {
      const isKnown = attendees.length === 0 || attendees.some(({ self, user }) => self === true || user);
      return isKnown || !hasSpoken
        ? attendees.map((entry) => (entry.self === true ? { ...entry, self: false, user: userId } : entry))
        : [...attendees, { email: null, displayName: name, responseStatus: null, self: false, user: userId }];
    },
  );

/** As its user has it on his own devices. */
const forSelf = (payload: Fields, { userId, name }: Self): Fields =>
  changeNote(
    payload,
    (line) => {
      if (line.speaker !== USER + userId && line.speaker !== MICROPHONE + userId) return line;
      const own: Record<string, unknown> = { ...line };
      if (line.speaker === USER + userId) own.speaker = YOU_SPEAKER_KEY;
      else delete own.speaker;
      // Somebody else's by a teammate's hand, unless they were given back
      if (isNamed(line) && line.speakerName !== name) return own;
      delete own.speakerName;
      // What a teammate's device takes any named voice for
      if (own.speakerStatus === 'confirmed') delete own.speakerStatus;
      return own;
    },
    (attendees) =>
      attendees
        // Uninvited, he has no address, and his own list goes without him
        .filter(({ user, email }) => user !== userId || email)
        .map((entry) => {
          const { user, ...attendee } = entry;
          return user === userId ? { ...attendee, self: true } : entry;
        }),
  );

/** Of a shared folder: what it seals is the team's, and what it opens this user's. */
export const cipherFor = (self: Self, cipher: RecordCipher): RecordCipher => ({
  ...cipher,
  seal: (rid, value) => cipher.seal(rid, forTeam(value as Fields, self)),
  open(rid, body) {
    const value = cipher.open(rid, body);
    return isRecord(value) ? forSelf(value, self) : value;
  },
});
