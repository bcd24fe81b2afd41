/*
 * Edits the one note that is not stored yet. Title and text come from the unsaved note's store and
 * go back through `editUnsavedNote`, one field at a time. While mounted, the pane also offers its
 * editor to `offerText`, so that text typed elsewhere can be written into it.
 */
import type { Editor } from '@tiptap/core';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { writeTyped } from '../../notes/markdown/writeTyped.ts';
import { UNSAVED_NOTE_ID } from '../../notes/store/index.ts';
import { offerText } from '../../notes/typedAhead.ts';
import { editUnsavedNote, useUnsavedNote } from '../../notes/unsavedNote.ts';
import { NoteTitle } from '../meeting/header/NoteTitle.tsx';
import { ScrollingPane } from '../meeting/page/ScrollingPane.tsx';
import { MarkdownNoteEditor } from './editor/MarkdownNoteEditor.tsx';
import { awaitWords } from './editor/textSession.ts';
import '../meeting/page/notePage.css';

/** Title and text alone: all else of a note's page needs one that the database holds. */
export function UnsavedNotePane() {
  const { t } = useTranslation();
  const note = useUnsavedNote((unsaved) => unsaved.note);
  const editor = useRef<Editor>(null);
  // Registers once, and what `offerText` returns serves as the cleanup. The callbacks read the ref
  // when they are called, so they find the current editor without registering anew.
  useEffect(
    () =>
      offerText({
        noteId: UNSAVED_NOTE_ID,
        // The focus is moved only if the caller says that it had it. Otherwise the text is written
        // and the focus stays where it is.
        take(typed, hasFocus) {
          const view = editor.current?.view;
          if (hasFocus) view?.focus();
          if (view) writeTyped(view, typed);
        },
        awaitWords: () => editor.current && awaitWords(editor.current),
      }),
    [],
  );
  if (!note) return null;
  // Unsaved notes share one id, so the session key is built from `identity` instead, which keeps
  // one new note apart from the next.
  return (
    <div className="note-page h-full">
      <div className="note-head">
        <div className="note-column">
          <NoteTitle
            title={note.title}
            label={t('notes.editor.noteTitle')}
            onChange={(title) => editUnsavedNote({ title })}
            onEnter={() => editor.current?.view.focus()}
          />
        </div>
      </div>
      <div className="min-h-0 flex-1">
        <ScrollingPane>
          <MarkdownNoteEditor
            sessionKey={`new:${note.identity}`}
            value={note.content}
            onChange={(content) => editUnsavedNote({ content })}
            placeholder={t('notes.editor.startWriting')}
            editorRef={editor}
            className="h-auto flex-1 pb-0"
          />
        </ScrollingPane>
      </div>
    </div>
  );
}
