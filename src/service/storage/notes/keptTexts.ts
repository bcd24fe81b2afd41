import { createHash, randomUUID } from 'node:crypto';
import type {
  LostInTranscript,
  NoteItem,
  NoteText,
  TranscriptMeta,
} from '../../../shared/bridge/noteRecords.ts';
import { joinTexts } from '../../../shared/notes/joinTexts.ts';
import { translate } from '../../core/i18nMain.ts';
import type { Store } from '../store.ts';
import { parseJsonObject } from '../values.ts';
import { addedBelow } from './addedBelow.ts';
import { bringBackNames, swapSpeakers } from './keptSpeakers.ts';
import { BODY_TEXTS, NOTE_TEXTS, type NoteTexts, stillStands } from './missedTexts.ts';
import { shownNameOf } from './shownName.ts';
import { isUnseenByTeam } from './unseenByTeam.ts';

/** Replaced texts, and the note that they stood in. */
export interface KeptCopy {
  copy: NoteItem;
  note: NoteItem;
  earlier: NonNullable<TranscriptMeta['earlierOf']>;
  /** Of its texts, those that may come back. */
  names: readonly NoteText[];
  /** Those in whose place something else stands by now than what had replaced them. */
  writtenOn: readonly NoteText[];
  /** They stand in the note again. */
  isBack: boolean;
}

interface TextsBack {
  /** What is to be written into the note. */
  texts: RowTexts;
  /** Somebody had written on, and all of that stands above what has come back. */
  isBelow: boolean;
}

type RowTexts = Partial<Pick<NoteItem, NoteText | 'enhancement_prompt' | 'enhanced_at_content_hash'>>;

interface Act {
  name: string | undefined;
  copyId: number;
  /** By text, a print of what the act wrote there last. */
  written: Map<NoteText, string>;
  at: number;
}

/** A program that saves again and again rests no longer. */
const ACT_RESTS_MS = 120_000;

const MOST_REPLACEMENTS = 100;

const NO_TEXTS = {
  content: '',
  enhanced_content: null,
  enhancement_prompt: null,
  enhanced_at_content_hash: null,
  transcript: null,
};

const SAY_IS_BACK = `
  UPDATE notes SET transcript_meta = json_set(transcript_meta, '$.earlierOf.isBack', json('true')) WHERE id = ?`;

function isReordered(before: string, after: string): boolean {
  const lines = new Set(after.split('\n'));
  return before !== after && before.split('\n').every((line) => lines.has(line));
}

const printOf = (text: string | null | undefined) =>
  createHash('sha256')
    .update(text ?? '')
    .digest('base64');

const printsOf = (texts: NoteTexts) =>
  Object.fromEntries(
    NOTE_TEXTS.flatMap((name) => (texts[name] === undefined ? [] : [[name, printOf(texts[name])]])),
  );

const metaOf = ({ transcript_meta }: NoteItem): TranscriptMeta => parseJsonObject(transcript_meta ?? null);

/** These columns of a row, with what belongs to them. */
function rowTextsOf(note: NoteItem, names: readonly NoteText[]): RowTexts {
  const { enhancement_prompt, enhanced_at_content_hash } = note;
  return {
    ...Object.fromEntries(names.map((name) => [name, note[name]])),
    ...(names.includes('enhanced_content') && { enhancement_prompt, enhanced_at_content_hash }),
  };
}

/** Replaced texts lie in Recently deleted, as notes of their own that are named after the one they stood in. */
export class KeptTexts {
  /** The list of Recently deleted has changed. */
  onKept: () => void = () => undefined;
  readonly #store: Store;
  /** By note, the last act that left a copy. */
  readonly #acts = new Map<number, Act>();
  /** By copy, what its act wrote, as long as the application runs. The prints outlast that. */
  readonly #replacements = new Map<number, NoteTexts>();

  constructor(store: Store) {
    this.#store = store;
  }

  /** Part of the caller's operation, which writes `next` into the note. Answers the copy's id. */
  keep(
    note: NoteItem,
    names: readonly NoteText[],
    actName: string | undefined,
    next: NoteTexts,
    lost?: LostInTranscript,
  ): number {
    const copyId = this.#keepWithAct(note, names, actName) ?? this.#insert(note, names);
    const changed = NOTE_TEXTS.filter((name) => next[name] !== undefined && next[name] !== note[name]);
    this.#notePrints(copyId, Object.fromEntries(changed.map((name) => [name, next[name]])));
    if (lost && names.includes('transcript')) this.#patchEarlier(copyId, { lost });
    const act = this.#acts.get(note.id);
    if (act?.copyId !== copyId)
      this.#acts.set(note.id, { name: actName, copyId, written: new Map(), at: Date.now() });
    this.onKept();
    return copyId;
  }

  /**
   * What had replaced the old texts is kept in their place, in the folder given, with what was written beside it since. Where
   * somebody has written on in it, it stays in the note. Null where nothing comes back, as all of it has been given anew since.
   */
  bringBack(
    { copy, note, names, writtenOn, earlier: { lost } }: KeptCopy,
    { folder_id }: Pick<NoteItem, 'folder_id'>,
  ): TextsBack | null {
    const rewritten = writtenOn.filter((name) => note[name]?.trim());
    const parted = this.#partFromReplacement(copy, note, rewritten);
    const later = rewritten.filter((name) => parted[name] === undefined);
    const replaced = names.filter((name) => !later.includes(name));
    const added = later.flatMap((name) => {
      const back = addedBelow(name, note[name] ?? '', copy[name] ?? '', lost);
      return back ? { name, ...back } : [];
    });
    if (replaced.length + added.length === 0) return null;
    this.#acts.delete(note.id);
    if (replaced.includes('transcript')) swapSpeakers(this.#store, note.id, copy.id);
    else if (lost) bringBackNames(this.#store, note.id, copy.id, lost);
    // The old text would be gone with an empty copy, and has no need of one
    if (replaced.some((name) => note[name]?.trim()))
      this.#write(copy.id, { ...note, folder_id }, replaced, { isBack: true });
    else this.#store.sql(SAY_IS_BACK).run(copy.id);
    this.onKept();
    const below = Object.fromEntries(added.map(({ name, text }) => [name, text]));
    return {
      texts: { ...rowTextsOf(copy, replaced), ...parted, ...below },
      isBelow: added.some(({ isBelow }) => isBelow),
    };
  }

  /** To be told of all that an act writes. */
  noteWritten(noteId: number, changes: NoteTexts, actName?: string): void {
    const act = this.#acts.get(noteId);
    if (!act || act.name !== actName) return;
    act.at = Date.now();
    for (const name of NOTE_TEXTS)
      if (changes[name] !== undefined) act.written.set(name, printOf(changes[name]));
    this.#notePrints(act.copyId, changes);
  }

  /** What the user has cut and pasted elsewhere in the text needs no copy. */
  dropMoved(note: NoteItem): void {
    const act = this.#acts.get(note.id);
    const kept = act?.name === 'typing' && Date.now() - act.at < ACT_RESTS_MS ? this.find(act.copyId) : null;
    if (!kept?.names.every((name) => isReordered(kept.copy[name] ?? '', note[name] ?? ''))) return;
    this.#store.sql('DELETE FROM notes WHERE id = ?').run(kept.copy.id);
    this.#acts.delete(note.id);
    this.onKept();
  }

  /**
   * Null for any other note, once the copy or its note is gone, and where others read the note who never had the copy. A
   * title that was replaced again since stays away.
   */
  find(copyId: number): KeptCopy | null {
    const copy = this.#store
      .sql<NoteItem>('SELECT * FROM notes WHERE id = ? AND deleted_at IS NOT NULL')
      .get(copyId);
    const earlier = copy && metaOf(copy).earlierOf;
    if (!copy || !earlier) return null;
    const note = this.#store
      .sql<NoteItem>('SELECT * FROM notes WHERE client_note_id = ? AND deleted_at IS NULL')
      .get(earlier.noteId);
    if (!note || !this.#mayReturn(copy, note)) return null;
    const isWrittenOn = (name: NoteText) => earlier.next?.[name] !== printOf(note[name]);
    const names = earlier.texts.filter((name) => name !== 'title' || !isWrittenOn(name));
    return {
      copy: { ...copy, title: earlier.title },
      note,
      earlier,
      names,
      writtenOn: names.filter(isWrittenOn),
      isBack: earlier.isBack === true,
    };
  }

  #mayReturn(copy: NoteItem, note: NoteItem): boolean {
    const spaceOf = this.#store
      .sql<string | null>('SELECT shared_space_id FROM folders WHERE id = ?')
      .pluck();
    const space = spaceOf.get(note.folder_id) ?? null;
    return space === null || space === spaceOf.get(copy.folder_id) || isUnseenByTeam(this.#store, note);
  }

  /** The old texts with what was written since, where that left alone what had replaced them. */
  #partFromReplacement(copy: NoteItem, note: NoteItem, names: readonly NoteText[]): RowTexts {
    const replacement = this.#replacements.get(copy.id);
    return Object.fromEntries(
      names.flatMap((name) => {
        const over = replacement?.[name];
        if (!over || name === 'transcript') return [];
        const { text, isLost } = joinTexts(over, note[name] ?? '', copy[name] ?? '');
        return isLost ? [] : [[name, text]];
      }),
    );
  }

  #notePrints(copyId: number, next: NoteTexts): void {
    const { transcript: _, ...texts } = next;
    this.#replacements.set(copyId, { ...this.#replacements.get(copyId), ...texts });
    const [oldest] = this.#replacements.keys();
    if (this.#replacements.size > MOST_REPLACEMENTS && oldest) this.#replacements.delete(oldest);
    this.#patchEarlier(copyId, { next: printsOf(next) });
  }

  #patchEarlier(copyId: number, earlierOf: Partial<KeptCopy['earlier']>): void {
    this.#store
      .sql('UPDATE notes SET transcript_meta = json_patch(transcript_meta, ?) WHERE id = ?')
      .run(JSON.stringify({ earlierOf }), copyId);
  }

  #write(
    copyId: number,
    note: NoteItem,
    names: readonly NoteText[],
    { isBack, next, lost }: Pick<KeptCopy['earlier'], 'isBack' | 'next' | 'lost'> = {},
  ): void {
    const texts = { ...NO_TEXTS, ...this.#ownTextsOf(copyId), ...rowTextsOf(note, names) };
    const title = translate('notes.trash.earlierVersion', { title: shownNameOf(note) });
    const { transcript_meta } = note;
    const earlierOf = {
      noteId: note.client_note_id,
      texts: names,
      title: note.title,
      ...(isBack && { isBack }),
      ...(next && { next }),
      ...(lost && { lost }),
    };
    const meta = { ...(names.includes('transcript') && parseJsonObject(transcript_meta ?? null)), earlierOf };
    this.#store
      .sql(`
        UPDATE notes SET title = @title, auto_title = @title, content = @content, enhanced_content = @enhanced_content,
          enhancement_prompt = @enhancement_prompt, enhanced_at_content_hash = @enhanced_at_content_hash,
          transcript = @transcript, transcript_meta = @meta WHERE id = @copyId`)
      .run({ ...texts, title, meta: JSON.stringify(meta), copyId });
    // The old texts may be gone for good on other devices, and others may read where they lay
    if (isBack)
      this.#store
        .sql('UPDATE notes SET client_note_id = ?, folder_id = ?, space_id = ? WHERE id = ?')
        .run(randomUUID(), note.folder_id, note.space_id, copyId);
  }

  /** What its user has written into a copy beside the replaced texts, while it was restored. */
  #ownTextsOf(copyId: number): RowTexts {
    const copy = this.#store.sql<NoteItem>('SELECT * FROM notes WHERE id = ?').get(copyId);
    if (!copy) return {};
    const held = metaOf(copy).earlierOf?.texts ?? NOTE_TEXTS;
    const own = BODY_TEXTS.filter((name) => !held.includes(name));
    return rowTextsOf(copy, own);
  }

  /** Null where the texts need a copy of their own. */
  #keepWithAct(note: NoteItem, names: readonly NoteText[], actName?: string): number | null {
    const act = this.#acts.get(note.id);
    const kept = act && this.find(act.copyId);
    if (!kept || kept.copy.folder_id !== note.folder_id) return null;
    const { texts: held, next, lost } = kept.earlier;
    const isHeld = (name: NoteText) => held.includes(name);
    if (names.every((name) => isHeld(name) && kept.copy[name] === note[name])) return act.copyId;
    if (!actName || act.name !== actName || Date.now() - act.at > ACT_RESTS_MS) return null;
    // Nobody misses what the act itself wrote there
    const owed = names.filter((name) => !isHeld(name) || act.written.get(name) !== printOf(note[name]));
    const hasRoom = (name: NoteText) =>
      (name === 'title' && !isHeld(name)) || stillStands(kept.copy[name] ?? '', note[name] ?? '');
    if (!owed.every(hasRoom)) return null;
    if (owed.length > 0) {
      const texts = { ...kept.copy, ...rowTextsOf(note, owed), client_note_id: note.client_note_id };
      this.#write(act.copyId, texts, [...new Set([...held, ...owed])], { next, lost });
    }
    return act.copyId;
  }

  #insert(note: NoteItem, names: readonly NoteText[]): number {
    const insert = this.#store
      .sql<number>(`
        INSERT INTO notes (client_note_id, note_type, participants, folder_id, space_id, created_at, deleted_at)
        VALUES (@clientNoteId, @note_type, @participants, @folder_id, @space_id, COALESCE(@created_at, CURRENT_TIMESTAMP),
          CURRENT_TIMESTAMP)
        RETURNING id`)
      .pluck();
    const { note_type, participants, folder_id, space_id, created_at } = note;
    const place = { note_type, participants, folder_id, space_id, created_at };
    const id = insert.get({ ...place, clientNoteId: randomUUID() }) as number;
    this.#write(id, note, names);
    return id;
  }
}
