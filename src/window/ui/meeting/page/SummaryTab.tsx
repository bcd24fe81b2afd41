import type { Editor } from '@tiptap/core';
import type { RefObject } from 'react';
import { useScrollFollow } from '../../kit/scrolling/useScrollFollow.ts';
import { MarkdownNoteEditor } from '../../notes/editor/MarkdownNoteEditor.tsx';
import { ActionsAndPinsSection } from '../summary/ActionsAndPinsSection.tsx';
import { StreamedSummaryView } from '../summary/StreamedSummaryView.tsx';
import { SummaryEmptyState } from '../summary/SummaryEmptyState.tsx';
import { ScrollingPane } from './ScrollingPane.tsx';
import type { MeetingNote } from './useMeetingNote.ts';

const STICK_TO_BOTTOM_PX = 48;

interface SummaryProps {
  page: MeetingNote;
  editorRef: RefObject<Editor | null>;
}

function Summary({ page, editorRef }: SummaryProps) {
  const { note, enhancement, actionStream: run, transcript } = page;
  if (run.status !== 'idle') {
    return (
      <StreamedSummaryView
        key={run.startedAt}
        run={run}
        transcriptSeconds={transcript.seconds}
        hasPrevious={enhancement !== undefined}
        onStop={page.onStopAction}
        onKeep={page.onKeepStoppedAction}
        onDiscard={page.onDiscardStoppedAction}
      />
    );
  }
  if (enhancement) {
    return (
      <MarkdownNoteEditor
        sessionKey={`summary:${note.id}`}
        value={enhancement.content}
        onChange={(text) => enhancement.onChange(note.id, text)}
        editorRef={editorRef}
        mentionPeople={page.mentionPeople}
        className="h-auto flex-1 pb-0"
      />
    );
  }
  const hasMaterial = transcript.segments.length > 0 || note.content.trim() !== '';
  return (
    <SummaryEmptyState
      noteId={note.id}
      canGenerate={hasMaterial && !page.isLive}
      onGenerate={page.onGenerateSummary}
    />
  );
}

export function SummaryTab({ page, editorRef }: SummaryProps) {
  const { streaming, streamingText } = page.actionStream;
  const scroller = useScrollFollow(streamingText, { nearBottom: STICK_TO_BOTTOM_PX, isPaused: !streaming });
  return (
    <ScrollingPane {...scroller}>
      <ActionsAndPinsSection
        {...page.marks}
        roster={page.transcript.roster}
        onOpenTurn={page.tabs.openTurn}
      />
      <Summary page={page} editorRef={editorRef} />
    </ScrollingPane>
  );
}
