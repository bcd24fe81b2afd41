/*
 * Draws one note from its props: the title, a row of tools, the summary, the text and, below the
 * scrolling part, the action picker it was given. It keeps no copy of the note, so edits leave
 * through callbacks with the note's id and come back as new props. The three components share one
 * props type, and the page passes its props on whole. The status of `actionStream` decides what
 * can be edited: the summary only when idle, the text unless an action is processing.
 */
import type { Editor } from '@tiptap/core';
import { useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { collectKnownPeople } from '../../../shared/meetings/llmTranscript.ts';
import { closePartialMarkdown } from '../../../shared/notes/closePartialMarkdown.ts';
import { noteLabelKey } from '../../../shared/notes/noteKind.ts';
import { useUiLocale } from '../../settings/index.ts';
import { Button, IconButton } from '../kit/controls/index.ts';
import { formatNoteDate } from '../kit/dates/dateFormatting.ts';
import { FolderIcon, MicrophoneIcon, SquareIcon, TrashIcon } from '../kit/icons/index.ts';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../kit/menus/index.ts';
import { MarkdownNoteEditor } from './editor/MarkdownNoteEditor.tsx';
import { FolderChoices } from './FolderChoices.tsx';
import type { NotePageProps } from './notePageProps.ts';

/**
 * `useUiLocale` is called inside the markup, so that element must not become conditional. The
 * folder button shows the folder's name or, when there is none, the text that offers a move.
 * `FolderChoices` reports only a folder or a name, and the note's id is added here.
 */
function NoteTools({ note, isRecording, ...page }: NotePageProps) {
  const { t } = useTranslation();
  return (
    <div className="flex items-center gap-1 text-muted-foreground text-xs">
      <span className="truncate">{formatNoteDate(note.created_at, useUiLocale())}</span>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" className="me-auto min-w-0 shrink font-normal">
            <FolderIcon size={13} className="flex-none" />
            <span className="truncate">{page.folderName ?? t('notes.context.moveToFolder')}</span>
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="w-56">
          <FolderChoices
            note={note}
            onChoose={(folderId) => page.onMoveToFolder(note.id, folderId)}
            onCreate={(name) => page.onCreateFolderAndMove(note.id, name)}
          />
        </DropdownMenuContent>
      </DropdownMenu>
      <Button
        variant="outline"
        size="sm"
        onClick={isRecording ? page.onStopRecording : page.onStartRecording}
      >
        {isRecording ? (
          <SquareIcon size={12} fill="currentColor" className="text-accent" />
        ) : (
          <MicrophoneIcon size={13} />
        )}
        {isRecording ? t('notePage.stop') : t('notePage.record')}
      </Button>
      <IconButton label={t(noteLabelKey('delete', note))} onClick={() => page.onDeleteNote(note.id)}>
        <TrashIcon size={15} />
      </IconButton>
    </div>
  );
}

/**
 * Shows one of two texts. When the status is idle it is the stored summary, open to edits. While
 * an action runs, and after it was stopped, it is the streamed text, read-only until the user
 * keeps or discards it.
 */
function Summary({ note, enhancement, actionStream: { status, streamingText }, ...page }: NotePageProps) {
  const { t } = useTranslation();
  const isWritten = status === 'idle';
  // Nothing is stored and nothing is streaming, so there is no section. At a note's first run the
  // status is no longer idle, and the section appears although `enhancement` is still missing.
  if (isWritten && !enhancement) return null;
  const button = (label: string, onClick: () => void) => (
    <Button variant="ghost" size="sm" onClick={onClick}>
      {label}
    </Button>
  );
  // The buttons follow the status: stop while processing, discard and keep once stopped, none when
  // idle. The streamed text goes through `closePartialMarkdown`, as it can break off in the middle
  // of a mark.
  return (
    <section className="mt-4 rounded-xl border border-border-subtle bg-surface-1 px-5 pt-2 pb-4">
      <div className="flex h-9 items-center">
        <h2 className="kit-eyebrow flex-1">{t('notePage.summary')}</h2>
        {status === 'processing' && button(t('notePage.stop'), page.onStopAction)}
        {status === 'stopped' && button(t('notePage.discard'), page.onDiscardStoppedAction)}
        {status === 'stopped' && button(t('notePage.keep'), page.onKeepStoppedAction)}
      </div>
      <MarkdownNoteEditor
        value={isWritten ? (enhancement?.content ?? '') : closePartialMarkdown(streamingText)}
        disabled={!isWritten}
        onChange={(text) => enhancement?.onChange(note.id, text)}
        className="h-auto"
      />
    </section>
  );
}

/** A note's title, its summary and its text. */
export function NotePage(props: NotePageProps) {
  const { note } = props;
  const { t } = useTranslation();
  // Filled by the editor of the note's text, not by that of the summary. It is null until that
  // editor is there, hence the `?.` where the title hands over the focus.
  const editor = useRef<Editor>(null);
  // Depends on the participants alone, so a render caused by typing gives the editor the same list
  // as before.
  const people = useMemo(
    () => collectKnownPeople({ participants: parseAttendeeList(note.participants) }, {}, []),
    [note.participants],
  );
  const titleHint = t(noteLabelKey('titlePlaceholder', note));
  // The title is a textarea so that a long one can wrap, but it holds a single line of text: a
  // pasted "a", break, "b" becomes "a b". The note's text is locked only while an action is
  // processing. After a stop it can be edited again, even before the user has decided about the
  // summary.
  return (
    <div className="flex h-full flex-col">
      <div className="kit-scroll min-h-0 flex-1">
        <div className="mx-auto flex min-h-full max-w-3xl flex-col px-10 pt-9 pb-6">
          <textarea
            rows={1}
            dir="auto"
            value={note.title}
            aria-label={titleHint}
            placeholder={titleHint}
            className="field-sizing-content flex-none resize-none overflow-hidden font-display text-[32px] leading-10 tracking-tight outline-none placeholder:text-faint"
            onChange={({ target }) => props.onTitleChange(note.id, target.value.replaceAll('\n', ' '))}
            onKeyDown={(event) => {
              // Enter goes on to the text instead of breaking the title. During a composition it
              // belongs to the input method and is let through.
              if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
              event.preventDefault();
              editor.current?.view.focus();
            }}
          />
          <NoteTools {...props} />
          <Summary {...props} />
          <MarkdownNoteEditor
            value={note.content}
            onChange={(text) => props.onContentChange(note.id, text)}
            placeholder={t('notes.editor.startWriting')}
            disabled={props.actionStream.status === 'processing'}
            editorRef={editor}
            mentionPeople={people}
            className="mt-4 h-auto flex-1"
          />
        </div>
      </div>
      <div className="mx-auto w-full max-w-3xl px-10 py-3">{props.actionPicker}</div>
    </div>
  );
}
