/*
 * Lets the model search, read, create and change notes and list folders, by tools built around one
 * bridge. What search and get hand out is recorded in the shared `reading`: the texts of notes,
 * and whether words of somebody else were among them. Create and update judge by that record
 * whether the user has to be asked, so all tools of a conversation need the same `reading` object.
 * A write first looks up the folder, then asks, then makes a folder that is lacking, and saves
 * last, so that a declined question leaves nothing behind.
 */
import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { FolderItem, FoundNote, NoteItem, NoteUpdates } from '../../../shared/bridge/noteRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import { textOf } from '../../../shared/looseJson.ts';
import { buildMeetingContext, meetingIdentityOf } from '../../../shared/meetings/llmTranscript.ts';
import { readableTranscript } from '../../../shared/meetings/view/readableTranscript.ts';
import { placeholderTitles } from '../../../shared/notes/autoNoteTitle.ts';
import { localMoment } from '../../../shared/notes/localMoment.ts';
import { nameOfNote } from '../../../shared/notes/noteName.ts';
import { hasTranscript } from '../../../shared/notes/noteWhen.ts';
import { i18n } from '../../settings/i18n.ts';
import {
  type AgentTool,
  type AgentToolResult,
  answering,
  declined,
  described,
  failed,
  failedWith,
  type Proposal,
  parameters,
  type Reading,
  shown,
  succeeded,
} from './agentTool.ts';
import { authorOf } from './ownOrders.ts';
import { describeChange } from './textChange.ts';

/**
 * The tools take this slice and not the whole bridge, so what they can reach is listed here. A
 * call of a further method does not compile until its name is added.
 */
export type NotesBridge = Pick<
  Bridge,
  | 'semanticSearchNotes'
  | 'searchNotes'
  | 'getNotes'
  | 'getTranscriptions'
  | 'searchTranscriptions'
  | 'getSpeakerMappings'
  | 'getNote'
  | 'getRecordedNoteId'
  | 'saveNote'
  | 'updateNote'
  | 'getFolders'
  | 'createFolder'
>;

/**
 * Taken whenever `limit` is no number, so also for the text "10".
 */
const DEFAULT_HITS = 5;
/** A model may ask for a thousand, which it could not read. */
const MOST_HITS = 20;
/**
 * Counted apart from the limit for notes: a search with limit 5 may return 5 notes and 3
 * dictations.
 */
const DICTATION_HITS = 3;
/**
 * Cuts the text of a note that came without a passage. A passage that the search has found is
 * handed on at its own length.
 */
const PREVIEW_CHARACTERS = 500;
/** An hour of talk has sixty thousand, which few models take beside all else. */
const PART_CHARACTERS = 12_000;

/**
 * Goes into the descriptions of both get_note and update_note, as neither can do anything without
 * an ID.
 */
const FIND_ID = "Take the note's ID from the context where that gives it; otherwise use search_notes first.";
const REUSE_FOLDERS =
  'To file it, use list_folders first and reuse the folder whose name fits the topic, even when the user named none; be tolerant of case, plurals and typos, and give a new folder name only when none fits.';
/**
 * The promise holds because both writing tools fall back to `makeFolder` when `folderNamed` finds
 * nothing.
 */
const FOLDER = described('string', 'Name of the folder for it. Created automatically if it does not exist.');

type WrittenTexts = Pick<NoteItem, 'content' | 'enhanced_content'>;

/** The model reads the summary where there is one, so that is what it writes back, and never over the user's own notes. */
const shownFieldOf = (note: WrittenTexts) => (note.enhanced_content ? 'enhanced_content' : 'content');
/**
 * A text that is null comes out as an empty string, so callers can compare and cut it without a
 * check.
 */
const shownTextOf = (note: WrittenTexts): string => note[shownFieldOf(note)] ?? '';

/**
 * Picks the same field as `shownFieldOf`, so the text replaced is the one that was read. A note
 * with a summary gives { enhanced_content: content }, and its `content` stays as it is.
 */
const written = (note: WrittenTexts, content: string) => ({ [shownFieldOf(note)]: content });

/** `content` is what `update_note` writes. */
export const writtenTextsOf = (note: WrittenTexts) => ({
  content: shownTextOf(note),
  ...(note.enhanced_content && note.content && { own_notes: note.content }),
});

/** A call that nobody has summed up has its transcript alone. */
export const passageOf = (note: FoundNote): string =>
  note.passage ??
  (shownTextOf(note) || readableTranscript(note.transcript, i18n.t)).slice(0, PREVIEW_CHARACTERS);

/**
 * Stands before every read or change by ID. A note that is in the bin counts as missing, so the
 * model can neither read nor change it.
 */
async function liveNote(bridge: NotesBridge, id: unknown): Promise<NoteItem | null> {
  // The model may send the ID as a text: "12" becomes 12.
  const note = await bridge.getNote(Number(id));
  return note?.deleted_at ? null : note;
}
/**
 * Repeats the ID as the model gave it, before any conversion, so that it can see what it asked
 * for.
 */
const notFound = (id: unknown) => failed('noteNotFound', { id: String(id) });

/**
 * `isNew` is set by `makeFolder` alone and picks the line that tells the user of a new folder.
 */
type Folder = Pick<FolderItem, 'id' | 'name' | 'shared_space_id'> & { isNew?: boolean };

/** In any space. */
const folderNamed = async (bridge: NotesBridge, name: string): Promise<Folder | undefined> =>
  (await bridge.getFolders()).find((folder) => folder.name.toLowerCase() === name.trim().toLowerCase());

/** In the private space. */
async function makeFolder(bridge: NotesBridge, givenName: string): Promise<Folder | AgentToolResult> {
  const name = givenName.trim();
  // A name of blanks is not empty for the callers' check `folderName ?`, and is stopped here after
  // trimming.
  if (!name) return failed('emptyFolderName');
  const { success, folder, error } = await bridge.createFolder(name);
  if (success && folder) return { ...folder, isNew: true };
  // Somebody else may have made it meanwhile.
  const made = await folderNamed(bridge, name);
  // A folder found on this second look has no `isNew`, so the user is told of an ordinary folder.
  // Otherwise the bridge's own error goes before the translated one.
  return made ?? failedWith((say) => error || say('createFolderFailed', { name }));
}

/**
 * Content and transcript may be absent, so that hits of a search can be recorded as well as whole
 * notes.
 */
export type ReadNote = Pick<NoteItem, 'id' | 'folder_id' | 'note_type'> &
  Partial<Pick<NoteItem, 'content' | 'transcript'>>;

/** Notes that are handed to the model. Those of a team, a call or a file may hold orders of somebody else. */
export async function noteReading(
  reading: Reading,
  bridge: Pick<Bridge, 'getFolders'>,
  notes: readonly ReadNote[],
): Promise<void> {
  // Without notes nothing was read, so `hasNotes` must not be set.
  if (notes.length === 0) return;
  reading.hasNotes = true;
  // A note that comes without its content is left out, or it would replace a text recorded earlier
  // by undefined.
  const texts = notes.flatMap(({ id, content }) => (content === undefined ? [] : [[id, content]]));
  reading.noteTexts = { ...reading.noteTexts, ...Object.fromEntries(texts) };
  // Once set, the mark stays for this `reading`, since the model cannot forget what it has read.
  // That also saves the request for the folders.
  if (reading.hasOthersWords) return;
  const shared = (await bridge.getFolders()).filter((folder) => folder.shared_space_id).map(({ id }) => id);
  // One such note is enough. A personal note in a private folder still counts when it has a
  // transcript, as others may be speaking in it.
  reading.hasOthersWords = notes.some(
    ({ folder_id, note_type, transcript }) =>
      Boolean(transcript) || note_type !== 'personal' || shared.includes(folder_id ?? 0),
  );
}

/**
 * Makes " Buy milk " and "buy milk" equal when a dictation is compared with the question.
 */
const plain = (text: string) => text.trim().toLowerCase();

/** Not the question itself, which may have been dictated, too. */
async function findDictations(bridge: NotesBridge, query: string, { question = '' }: Reading) {
  // Twice as many as are returned, since the filter may drop some: of 6 found, 3 can go and 3 are
  // still left.
  const most = 2 * DICTATION_HITS;
  const found = await (query ? bridge.searchTranscriptions(query, most) : bridge.getTranscriptions(most));
  return found
    .filter(({ text }) => text && plain(text) !== plain(question))
    .slice(0, DICTATION_HITS)
    .map(({ timestamp, text }) => ({ date: localMoment(timestamp), type: 'dictation', content: text }));
}

/** Cut between two speakers. */
function partsOf(transcript: string): string[] {
  // Starts with one empty part, so the result has at least one entry and `transcriptPart` can
  // always clamp to 1.
  const parts = [''];
  for (const turn of transcript.split('\n\n')) {
    const last = parts.length - 1;
    // Turns of 7,000, 4,000 and 3,000 characters make two parts: the first two fit together, the
    // third would pass 12,000 and opens the next. A part that is still empty takes any turn, so a
    // single turn above the limit stays whole and there is no endless splitting.
    if (parts[last] && `${parts[last]}${turn}`.length > PART_CHARACTERS) parts.push(turn);
    else parts[last] += `${parts[last] && '\n\n'}${turn}`;
  }
  return parts;
}

async function transcriptPart(bridge: NotesBridge, { id, transcript }: NoteItem, wanted: unknown) {
  // An empty object adds no keys when it is spread into the answer, so a note without a recording
  // shows no part numbers.
  if (!transcript) return {};
  const speakers = await bridge.getSpeakerMappings(id);
  const names = Object.fromEntries(speakers.map((speaker) => [speaker.speaker_id, speaker.display_name]));
  // Names are put in before the cut, because they change the length and thereby where the parts
  // end.
  const parts = partsOf(readableTranscript(transcript, i18n.t, names));
  // Parts count from 1. With three parts, a missing or unreadable number gives 1, and 9 gives 3;
  // the answer names the part really returned and how many there are.
  const part = clamp(Number(wanted) || 1, 1, parts.length);
  return { transcript: parts[part - 1], transcript_part: part, transcript_parts: parts.length };
}

/** All of the note that a reader finds in its folder. */
export const wholeTextOf = ({ enhanced_content, content, transcript }: NoteItem): string =>
  [enhanced_content, content, readableTranscript(transcript, i18n.t)].filter(Boolean).join('\n\n');

/** As the lists have it, by which the user knows it. */
export const nameOf = ({ title, content }: Pick<NoteItem, 'title' | 'content'>): string =>
  nameOfNote(title, content, placeholderTitles(i18n.t));

/**
 * Written as a type guard so that `filter` also takes null out of the type.
 */
const isNote = (note: NoteItem | null): note is NoteItem => note !== null;

/** What the user has written and recorded last. */
async function newestNotes(bridge: NotesBridge, most: number, scope?: ContainerScope | null) {
  const rows = await bridge.getNotes(null, most, scope?.folderId ?? null, scope?.spaceId ?? null);
  // The rows serve for their IDs and their order, which `Promise.all` keeps. A note that cannot be
  // fetched is dropped, so fewer than `most` may come back.
  return (await Promise.all(rows.map(({ id }) => bridge.getNote(id)))).filter(isNote);
}

export const searchNotesTool = (
  bridge: NotesBridge,
  reading: Reading,
  scope?: ContainerScope | null,
): AgentTool => ({
  name: 'search_notes',
  bringsOthersWords: 'in notes',
  description: `Search ${scope ? 'the notes in the folder the user is currently viewing' : "the user's notes and dictations"}, transcripts of meetings included, by meaning and by words, before you answer from memory. Returns the title and date of each match, and the passage that was found. Without a query it returns the newest.`,
  plainly:
    "Find the user's notes, meetings and dictations by what they are about. Without a query it lists the newest.",
  parameters: parameters({
    query: described('string', 'What to search for. Leave it out for the newest notes'),
    limit: described('number', 'Maximum number of results to return (default 5)'),
  }),
  execute: answering('searchFailed', async ({ query: given, limit }) => {
    const query = textOf(given).trim();
    // A limit of 1000 becomes 20, and 0 becomes 1.
    const most = typeof limit === 'number' ? clamp(limit, 1, MOST_HITS) : DEFAULT_HITS;
    const search = [query, most, scope?.spaceId ?? null, scope?.folderId ?? null] as const;
    // Null means that there was no query or that the search by meaning failed; the catch keeps
    // such a failure from ending the whole call. An empty list is an answer and does not lead to
    // the search by words.
    const byMeaning = query ? await bridge.semanticSearchNotes(...search).catch(() => null) : null;
    // A function, so that the second request is made only when the first gave null.
    const byWords = () => (query ? bridge.searchNotes(...search) : newestNotes(bridge, most, scope));
    const found: readonly FoundNote[] = byMeaning ?? (await byWords());
    // Has to come before the answer, since create_note and update_note later decide by this
    // record.
    await noteReading(reading, bridge, found);
    const hits = found.map((note) => ({
      id: note.id,
      title: nameOf(note),
      date: localMoment(note.created_at),
      type: note.note_type,
      content: passageOf(note),
    }));
    // A search within a folder or space leaves dictations out.
    const spoken = scope ? [] : await findDictations(bridge, query, reading);
    if (!query) return succeeded([...hits, ...spoken], shown('newestNotes'));
    // Still a success, and it may carry dictations although no note matched.
    if (hits.length === 0) return succeeded(spoken, shown('noNotes', { query }));
    return succeeded(
      [...hits, ...spoken],
      shown(byMeaning ? 'foundNotesByMeaning' : 'foundNotes', { count: hits.length, query }),
    );
  }),
});

export const getNoteTool = (bridge: NotesBridge, reading: Reading): AgentTool => ({
  name: 'get_note',
  bringsOthersWords: 'in notes',
  description: `Read all of a note, and what was said in its meeting. Where the content is a summary, own_notes holds what the user wrote. A long transcript comes in parts. ${FIND_ID}`,
  plainly: 'Read a note by its id.',
  parameters: parameters(
    {
      id: described('number', 'The note ID to retrieve'),
      transcript_part: described('number', 'Which part of a long transcript to read (default 1)'),
    },
    'id',
  ),
  execute: answering('getNoteFailed', async (input) => {
    const note = await liveNote(bridge, input.id);
    if (!note) return notFound(input.id);
    await noteReading(reading, bridge, [note]);
    const { id, note_type: type, folder_id } = note;
    const title = nameOf(note);
    // `people` becomes undefined when there is nothing to tell, so that no empty text stands for
    // the participants. The transcript comes last and brings its own keys.
    const data = {
      ...{ id, title, ...writtenTextsOf(note), type, folder_id },
      created_at: localMoment(note.created_at),
      updated_at: localMoment(note.updated_at),
      people:
        buildMeetingContext(meetingIdentityOf(note.participants), hasTranscript(note), i18n.t) || undefined,
      ...(await transcriptPart(bridge, note, input.transcript_part)),
    };
    return succeeded(data, shown('gotNote', { title }));
  }),
});

export const createNoteTool = (bridge: NotesBridge, reading: Reading): AgentTool => ({
  name: 'create_note',
  bringsOthersWords: 'never',
  acts: true,
  description: `Create a note, when the user asks you to create, write or draft one. ${REUSE_FOLDERS}`,
  plainly: 'Write a new note.',
  parameters: parameters(
    {
      title: described('string', 'The title of the note'),
      content: described('string', 'The content of the note'),
      folder: FOLDER,
    },
    'title',
    'content',
  ),
  execute: answering('createNoteFailed', async (input, askUser) => {
    const [title, content, folderName] = [textOf(input.title), textOf(input.content), textOf(input.folder)];
    const existing = await folderNamed(bridge, folderName);
    // Title and content are judged together, and the user is shown the very text that was judged.
    const details = `${title}\n\n${content}`;
    // Writing into a shared folder always asks, whoever worded the note. A folder that does not
    // exist yet is not shared, as `makeFolder` makes it in the private space.
    const isShared = Boolean(existing?.shared_space_id);
    // Later it would be read as a note of the user's own
    if (isShared || (reading.hasOthersWords && authorOf(details, reading) === 'others')) {
      const question = isShared ? shown('askShare', { folder: existing?.name }) : shown('askCreate');
      if (!(await askUser({ question, details }))) return declined();
    }
    // Only after the question, or a refusal would leave an empty folder.
    const folder = existing ?? (folderName ? await makeFolder(bridge, folderName) : null);
    // `makeFolder` returns either a folder or a failed answer; the key `success` tells them apart.
    if (folder && 'success' in folder) return folder;
    const folderId = folder?.id ?? null;
    const { success, note } = await bridge.saveNote(title, content, 'personal', null, null, folderId);
    if (!success || !note) return failed('createNoteFailed');
    return succeeded(
      { id: note.id, title: note.title, folder_id: folderId },
      shown(folder?.isNew ? 'createdNoteInNewFolder' : 'createdNote', { title, folder: folder?.name }),
    );
  }),
});

/**
 * `existing` is undefined both when no folder was asked for and when none has that name;
 * `folderName` tells which.
 */
interface Change {
  note: NoteItem;
  title: string;
  content: string;
  folderName: string;
  /** Of that name. */
  existing: Folder | undefined;
}

/** Null where the user has said what is new. */
async function proposalFor(bridge: NotesBridge, reading: Reading, change: Change): Promise<Proposal | null> {
  const { note, title, content, folderName, existing } = change;
  const lies = (await bridge.getFolders()).find(({ id }) => id === note.folder_id);
  // The folder it goes to comes before the one it lies in, so a move between two shared folders
  // asks about the new one.
  const shared = [existing, lies].find((folder) => folder?.shared_space_id);
  const before = shownTextOf(note);
  // One verdict for each thing that changes. Title and content are measured against what they may
  // draw on, so a title taken from the note's own text is not held to be somebody else's. Empty
  // fields drop out.
  const authors = [
    content && authorOf(content, reading, { before }),
    title && authorOf(title, reading, { known: `${note.title}\n${before}` }),
    folderName && authorOf(folderName, reading),
  ].filter(Boolean);
  const mayBeWish = !shared && !authors.includes('others');
  // Without content, and with nothing read of anybody else, a new title or a move goes through
  // unasked, even if the model thought of it.
  const isHarmless = !content && !reading.hasOthersWords;
  if (mayBeWish && (isHarmless || authors.every((author) => author === 'user'))) return null;
  // Tells a note that enters the shared folder from one that lies there already. If neither folder
  // is shared, both sides are undefined and equal, which is why `shared` is tested again below.
  const isNewThere = shared === existing && existing?.id !== note.folder_id;
  const moves = folderName && existing?.id !== note.folder_id && `→ ${existing?.name ?? folderName}`;
  // On entering, others get to see everything, so the user is shown the whole note as it will be
  // and not just the difference.
  const whole = isNewThere && shared ? wholeTextOf({ ...note, ...(content && written(note, content)) }) : '';
  const name = nameOf(note);
  const texts = [title || name, moves, whole || (content && describeChange(before, content))];
  // `mayBeWish` is left out, not set to false, where a shared folder or the words of others are
  // involved.
  return {
    question: shared ? shown('askShare', { folder: shared.name }) : shown('askChange', { title: name }),
    details: texts.filter(Boolean).join('\n\n'),
    ...(mayBeWish && { mayBeWish }),
  };
}

/** `act` names the answer in which the model calls it: however often it does, one copy is left. */
export const updateNoteTool = (
  bridge: NotesBridge,
  reading: Reading,
  act: string = crypto.randomUUID(),
): AgentTool => ({
  name: 'update_note',
  bringsOthersWords: 'never',
  acts: true,
  description: `Change a note's title or content, or move it. ${FIND_ID} New content replaces all of the old, so read the note with get_note before you change it. ${REUSE_FOLDERS}`,
  plainly: 'Change a note. Read it first: new content replaces all of the old.',
  parameters: parameters(
    {
      id: described('number', 'The note ID to update'),
      title: described('string', 'New title for the note (optional)'),
      content: described('string', 'New content for the note (optional)'),
      folder: FOLDER,
    },
    'id',
  ),
  execute: answering('updateNoteFailed', async (input, askUser) => {
    const [title, content, folderName] = [textOf(input.title), textOf(input.content), textOf(input.folder)];
    // An empty text counts as not given, so this tool cannot clear a title or a content.
    if (!title && !content && !folderName) return failed('nothingToUpdate');
    const note = await liveNote(bridge, input.id);
    if (!note) return notFound(input.id);
    const existing = await folderNamed(bridge, folderName);
    const proposal = await proposalFor(bridge, reading, { note, title, content, folderName, existing });
    if (proposal && !(await askUser(proposal))) return declined();
    const folder = existing ?? (folderName ? await makeFolder(bridge, folderName) : null);
    if (folder && 'success' in folder) return folder;
    const updates: NoteUpdates = {
      ...(title && { title }),
      ...(content && written(note, content)),
      ...(folder && { folder_id: folder.id }),
    };
    // The text that the model last had of this note, or the stored one if it has not read it. It
    // goes along as the text being written over.
    const over = reading.noteTexts?.[note.id] ?? note.content;
    // `act` is fixed when the tool is built, so repeated calls of the same tool pass the same
    // value.
    const { success, keptId } = await bridge.updateNote(note.id, updates, { act, over });
    if (!success) return failed('updateNoteFailed');
    // Keeps the record in step, so a second change is made over the text just written. If the
    // summary was written, `updates.content` is undefined and `over` stays.
    reading.noteTexts = { ...reading.noteTexts, [note.id]: updates.content ?? over };
    // `before` holds both title and folder, `after` just what was changed. Texts are not in here;
    // `keptId` stands for them.
    const undo = {
      noteId: note.id,
      before: { title: note.title, folder_id: note.folder_id },
      after: { ...(title && { title }), ...(folder && { folder_id: folder.id }) },
      ...(keptId && { keptId }),
    };
    // Named after the change, so a new title is the one the user reads.
    const data = { id: note.id, title: nameOf({ ...note, ...updates }) };
    const line = folder?.isNew ? 'updatedNoteInNewFolder' : 'updatedNote';
    const answer = succeeded(data, shown(line, { title: data.title, folder: folder?.name }));
    return keptId || title || folder ? { ...answer, undo } : answer;
  }),
});

export const listFoldersTool = (bridge: NotesBridge): AgentTool => ({
  name: 'list_folders',
  bringsOthersWords: 'never',
  description: 'List the folders for notes, before you file a note in one.',
  parameters: parameters({}),
  execute: answering('listFoldersFailed', async () => {
    const folders = (await bridge.getFolders()).map(({ id, name }) => ({ id, name }));
    // Having no folders is a valid answer with an empty list, not a failure.
    return succeeded(
      folders,
      folders.length > 0
        ? shown('folders', { names: folders.map(({ name }) => name).join(', ') })
        : shown('noFolders'),
    );
  }),
});
