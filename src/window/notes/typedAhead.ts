// Keys that are pressed for a note whose text is still on its way to the screen.

/** The text of the note that is open. Takes the focus too, unless the user has gone elsewhere meanwhile. */
interface OpenText {
  noteId: number;
  take(typed: string, hasFocus: boolean): void;
}

/** Has the focus as long as the text is not there. */
let catcher: HTMLTextAreaElement | null = null;
let isComposing = false;
/** Null until the note is made. */
let wantedNoteId: number | null = null;
let openText: OpenText | null = null;

function handOver(): void {
  // An input method would lose the word that it is writing
  if (!catcher || isComposing || !openText || openText.noteId !== wantedNoteId) return;
  const field = catcher;
  catcher = null;
  openText.take(field.value, document.activeElement === field);
  field.remove();
}

/** Call `sendTypingTo` next, or `dropTyping`. */
export function catchTyping(label: string): void {
  const field = document.createElement('textarea');
  field.className = 'sr-only';
  field.ariaLabel = label;
  field.value = catcher?.value ?? '';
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
  // A menu takes it back once as it closes
  setTimeout(() => field.isConnected && field.focus({ preventScroll: true }));
}

export function dropTyping(): void {
  catcher?.remove();
  catcher = null;
}

export function sendTypingTo(noteId: number): void {
  wantedNoteId = noteId;
  handOver();
}

/** Answers how to take it away again. */
export function offerText(text: OpenText): () => void {
  openText = text;
  handOver();
  return () => {
    if (openText === text) openText = null;
  };
}
