import type { LabelRowSpeaker } from '../../shared/bridge/labelRecords.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { textOf } from '../../shared/looseJson.ts';
import {
  isTranscriptSpeakerLocked,
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../shared/meetings/transcript/segmentFields.ts';
import { toTimeline } from '../../shared/meetings/transcript/timeline.ts';
import { continuesTurn, isYouSegment } from '../../shared/meetings/transcript/transcriptTurns.ts';
import { turnsSpanSeconds } from '../../shared/meetings/view/meetingTimes.ts';
import { speakerNumber } from '../../shared/meetings/view/speakerRoster.ts';
import { sumOf } from '../../shared/sumOf.ts';
import { clip, openingOf, parseSegments } from './previews.ts';

/** As the transcript tells voices apart. The user's names for them are applied later, so a new name shows at once. */
export interface Voice {
  key: string;
  speaker: string | null;
  seconds: number;
  /** The name that the user fixed on its lines. */
  locked: string | null;
  /** The name that its lines carry most often. */
  name: string | null;
}

export interface TranscriptAnalysis {
  /** In the order in which they first speak. */
  voices: Voice[];
  spanSeconds: number;
  opening: string;
}

export interface SpeakerMappingRow {
  speaker_id: string;
  display_name: string | null;
  profile_id: number | null;
  email: string | null;
}

export interface NoteSpeaker extends LabelRowSpeaker {
  seconds: number;
}

const OPENING_CHARS = 200;
const UNPLACED_SPEAKER = 'remote_unknown';

const nameOn = ({ speakerName, speakerIsPlaceholder }: StoredTranscriptSegment): string =>
  speakerIsPlaceholder === true ? '' : textOf(speakerName).trim();

function voiceKeyOf(line: StoredTranscriptSegment): string {
  if (isYouSegment(line)) return YOU_SPEAKER_KEY;
  if (nameOn(line) && isTranscriptSpeakerLocked(line)) return `lock:${nameOn(line).toLowerCase()}`;
  return line.speaker ? `id:${line.speaker}` : 'src:system';
}

/** The first to reach the highest count. */
function mostFrequent(names: readonly string[]): string | null {
  const counts = new Map<string, number>();
  let best: { name: string; count: number } | undefined;
  for (const name of names) {
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    if (count > (best?.count ?? 0)) best = { name, count };
  }
  return best?.name ?? null;
}

/** Talk time runs from a turn's first word to its last, its pauses included. */
function turnsOf(lines: ReadonlyArray<StoredTranscriptSegment & { start: number; end: number }>) {
  const turns: Array<{ speakerKey: string; start: number; end: number }> = [];
  for (const line of lines) {
    const [last, speakerKey] = [turns.at(-1), voiceKeyOf(line)];
    if (last && continuesTurn(last, speakerKey, line)) last.end = Math.max(last.end, line.end);
    else turns.push({ speakerKey, start: line.start, end: line.end });
  }
  return groupBy(turns, ({ speakerKey }) => speakerKey);
}

export function analyzeTranscript(stored: string | null | undefined): TranscriptAnalysis {
  const segments = parseSegments(stored);
  return segments
    ? analyzeVoices(segments)
    : { voices: [], spanSeconds: 0, opening: clip(stored, OPENING_CHARS) };
}

export function analyzeVoices(segments: readonly StoredTranscriptSegment[]): TranscriptAnalysis {
  const timeline = toTimeline(segments);
  const spoken = timeline.filter(({ text }) => text);
  const turns = turnsOf(spoken);
  const voices = [...groupBy(spoken, voiceKeyOf)].map(([key, lines]): Voice => {
    const isDiarized = key.startsWith('id:');
    const names = lines.map(nameOn).filter(Boolean);
    return {
      key,
      speaker: isDiarized ? key.slice('id:'.length) : null,
      seconds: sumOf(turns.get(key) ?? [], ({ start, end }) => end - start),
      locked: key.startsWith('lock:') ? (names[0] ?? null) : null,
      name: isDiarized ? mostFrequent(names) : null,
    };
  });
  // The microphone can start before the track that the times count from
  const origin = Math.min(0, timeline[0]?.start ?? 0);
  const spanSeconds = turnsSpanSeconds([{ start: origin, end: origin }, ...timeline]);
  return { voices, spanSeconds, opening: openingOf(spoken, OPENING_CHARS) };
}

function nameVoice(voice: Voice, mapping: SpeakerMappingRow | undefined): NoteSpeaker {
  const name = voice.locked ?? mapping?.display_name?.trim() ?? voice.name;
  const profileId = mapping?.profile_id ?? null;
  const isNumbered = !name && voice.speaker !== UNPLACED_SPEAKER;
  return {
    key: name ? `name:${name.toLowerCase()}` : voice.key,
    name,
    you: voice.key === YOU_SPEAKER_KEY,
    number: isNumbered && voice.speaker ? speakerNumber(voice.speaker) : null,
    profileId,
    email: (profileId !== null && mapping?.email?.trim()) || null,
    seconds: voice.seconds,
    share: 0,
  };
}

/** Largest share first. Voices that were given one name are one speaker. */
export function speakersOf(
  { voices }: Pick<TranscriptAnalysis, 'voices'>,
  mappings: readonly SpeakerMappingRow[] = [],
): NoteSpeaker[] {
  const byId = new Map<string | null, SpeakerMappingRow>(
    mappings.filter((row) => row.display_name?.trim()).map((row) => [row.speaker_id, row]),
  );
  const total = sumOf(voices, ({ seconds }) => seconds);
  const named = voices.map((voice) => nameVoice(voice, byId.get(voice.speaker)));
  return [...groupBy(named, ({ key }) => key).values()]
    .map((same) => {
      const first = same.reduce((earliest) => earliest);
      const { profileId, email } = same.find((speaker) => speaker.profileId !== null) ?? first;
      const seconds = sumOf(same, (speaker) => speaker.seconds);
      return {
        ...first,
        profileId,
        email,
        seconds: Math.round(seconds),
        share: total > 0 ? seconds / total : 0,
      };
    })
    .sort((a, b) => b.share - a.share || String(a.name).localeCompare(String(b.name)));
}
