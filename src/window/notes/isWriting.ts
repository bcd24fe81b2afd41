/** In the title or in a text: what he types next must find its place. */
export const isWriting = (): boolean =>
  document.activeElement?.matches('.note-title, .rich-text-editor-content') === true;
