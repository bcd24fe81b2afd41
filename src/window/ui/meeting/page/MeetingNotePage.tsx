/*
 * Builds the page for one note, with its title, tabs, panel, find bar, floating offers and player,
 * from a single page object that merges the props with what useMeetingNote returns. That object is
 * handed down whole, so the parts share tabs, find state and selection without state of their own
 * here. The text editor is reached through one ref owned by the column and passed to whichever tab
 * mounts an editor; it can be empty, so code that must write first switches to the notes tab
 * synchronously. Window-level key handlers route stray typing into that editor and run the search.
 */
import type { Editor } from '@tiptap/core';
import { type RefObject, useEffect, useEffectEvent, useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { noteTabId, noteTabPanelId, turnsToText } from '../../../../shared/meetings/view/index.ts';
import { bridge } from '../../../bridge/index.ts';
import { useRefusalToast } from '../../../meetings/note/useRefusalToast.ts';
import { isTurnSelected } from '../../../meetings/note/useTurnSelection.ts';
import { writeTyped } from '../../../notes/markdown/writeTyped.ts';
import { offerText } from '../../../notes/typedAhead.ts';
import { findMatch, placeBehind, shownMatch, useMarkedText } from '../../../notes/useMarkedText.ts';
import { useWantedPlace } from '../../../notes/wantedPlace.ts';
import { NoteChat } from '../../chat/NoteChat.tsx';
import { Button } from '../../kit/controls/index.ts';
import { SparklesIcon } from '../../kit/icons/index.ts';
import { isEditableTarget } from '../../kit/keys/isEditableTarget.ts';
import { isLetterKey, isWritingKey } from '../../kit/keys/isLetterKey.ts';
import { useWindowKeys } from '../../kit/keys/useWindowKeys.ts';
import { LAYER } from '../../kit/layers.ts';
import { MarkdownNoteEditor } from '../../notes/editor/MarkdownNoteEditor.tsx';
import { awaitWords } from '../../notes/editor/textSession.ts';
import { SelectedSpeakersBar } from '../speakers/SelectedSpeakersBar.tsx';
import { SpeakerNamingContext } from '../speakers/speakerNaming.ts';
import { MeetingPlayerBar } from '../transcript/MeetingPlayerBar.tsx';
import { NoteFindBar, TranscriptTools } from '../transcript/TranscriptTools.tsx';
import { NoteViewTabs } from './NoteViewTabs.tsx';
import type { NotePageProps } from './notePageProps.ts';
import { PageHeading } from './PageHeading.tsx';
import { ScrollingPane } from './ScrollingPane.tsx';
import { SummaryTab } from './SummaryTab.tsx';
import { TranscriptTab } from './TranscriptTab.tsx';
import { type MeetingNote, useMeetingNote } from './useMeetingNote.ts';
import './notePage.css';

/**
 * Upper bound, not a fixed count: with five questions the first two are passed on, with one just
 * that one, and without insights the chat gets undefined.
 */
const SUGGESTED_QUESTIONS = 2;

function Tools({ page: { insights, marks, isEditable, ...page } }: { page: MeetingNote }) {
  const refuse = useRefusalToast();
  // Success needs no handling here, because the button goes away once marks.insights is filled; a
  // falsy result is answered with a toast.
  async function addChapters(): Promise<void> {
    if (!(await insights.generate())) refuse('notes.transcript.chaptersFailed');
  }
  // Stays true while chapters are being generated, as long as no insights have arrived, so the
  // button remains in place and shows its busy state.
  const canAddChapters = insights.modelReady && !marks.insights && isEditable;
  return (
    <TranscriptTools
      mode={page.mode}
      onModeChange={page.changeMode}
      find={page.transcript.turns.length > 0 ? page.find : null}
      addChapters={canAddChapters ? { busy: insights.generating, onClick: addChapters } : null}
    />
  );
}

function TabRow({ page, onWrite }: { page: MeetingNote; onWrite(): void }) {
  const { active, available, choose } = page.tabs;
  const { status } = page.actionStream;
  // The same value decides the tabpanel attributes and data-tabs in PageColumn, so a note without
  // tabs gets neither a tab row nor a panel that refers to one.
  if (!available) return null;
  // The stale hint needs an idle stream. While the status is 'processing' the tab says 'writing'
  // instead, and in any other state it shows neither, even if the enhancement is stale.
  const stale = status === 'idle' && page.enhancement?.isStale ? 'stale' : null;
  return (
    <NoteViewTabs
      active={active}
      available={available}
      onChange={choose}
      onWrite={onWrite}
      isRecording={page.isRecording}
      summary={status === 'processing' ? 'writing' : stale}
      tools={active === 'transcript' && (page.showsStored || page.isLive) && <Tools page={page} />}
    />
  );
}

/**
 * The session key carries the note id, so each note has its own editing session, and the change
 * handler passes the same id along with the text.
 */
function NotesTab({ page, editorRef }: { page: MeetingNote; editorRef: RefObject<Editor | null> }) {
  const { t } = useTranslation();
  return (
    <ScrollingPane>
      <MarkdownNoteEditor
        sessionKey={`notes:${page.note.id}`}
        value={page.note.content}
        onChange={(text) => page.onContentChange(page.note.id, text)}
        placeholder={t('notes.editor.startWriting')}
        editorRef={editorRef}
        mentionPeople={page.mentionPeople}
        className="h-auto flex-1 pb-0"
      />
    </ScrollingPane>
  );
}

/** The next step that the page offers, above the field for questions. */
function Callout({ page }: { page: MeetingNote }) {
  const { t } = useTranslation();
  const { selection, tabs } = page;
  const { segmentIds } = selection;
  // Both an absent and an empty selection fall through to the summary offer. The bar counts the
  // turns that the selection touches, whereas naming is given the segment ids themselves.
  if (segmentIds?.size && tabs.active === 'transcript') {
    return (
      <SelectedSpeakersBar
        count={page.transcript.turns.filter((turn) => isTurnSelected(turn, segmentIds)).length}
        onClear={selection.end}
        onAssign={(choice) => {
          // The assignment is started but not awaited, so the selection ends at once. The ids were
          // read from the selection at render, so ending it does not take them away from this
          // call.
          void page.naming.onAssign(segmentIds, choice);
          selection.end();
        }}
      />
    );
  }
  // The offer needs a stored transcript on show and no summary yet, and it is left out on the
  // summary tab.
  if (tabs.active === 'summary' || !page.showsStored || page.contents.hasSummary) return null;
  return (
    <Button size="sm" className="self-center rounded-full px-3.5" onClick={page.onGenerateSummary}>
      <SparklesIcon size={13} />
      {t('notes.editor.generateSummary')}
    </Button>
  );
}

/**
 * Turns a place in the DOM into a position in the editor's document. The match must therefore lie
 * inside this editor's own DOM; without a match the caret stays where it was.
 */
function putCaretBehind(match: Range | null | undefined, editor: Editor): void {
  if (match) editor.commands.setTextSelection(editor.view.posAtDOM(...placeBehind(match)));
}

/** A tree has its own way with letters. Whatever else a click has left the focus on has no use for them. */
const takesLetters = (target: EventTarget | null): boolean =>
  isEditableTarget(target) || (target instanceof Element && target.closest('[role="tree"]') !== null);

/** Where the keys go that were pressed before the page stood, and keys and words for which no field has the focus. */
function useTypedAhead({ note, tabs, find }: MeetingNote, editor: RefObject<Editor | null>): void {
  const noteId = note.id;
  const tab = tabs.active;
  const isPlaceWanted = useWantedPlace(({ wanted }) => wanted?.noteId === noteId);
  // An effect event sees the tab of the latest render without making the effect below depend on
  // it. flushSync commits the tab change before the next line, which reads the ref that the newly
  // mounted editor fills.
  const awaitOwnWords = useEffectEvent(() => {
    // A transcript takes none, and a summary is written anew
    if (tab !== 'notes') flushSync(() => tabs.choose('notes'));
    if (editor.current) awaitWords(editor.current);
  });
  // The order matters: the caret is put behind the match first, then focus moves, then the typed
  // pieces go in at that caret. On a tab without an editor, only the focus part has an effect, and
  // it goes to the tab's own element.
  const take = useEffectEvent((typed: ReadonlyArray<string | DataTransfer>, hasFocus: boolean) => {
    const text = editor.current;
    // Who has searched writes on at what he sees
    if (text && find.isOpen) putCaretBehind(findMatch(text.view.dom, find), text);
    if (hasFocus) (text?.view ?? document.getElementById(noteTabId(tab)))?.focus();
    if (text) writeTyped(text.view, typed);
  });
  useEffect(() => {
    // Another of its texts may be about to show
    if (isPlaceWanted) return;
    // What offerText returns becomes the effect's cleanup, so the offer is renewed when the note
    // changes and dropped while a place is wanted.
    return offerText({ noteId, take: (...typed) => take(...typed), awaitWords: () => awaitOwnWords() });
  }, [noteId, isPlaceWanted]);
  useWindowKeys((event) => {
    // Whoever takes notes of a meeting types at once when it opens, while he reads what is being said, and after the stop
    // After a click beside his text he still writes there, and a blank may come first
    const isInText = tab === 'notes' && event.target === document.body;
    // Two tests of different width: on the notes tab with the focus on the body, whatever
    // isWritingKey accepts counts; anywhere else it takes a letter key. An open layer or a target
    // with its own use for letters stops both.
    const isWritten = isInText ? isWritingKey(event) : isLetterKey(event);
    if (isWritten && !takesLetters(event.target) && !document.querySelector(LAYER)) awaitOwnWords();
  });
}

/** Takes the focus from a text, too: no text has a use of its own for it. Escape ends it also where a search began it. */
function useFindKeys(onFind: () => void, onEnd: (() => void) | false): void {
  useWindowKeys((event) => {
    // Command on macOS, Control on the other platforms.
    const isCommand = bridge.getPlatform() === 'darwin' ? event.metaKey : event.ctrlKey;
    const isIn = (place: string) => event.target instanceof Element && event.target.closest(place) !== null;
    // During composition Escape belongs to the input method, so it must not close the search.
    // Passing false for onEnd leaves Escape alone altogether.
    if (onEnd && event.key === 'Escape' && !event.isComposing && isIn('.note-page')) onEnd();
    // Lowercasing lets the shortcut work with Caps Lock on, where the key arrives as 'F'. Inside a
    // layer the key is left to that layer.
    if (!isCommand || event.key.toLowerCase() !== 'f' || isIn(LAYER)) return;
    // Keeps the built-in search from opening, even when onFind then declines because there are no
    // words.
    event.preventDefault();
    onFind();
  });
}

function PageColumn({ page }: { page: MeetingNote }) {
  const { t } = useTranslation();
  const { active, available } = page.tabs;
  const editor = useRef<Editor>(null);
  useTypedAhead(page, editor);
  function writeText(): void {
    // If the active tab already has an editor, writing goes on there; otherwise the notes tab is
    // mounted synchronously so that the ref is filled for the next line.
    if (!editor.current) flushSync(() => page.tabs.choose('notes'));
    editor.current?.view.focus();
  }
  /** In sight stays what he may only want to read. */
  const goOnWriting = () => editor.current?.commands.focus(null, { scrollIntoView: false });
  const { find, found } = page;
  const findField = useRef<HTMLInputElement>(null);
  const pane = useRef<HTMLDivElement>(null);
  const isTranscript = active === 'transcript';
  const hasWords = !isTranscript || page.transcript.turns.length > 0;
  // The search can be open and still not count: on a transcript without turns the bar is hidden
  // and Escape is not taken.
  const canFind = find.isOpen && hasWords;
  // Marks are set in the DOM for the editor tabs only. The transcript brings its own count in
  // found.total, so it gets no query here.
  const marked = useMarkedText(pane, { ...find, query: canFind && !isTranscript ? find.query : '' });
  useFindKeys(() => {
    if (!hasWords) return;
    find.open();
    // When the bar already stands, pressing the shortcut again brings the focus back to its field.
    findField.current?.focus();
  }, canFind && closeFind);
  function closeFind(): void {
    const text = editor.current;
    // He searched for the place to write on
    const match = text && document.activeElement === findField.current ? shownMatch() : null;
    find.close();
    if (text) putCaretBehind(match, text);
    text?.view.focus();
  }
  // Spreading a falsy value adds no attributes, so the div is a plain container when there are no
  // tabs.
  const panel = available && {
    role: 'tabpanel',
    id: noteTabPanelId(active),
    'aria-labelledby': noteTabId(active),
  };
  return (
    <div className="note-page">
      <div className="note-head" data-tabs={available ? '' : undefined}>
        <div className="note-column">
          <PageHeading page={page} onLeaveTitle={writeText} />
          <TabRow page={page} onWrite={goOnWriting} />
          {canFind && (
            <NoteFindBar
              find={find}
              label={t(isTranscript ? 'notes.transcript.findAria' : 'notes.transcript.findPlaceholder')}
              total={isTranscript ? found.total : marked}
              inputRef={findField}
              onClose={closeFind}
            />
          )}
        </div>
      </div>
      <div {...panel} ref={pane} className="min-h-0 flex-1">
        {active === 'summary' && <SummaryTab page={page} editorRef={editor} />}
        {active === 'transcript' && <TranscriptTab page={page} />}
        {active === 'notes' && <NotesTab page={page} editorRef={editor} />}
      </div>
    </div>
  );
}

/** The page of any note. What a meeting adds to title and text shows as soon as the note has it. */
export function MeetingNotePage(props: NotePageProps) {
  // The hook's results are spread last, so they win over props of the same name.
  const page: MeetingNote = { ...props, ...useMeetingNote(props) };
  const { marks, transcript } = page;
  const { cleanTurns, nameOf } = transcript;
  // An empty transcript becomes undefined rather than an empty text. The memo avoids joining all
  // turns again on renders where neither input has changed.
  const transcriptText = useMemo(() => turnsToText(cleanTurns, nameOf) || undefined, [cleanTurns, nameOf]);
  // The player appears for a stored transcript, or for audio once the note is not live. Its
  // fallback length is the end of the last turn, or 0 without turns. Chapter starts are moved by
  // marks.shift to fit the player: a start of 60 with a shift of 5 is passed as 65.
  return (
    <SpeakerNamingContext value={page.naming}>
      <NoteChat
        note={page.note}
        transcriptText={transcriptText}
        isMeeting={page.contents.isMeeting}
        hasTranscript={transcript.segments.length > 0}
        isRecording={page.isRecording}
        suggestions={marks.insights?.questions.slice(0, SUGGESTED_QUESTIONS)}
        actionPicker={page.actionPicker}
        callout={<Callout page={page} />}
        player={
          (page.showsStored || (page.pass.hasAudio && !page.isLive)) && (
            <MeetingPlayerBar
              player={page.player}
              fallbackTotal={cleanTurns.at(-1)?.end ?? 0}
              clock={transcript.clock}
              chapterStarts={marks.insights?.chapters.map(({ start }) => start + marks.shift) ?? []}
            />
          )
        }
      >
        <PageColumn page={page} />
      </NoteChat>
      {page.correctionDialog}
    </SpeakerNamingContext>
  );
}
