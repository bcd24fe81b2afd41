// Reads what a model answered. An entry that is no good is dropped, and never spoils the others.
import type { MeetingAction, MeetingChapter, MeetingInsights } from '../../../shared/bridge/noteRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { type Fields, fieldsOf, listOf, parseJson, recordsOf, textOf } from '../../../shared/looseJson.ts';
import { fnv1a } from './fingerprint.ts';
import type { InsightTurn } from './insightsPrompt.ts';

type Turns = readonly Pick<InsightTurn, 'start' | 'end'>[];

const MAX_CHAPTERS = 8;
const MAX_ACTIONS = 20;
const MAX_QUESTIONS = 3;
const MAX_TITLE_CHARS = 80;
const MAX_ACTION_CHARS = 300;
const MAX_QUESTION_CHARS = 120;
const NOBODY = /^(?:null|none|n\/a|unknown|undefined)$/i;

function extractJson(reply: unknown): Fields {
  const text = textOf(reply).replace(/```(?:json)?/gi, '');
  return fieldsOf(parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)));
}

/** Too long a text is dropped: cut, it might say something else. */
function cleanString(value: unknown, most: number): string {
  const text = textOf(value).replace(/\s+/g, ' ').trim();
  return text.length > most ? '' : text;
}

function cleanOwner(value: unknown): string {
  const owner = cleanString(value, MAX_TITLE_CHARS);
  return NOBODY.test(owner) ? '' : owner;
}

export function parseClock(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) && value >= 0 ? value : null;
  const text = textOf(value)
    .trim()
    .replace(/^\[|\]$/g, '');
  if (/^\d+(?:\.\d+)?$/.test(text)) return Number(text);
  const [, hours, minutes, seconds] = /^(?:(\d+):)?(\d{1,3}):(\d{1,2})$/.exec(text) ?? [];
  if (!seconds || Number(seconds) >= 60 || (hours && Number(minutes) >= 60)) return null;
  return Number(hours ?? 0) * 3600 + Number(minutes) * 60 + Number(seconds);
}

/** The start as the prompt showed it. */
const shownStart = ({ start }: Turns[number]): number => Math.floor(start);

/** Where the time lies before every turn, the first. */
const turnAtOrBefore = (turns: Turns, time: number): Turns[number] | undefined =>
  turns.findLast((turn) => shownStart(turn) <= time) ?? turns[0];

/** A turn that begins at the very clock is meant, also where the one before it ends only then. */
const turnOfSaying = (turns: Turns, time: number): Turns[number] | undefined =>
  turns.find((turn) => shownStart(turn) === time) ??
  turns.find((turn) => shownStart(turn) <= time && time <= turn.end) ??
  turnAtOrBefore(turns, time);

const firstOfEach = <Item>(items: Item[], keyOf: (item: Item) => unknown): Item[] =>
  [...groupBy(items, keyOf).values()].flatMap((same) => same.slice(0, 1));

const byStart = (one: { start: number }, other: { start: number }) => one.start - other.start;

function parseChapters(entries: unknown, turns: Turns): MeetingChapter[] {
  const chapters = recordsOf(entries).flatMap((entry) => {
    const title = cleanString(entry.title, MAX_TITLE_CHARS)
      .replace(/[.。]+$/, '')
      .trim();
    const time = parseClock(entry.start);
    return title && time !== null ? { start: turnAtOrBefore(turns, time)?.start ?? 0, title } : [];
  });
  return firstOfEach(chapters, ({ start }) => start)
    .sort(byStart)
    .slice(0, MAX_CHAPTERS)
    .map((chapter, index) => (index === 0 ? { ...chapter, start: turns[0]?.start ?? 0 } : chapter));
}

function parseActions(entries: unknown, turns: Turns): MeetingAction[] {
  const actions = recordsOf(entries).flatMap((entry) => {
    const text = cleanString(entry.text, MAX_ACTION_CHARS);
    const time = parseClock(entry.at ?? entry.start);
    if (!text || time === null) return [];
    const start = turnOfSaying(turns, time)?.start ?? 0;
    const owner = cleanOwner(entry.owner);
    // The same action keeps its id, and so its tick, when the insights are made again
    return { id: `action-${fnv1a(`${text}|${start}`)}`, start, text, ...(owner && { owner }) };
  });
  return firstOfEach(actions, ({ id }) => id)
    .slice(0, MAX_ACTIONS)
    .sort(byStart);
}

function parseQuestions(entries: unknown): string[] {
  const questions = listOf(entries).flatMap((entry) => cleanString(entry, MAX_QUESTION_CHARS) || []);
  return firstOfEach(questions, (question) => question.toLowerCase()).slice(0, MAX_QUESTIONS);
}

/** Every time is the start of a real turn. Null when nothing usable came back. */
export function parseInsightsResponse(
  reply: unknown,
  turns: Turns,
): Pick<MeetingInsights, 'chapters' | 'actions' | 'questions'> | null {
  if (turns.length === 0) return null;
  const { chapters, actions, questions } = extractJson(reply);
  const found = {
    chapters: parseChapters(chapters, turns),
    actions: parseActions(actions, turns),
    questions: parseQuestions(questions),
  };
  return Object.values(found).some((list) => list.length > 0) ? found : null;
}
