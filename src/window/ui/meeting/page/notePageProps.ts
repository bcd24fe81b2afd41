import type { ReactNode } from 'react';
import type { TranscriptFormat } from '../../../../shared/bridge/imports.ts';
import type { NoteItem } from '../../../../shared/bridge/noteRecords.ts';
import type { NoteTab } from '../../../../shared/meetings/view/index.ts';
import type { NoteActionState } from '../../../reasoning/noteActions/index.ts';

/** What the notes hand to the page of the open note. Of the recording's speakers it asks the recording's store. */
export interface NotePageProps {
  /** With all that the user has typed, saved or not. */
  note: NoteItem;
  onTitleChange(noteId: number, title: string): void;
  onContentChange(noteId: number, content: string): void;
  /** Only once an action has written a summary. */
  enhancement:
    | { content: string; isStale: boolean; onChange(noteId: number, content: string): void }
    | undefined;
  isSaving: boolean;

  /** Into this note. */
  isRecording: boolean;
  onStartRecording(): Promise<boolean>;
  onStopRecording(): Promise<unknown>;

  onExportNote(format: 'md' | 'txt', shown: NoteTab): Promise<unknown>;
  onExportTranscript(format: TranscriptFormat): Promise<unknown>;
  onDeleteNote(noteId: number): void;
  folderName: string | null;
  onMoveToFolder(noteId: number, folderId: number): void;
  onCreateFolderAndMove(noteId: number, name: string): void;
  calendarEventName: string | null;
  calendarEventStart: string | null;

  actionStream: NoteActionState;
  onStopAction(): void;
  onKeepStoppedAction(): void;
  onDiscardStoppedAction(): void;
  onGenerateSummary(): void;
  actionPicker: ReactNode;
}
