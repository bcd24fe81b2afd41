import type { Translate } from '../../translate.ts';
import { formatTimecode } from '../transcript/timeline.ts';
import { parseTranscriptSegments, type SpeakerMappings } from '../transcript/transcriptSegments.ts';
import { buildTurns, type TranscriptTurn } from '../transcript/transcriptTurns.ts';
import { buildSpeakerRoster } from './speakerRoster.ts';

export const formatTranscriptLine = (name: string, time: number, text: string): string =>
  `${name} [${formatTimecode(time)}]: ${text}`;

export const turnsToText = (
  turns: readonly TranscriptTurn[],
  nameOf: (speakerKey: string) => string,
): string =>
  turns
    .filter(({ text }) => text.trim())
    .map(({ speakerKey, start, text }) => formatTranscriptLine(nameOf(speakerKey), start, text))
    .join('\n\n');

/** With the names that the lines themselves carry, and those that `names` has. What is no list of lines comes back as it is. */
export function readableTranscript(
  stored: string | null | undefined,
  t: Translate,
  names: SpeakerMappings = {},
): string {
  const segments = parseTranscriptSegments(stored);
  if (segments.length === 0) return stored ?? '';
  const turns = buildTurns(segments, { mode: 'clean', speakerMappings: names });
  const roster = buildSpeakerRoster(segments, turns, names, t);
  return turnsToText(turns, (key) => roster.get(key)?.label ?? t('notes.speaker.them'));
}

/** At most so many characters, and a mark where more would follow. */
export const shorten = (text: string, most: number): string =>
  text.length > most ? `${text.slice(0, most).trimEnd()}…` : text;

export const firstSentence = (text: string): string => text.split(/(?<=[.!?…])\s/, 1)[0] ?? text;
