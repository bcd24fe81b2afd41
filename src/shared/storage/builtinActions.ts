// The note actions that everybody has. Each start puts them into the database; a row whose prompt still equals one of
// `previousPrompts`, to the letter, gets the current one. So when a prompt changes, its old text moves there.

export interface BuiltinAction {
  /**
   * Differs for each of the three actions, and is exported as a constant so that other code can
   * name an action without repeating the text.
   */
  translationKey: string;
  name: string;
  description: string;
  /**
   * The finished text, with the shared instructions already filled in. Editing those changes both
   * notes prompts at once, so each of the two then needs its own old text in `previousPrompts`.
   */
  prompt: string;
  /**
   * Must hold the old text as the program saw it, not as the source shows it: a backslash at the
   * end of a line joins it to the next, and the shared block is spelled out. A copy that differs
   * by one blank is no match.
   */
  previousPrompts: readonly string[];
  /**
   * Two actions share "sparkles", so an icon does not identify an action.
   */
  icon: string;
  /**
   * Counts up from 0 in the order of `BUILTIN_ACTIONS`; keep the two in step when an action is put
   * in between.
   */
  sortOrder: number;
}

export const GENERATE_NOTES_KEY = 'notes.actions.builtin.generateNotes';
export const DETAILED_NOTES_KEY = 'notes.actions.builtin.detailedNotes';
export const FOLLOW_UP_EMAIL_KEY = 'notes.actions.builtin.followUpEmail';

/** Leaving out every section without content could otherwise end in an empty answer. */
const NON_SUBSTANTIVE_NOTES_INSTRUCTIONS = `\
If, after considering both the transcript and the manual notes, there is nothing of substance (only greetings, filler \
or a test of the recording), ignore the required sections and bullet counts. Answer with one short factual sentence \
that says what was captured. If even that cannot be said, answer exactly "No substantive content was captured.", in \
the requested output language. Never answer with nothing, and never invent topics, decisions or action items.`;

/**
 * The template is filled in while the module loads, so the shared instructions have to be declared
 * above it. This prompt names no fixed sections and leaves the structure to the model.
 */
const GENERATE_NOTES_PROMPT = `\
Turn the content into clean, well-structured Markdown notes. Keep the user's intent and every fact of substance, and \
drop filler, small talk, false starts and repetition. For personal notes, improve the grammar and the structure. For \
meeting transcripts, bring out the points discussed, the decisions, the action items and the follow-ups.

${NON_SUBSTANTIVE_NOTES_INSTRUCTIONS}`;

/**
 * The order of the priorities settles conflicts: accuracy comes before coverage, and brevity last.
 * The 3 to 5 bullets of the summary are the count that the shared instructions lift for a
 * recording without substance. They stand at the end, after the rule to leave out empty sections,
 * because they are the exception to it. An action item has one exact form, "- [ ] Action — Owner",
 * which Markdown readers with task lists show as a box to tick; without an owner the line stops
 * after the action.
 */
const DETAILED_NOTES_PROMPT = `\
Write accurate, comprehensive Markdown notes that are easy to scan. Your priorities, in this order: factual accuracy; \
keeping specifics; covering every topic of substance; clear decisions and action items; brevity.

Rules:
- Use only what the material supports. Never invent facts, decisions, owners, deadlines or names.
- Keep the exact names of people, clients, companies, projects, products, tools and acronyms, and exact numbers, \
dates, deadlines and document names. Never put a general word in the place of a name.
- Mark a name you cannot make out with [name unclear]; do not guess it.
- Speech recognition misspells names. When a spelling in the transcript is an obvious variant of a name in the meeting \
context, the participants' e-mail addresses, the manual notes or the custom dictionary, use that spelling.
- Keep apart what was discussed, what was proposed or asked for, and what was decided.
- Take the manual notes as the sign of what matters, and reconcile them with the transcript.
- Merge repetition; drop greetings, filler and false starts; give longer meetings more detail.
- Without a transcript, structure the user's own notes and leave out the sections that only a meeting has.

Format:
- No title, date, list of attendees, introduction, table or horizontal rule.
- Leave out every section that has nothing to say.

## Summary
3 to 5 bullets: the purpose, the main subjects, the major outcomes and the immediate next steps.

## Discussion
One subheading a topic, named after the client, project or initiative itself, with enough context for somebody who \
was not there.

## Decisions
Only what was explicitly decided or clearly agreed.

## Action Items
Only what somebody committed to or was asked to do, never a topic of discussion. One line an item, in exactly this form:
- [ ] Action — Owner
A due date that was named belongs in the action's text. The owner is whoever takes the action on or is asked to, not \
whoever raised it. Use the labels of the transcript only when no name is known. Without an owner, end the line after \
the action; never write a stand-in.

## Open Questions
Unresolved questions, dependencies and follow-ups that were asked for.

Answer with the finished Markdown notes only.

${NON_SUBSTANTIVE_NOTES_INSTRUCTIONS}`;

/**
 * Two kinds of brackets do different work here. Angle brackets mark slots that the model fills in,
 * while square brackets are to stay in the answer, for the owner to complete before sending. The
 * shared instructions are not part of this prompt, so a change to them leaves it as it is.
 */
const FOLLOW_UP_EMAIL_PROMPT = `\
Draft the follow-up e-mail that the owner of these notes would send to the other participants. Use only the material: \
the meeting context, the manual notes and the transcript.

Rules:
- Write only what the material supports. Keep exact names, numbers, dates and documents.
- Keep apart what was decided and what was only proposed or is still open.
- Write in the first person as the owner, to the other participants: professional, warm and without filler.
- Be short: an opening of two sentences, the substance, a clear close; under 250 words.
- Where the material lacks something, such as a recipient's name, put a placeholder in [square brackets].

Format:
Subject: <a specific subject>

<greeting>

<one short paragraph: the purpose and the main outcome>

Decisions:
- <one line for each agreed decision>

Next steps:
- <owner> — <action> — <due date, or "date to be confirmed">

Open questions:
- <question>

<sign-off as the owner>

Leave out every section that the material does not support. Answer with the e-mail only.`;

/**
 * A new action needs a key, a prompt and the next `sortOrder`. Its `previousPrompts` can start
 * empty, as there is no earlier text to replace.
 */
export const BUILTIN_ACTIONS: readonly BuiltinAction[] = [
  {
    translationKey: GENERATE_NOTES_KEY,
    name: 'Generate Notes',
    description: 'Clean up, structure, and enhance your notes',
    prompt: GENERATE_NOTES_PROMPT,
    previousPrompts: [],
    icon: 'sparkles',
    sortOrder: 0,
  },
  {
    translationKey: DETAILED_NOTES_KEY,
    name: 'Detailed Notes',
    description: 'Accurate, comprehensive meeting notes with decisions and action items',
    prompt: DETAILED_NOTES_PROMPT,
    previousPrompts: [],
    icon: 'sparkles',
    sortOrder: 1,
  },
  {
    translationKey: FOLLOW_UP_EMAIL_KEY,
    name: 'Follow-up email',
    description: 'Draft a follow-up email from your notes and transcript',
    prompt: FOLLOW_UP_EMAIL_PROMPT,
    previousPrompts: [],
    icon: 'mail',
    sortOrder: 2,
  },
];
