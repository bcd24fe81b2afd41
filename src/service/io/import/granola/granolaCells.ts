import {
  isEpochStamp,
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../../shared/meetings/transcript/segmentFields.ts';
import { spokenSeconds } from '../../../../shared/meetings/transcript/timeline.ts';
import { storedTimeOf } from '../importIdentity.ts';

const ISO_DATE =
  /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d):(\d\d)(?::(\d\d))?(?:\.\d+)?(?:Z|([+-]\d\d):?(\d\d))?)?$/;
const US_DATE = /^(\d\d?)\/(\d\d?)\/(\d{4})(?:,?\s+(\d\d?):(\d\d)(?::(\d\d))?(?:\s*([AP])M)?)?$/i;

/** As spreadsheets of many countries save it again. The day stands first. */
const DOTTED_DATE = /^(\d\d?)\.(\d\d?)\.(\d{4})(?:,?\s+(\d\d?):(\d\d)(?::(\d\d))?)?$/;

const LONGEST_SPEAKER_LABEL = 60;
const SPEAKER_NAME_MAX_WORDS = 4;
/** Of the lines, so many must name a speaker before a colon is taken for that. */
const SPEAKER_LINE_RATIO = 0.6;
const LONGEST_ATTENDEE = 1000;

function utc(...parts: Array<string | number | undefined>): number {
  const [year = 0, month = 1, day, hour, minute, second] = parts.map((part) => Number(part ?? 0));
  return Date.UTC(year, month - 1, day, hour, minute, second);
}

function fromIso([
  ,
  year,
  month,
  day,
  hour,
  minute,
  second = '00',
  zoneHours,
  zoneMinutes,
]: string[]): number {
  if (!zoneHours) return utc(year, month, day, hour, minute, second);
  return Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}${zoneHours}:${zoneMinutes}`);
}

/** The month stands first, unless only the day can. */
function fromSlashes([, first, next, year, written = '0', minute, second, half]: string[]): number {
  const [month, day] = Number(first) > 12 ? [Number(next), Number(first)] : [Number(first), Number(next)];
  if (month > 12 || day > 31) return Number.NaN;
  const hour = Number(written);
  const onTwelveHourClock = half && hour >= 1 && hour <= 12;
  return utc(
    year,
    month,
    day,
    onTwelveHourClock ? (hour % 12) + (/p/i.test(half) ? 12 : 0) : hour,
    minute,
    second,
  );
}

/** In the database's form; null for what is no date. */
export function normalizeDate(cell: string): string | null {
  const text = cell.trim();
  if (/^\d{10,13}$/.test(text)) return storedTimeOf(Number(text) * (text.length === 13 ? 1 : 1000));
  const [iso, slashes] = [ISO_DATE.exec(text), US_DATE.exec(text)];
  if (iso) return storedTimeOf(fromIso(iso));
  const [, day, month = '', year, ...time] = DOTTED_DATE.exec(text) ?? [];
  if (day) return storedTimeOf(Number(month) > 12 ? Number.NaN : utc(year, month, day, ...time));
  return storedTimeOf(slashes ? fromSlashes(slashes) : Date.parse(text));
}

function matchSpeakerLine(line: string): { speakerName: string; text: string } | null {
  const colon = line.indexOf(':');
  if (colon < 1 || colon > LONGEST_SPEAKER_LABEL) return null;
  const [speakerName, said] = [line.slice(0, colon).trim(), line.slice(colon + 1)];
  const text = said.trimStart();
  const isSpeech = text !== '' && text !== said && speakerName.split(/\s+/).length <= SPEAKER_NAME_MAX_WORDS;
  return isSpeech ? { speakerName, text } : null;
}

/** Whom the export names by their side only. Others are locked, as if the user had given the names. */
function speakerOf(speakerName: string): Partial<StoredTranscriptSegment> {
  if (/^(?:me|you)$/i.test(speakerName)) return { source: 'mic', speaker: YOU_SPEAKER_KEY };
  if (/^them$/i.test(speakerName)) return {};
  return { speakerName, speakerLocked: true, speakerLockSource: 'user' };
}

/** The export has no times: each line is taken to follow the one before it. */
export function parseTranscriptToSegments(cell: string, anchorMs: number): StoredTranscriptSegment[] {
  const lines = cell
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const spoken = lines.map(matchSpeakerLine);
  const names = spoken.flatMap((line) => line?.speakerName ?? []);
  const hasSpeakers = names.length / lines.length >= SPEAKER_LINE_RATIO && new Set(names).size >= 2;
  const segments: StoredTranscriptSegment[] = [];
  const unit = isEpochStamp(anchorMs) ? 1000 : 1;
  let timestamp = anchorMs;
  for (const [index, line] of lines.entries()) {
    const [said, last] = [hasSpeakers && spoken[index], segments.at(-1)];
    const text = said ? said.text : line;
    // Written onto it, as spreading one object into another takes thirty times as long
    if (said)
      segments.push(Object.assign({ text, source: 'system', timestamp }, speakerOf(said.speakerName)));
    else if (hasSpeakers && last) last.text += `\n${text}`;
    else segments.push({ text, source: 'system', timestamp });
    timestamp += Math.round(spokenSeconds(text) * unit * 1000) / 1000;
  }
  return segments;
}

function attendeeOf(piece: string): { displayName: string; email: string } | null {
  const named = /<([^\s<>]+)>$/.exec(piece);
  const email = named?.[1];
  if (email?.slice(1, -1).includes('@'))
    return { displayName: piece.slice(0, named?.index).trim() || email, email };
  const at = piece.indexOf('@', 1);
  const isAddress = at > 0 && !/\s/.test(piece) && piece.slice(at + 2, -1).includes('.');
  return isAddress ? { displayName: piece, email: piece } : null;
}

/** Somebody without an address is left out: all that reads participants counts on one. */
export const parseAttendees = (cell: string) =>
  cell
    .split(/[,;\n]/)
    .flatMap((piece) => (piece.length <= LONGEST_ATTENDEE && attendeeOf(piece.trim())) || []);
