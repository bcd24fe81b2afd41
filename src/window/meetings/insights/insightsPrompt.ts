import { attempt } from '../../../shared/attempt.ts';
import { formatTimecode } from '../../../shared/meetings/transcript/timeline.ts';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { shorten } from '../../../shared/meetings/view/index.ts';

export type InsightTurn = Pick<TranscriptTurn, 'start' | 'end' | 'text' | 'speakerKey'>;

const MAX_PROMPT_CHARS = 60_000;
const COMPRESSED_TURN_CHARS = 200;

const INSTRUCTIONS = `You read meeting transcripts and return structure for a transcript viewer.
Reply with strict JSON only: no prose, no code fences.

Shape:
{"chapters":[{"start":"mm:ss","title":"..."}],"actions":[{"at":"mm:ss","text":"...","owner":"Name or null"}],"questions":["..."]}

Chapters:
- 2 to 8 chapters; a short meeting may have 1 or 2. The first starts at "00:00".
- Start a new chapter only where the topic really changes, at the timestamp of the line where it changes.
- Titles are 2 to 6 words in sentence case, without a trailing period, and specific to what was discussed. Never generic titles such as "Introduction" or "Discussion".

Actions:
- Only explicit commitments or requests that someone made. Never infer tasks.
- Phrase each as an imperative, such as "Send the revised quote".
- "at" is the timestamp of the line where it was said.
- Give an owner only when the transcript says who will do it, else null.
- An empty list is fine.

Questions:
- 2 to 3 short questions a user might ask about this meeting, each under 40 characters.`;

/** The English name of the interface language; none where the instructions' own language will do. */
export function languageName(uiLanguage: string): string | undefined {
  if (!uiLanguage || uiLanguage === 'auto' || uiLanguage.startsWith('en')) return undefined;
  return attempt(() => new Intl.DisplayNames('en', { type: 'language' }).of(uiLanguage), undefined);
}

export function buildInsightsPrompt(
  turns: readonly InsightTurn[],
  nameOf: (speakerKey: string) => string,
  { meetingTitle, language }: { meetingTitle?: string; language?: string } = {},
): { system: string; user: string } {
  const linesOf = (most: number) =>
    turns
      .map(
        ({ start, speakerKey, text }) =>
          `[${formatTimecode(start)}] ${nameOf(speakerKey)}: ${shorten(text, most)}`,
      )
      .join('\n');
  const whole = linesOf(Infinity);
  const lines = whole.length > MAX_PROMPT_CHARS ? linesOf(COMPRESSED_TURN_CHARS) : whole;
  return {
    system: language
      ? `${INSTRUCTIONS}\n\nWrite titles, actions and questions in ${language}.`
      : INSTRUCTIONS,
    user: `${meetingTitle ? `Meeting: ${meetingTitle}\n\n` : ''}Transcript:\n${lines}`,
  };
}
