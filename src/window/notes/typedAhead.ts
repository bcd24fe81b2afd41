// Keys that are pressed for a note whose text is still on its way to the screen, and words that are spoken beside it.

import { WORDS_COMING } from '../../shared/windows/wordsComing.ts';
import { isEditableTarget } from '../ui/kit/keys/isEditableTarget.ts';
import { isLetterKey } from '../ui/kit/keys/isLetterKey.ts';
import { LAYER } from '../ui/kit/layers.ts';

/** The text of the note that is open. Takes the focus too, unless the user has gone elsewhere meanwhile. */
interface OpenText {
  noteId: number;
  take(typed: ReadonlyArray<string | DataTransfer>, hasFocus: boolean): void;
  /** Takes the focus for what was dictated. */
  awaitWords(): void;
}

/** Stands for what was pasted, so that it can be deleted like any letter. */
const FIRST_STAND_IN = 0xe000;
const STAND_INS = /([\ue000-\uf8ff])/;

/** Has the focus as long as the text is not there. */
let catcher: HTMLTextAreaElement | null = null;
let isComposing = false;
/** Null until the note is made. */
let wantedNoteId: number | null = null;
let openText: OpenText | null = null;
/** Called off once the text is there, whose page hears the letters itself. */
let awaited: { noteId: number; label: string } | null = null;
let pasted: DataTransfer[] = [];

function handOver(): void {
  // An input method would lose the word that it is writing
  if (!catcher || isComposing || !openText || openText.noteId !== wantedNoteId) return;
  const field = catcher;
  catcher = null;
  const typed = field.value
    .split(STAND_INS)
    .map((piece) => pasted[piece.charCodeAt(0) - FIRST_STAND_IN] ?? piece);
  openText.take(typed, document.activeElement === field);
  field.remove();
  pasted = [];
}

/** A field of plain text would lose lists and tables. */
function keepPasted(event: ClipboardEvent): void {
  const { clipboardData, currentTarget } = event;
  if (!clipboardData) return;
  event.preventDefault();
  const kept = new DataTransfer();
  for (const type of ['text/plain', 'text/html']) kept.setData(type, clipboardData.getData(type));
  for (const file of clipboardData.files) kept.items.add(file);
  const standIn = String.fromCharCode(FIRST_STAND_IN + pasted.length);
  pasted.push(kept);
  const field = currentTarget as HTMLTextAreaElement;
  field.setRangeText(standIn, field.selectionStart, field.selectionEnd, 'end');
}

/** A menu holds the focus until it has faded away, and would take the keys for its rows. */
function leaveClosingMenu(event: KeyboardEvent): void {
  if (!catcher || !document.activeElement?.closest('[role=menu][data-state=closed]')) return;
  event.stopPropagation();
  // The letter itself goes to what has the focus now
  catcher.focus({ preventScroll: true });
}
addEventListener('keydown', leaveClosingMenu, true);

/** Call `sendTypingTo` next, or `dropTyping`. Some may have been typed elsewhere. */
export function catchTyping(label: string, typed = ''): void {
  const field = document.createElement('textarea');
  field.className = 'sr-only';
  field.ariaLabel = label;
  field.value = (catcher?.value ?? '') + typed;
  field.addEventListener('paste', keepPasted);
  field.addEventListener('compositionstart', () => {
    isComposing = true;
  });
  field.addEventListener('compositionend', () => {
    isComposing = false;
    handOver();
  });
  document.body.append(field);
  field.focus({ preventScroll: true });
  catcher?.remove();
  catcher = field;
  isComposing = false;
  wantedNoteId = null;
  // A menu takes it back once, before it closes
  setTimeout(() => field.isConnected && field.focus({ preventScroll: true }));
}

addEventListener(WORDS_COMING, () => {
  // A question that stands over the page is answered first
  if (!document.querySelector(LAYER)) openText?.awaitWords();
});

export function dropTyping(): void {
  catcher?.remove();
  catcher = null;
  pasted = [];
}

export function sendTypingTo(noteId: number): void {
  wantedNoteId = noteId;
  handOver();
}

/** The letter that is just being pressed beside the note goes into its text, and so do the next ones. */
export function typeInto(noteId: number, label: string): void {
  if (openText?.noteId === noteId) openText.awaitWords();
  else {
    catchTyping(label);
    sendTypingTo(noteId);
  }
}

/** On Linux it pastes what was marked last, wherever that was. Nobody means this beside a text. */
let isMiddleClick = false;
for (const type of ['mouseup', 'keydown'])
  addEventListener(
    type,
    (event) => {
      isMiddleClick = event instanceof MouseEvent && event.button === 1;
    },
    true,
  );

/** The same for what is being pasted there. */
export function pasteInto(
  noteId: number,
  label: string,
  event: Pick<ClipboardEvent, 'clipboardData' | 'preventDefault'>,
): void {
  if (isMiddleClick) return;
  const { clipboardData } = event;
  // The browser would paste it once more, where the focus is by then
  event.preventDefault();
  typeInto(noteId, label);
  document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
}

addEventListener('paste', (event) => {
  // After a click beside the text
  if (openText && document.activeElement === document.body && !document.querySelector(LAYER))
    pasteInto(openText.noteId, '', event);
});

/** For a note that comes up by itself, and has the focus only if its user writes at once. */
export function awaitLetters(noteId: number, label: string): void {
  awaited = openText?.noteId === noteId ? null : { noteId, label };
}

function takeFirstLetter(event: KeyboardEvent): void {
  if (!awaited || !isLetterKey(event) || isEditableTarget(event.target)) return;
  const { noteId, label } = awaited;
  awaited = null;
  typeInto(noteId, label);
}
addEventListener('keydown', takeFirstLetter, true);

/** Answers how to take it away again. */
export function offerText(text: OpenText): () => void {
  openText = text;
  awaited = null;
  handOver();
  return () => {
    if (openText === text) openText = null;
  };
}
