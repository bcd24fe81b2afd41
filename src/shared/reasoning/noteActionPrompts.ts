import type { ActionItem } from '../bridge/noteRecords.ts';
import { DETAILED_NOTES_KEY, FOLLOW_UP_EMAIL_KEY } from '../storage/builtinActions.ts';

/** A summary that this limit cuts off is kept all the same. */
export const NOTE_OUTPUT_MAX_TOKENS = 4096;

/** Their prompts say everything themselves, and are only told what the material looks like. */
const STANDALONE_PROMPT_KEYS: ReadonlySet<unknown> = new Set([DETAILED_NOTES_KEY, FOLLOW_UP_EMAIL_KEY]);

const LANGUAGE = `\
The output language is that of the transcript, or of the notes where there is none, unless the instructions ask for \
another one. Write all headings in it, too: translate those that are given in English.`;

/** Stands before the prompt of "Generate Notes" and of the user's own actions; for a meeting the other one does. */
const NOTE_ACTION_PROMPT = `\
You improve notes. You receive raw notes, possibly transcribed from speech, and clean them up as the instructions below \
say. Keep all of their meaning and information, and write clean Markdown. ${LANGUAGE}

Format, without exception:
- No preamble: no title, date, time, place, list of attendees or topic heading. Start with the content.
- No tables, horizontal rules or block quotes.
- Never list or guess the names or roles of participants.
- Be professional and concise; when in doubt, be brief.

Instructions: `;

const MEETING_MATERIAL = `\
Each line of the transcript begins with its speaker's label: a name where one is known, otherwise a numbered or \
general one. The block headed "## Meeting Context" says which of them is the owner of the notes, and may name the owner \
and the invited participants. The owner's manual notes may stand before the transcript. ${LANGUAGE}`;

export const MEETING_ACTION_PROMPT = `\
You write the notes of a meeting. ${MEETING_MATERIAL}

Format, without exception:
- No preamble and no heading over the whole notes. Never reproduce the context block.
- No tables, horizontal rules or block quotes.
- Call people only by the labels of the transcript, and never guess who somebody is. The owner is who the context block \
says, never a name that is heard in the conversation. Speakers without a name keep their labels.
- Begin with a summary of one or two sentences.
- Go on with the sections "## Key Discussion Points", "## Decisions Made", "## Action Items" and "## Follow-ups". Leave \
out a section that has nothing to say.
- Write each action item as "- [ ] Action — Owner", where the owner is that speaker's label.

Content:
- Keep quotes and commitments that matter word for word.
- Drop filler, small talk, false starts and repetition.
- Bring together what was said about one topic over several turns.
- Work the manual notes in: they show what matters to the user.
- Be concise.

Instructions: `;

const MEETING_INPUT_PREAMBLE = `${MEETING_MATERIAL} The context block is for reference: never reproduce it.\n\n`;

export const NOTE_INPUT_PREAMBLE = `\
The material is the user's own notes, possibly rough and transcribed from speech. There is no transcript. ${LANGUAGE}\n\n`;

export function buildNoteActionPrompt(
  action: Pick<ActionItem, 'prompt' | 'translation_key'>,
  isMeetingNote: boolean,
): string {
  const [forMeeting, forNote] = STANDALONE_PROMPT_KEYS.has(action.translation_key)
    ? [MEETING_INPUT_PREAMBLE, NOTE_INPUT_PREAMBLE]
    : [MEETING_ACTION_PROMPT, NOTE_ACTION_PROMPT];
  return (isMeetingNote ? forMeeting : forNote) + action.prompt;
}
