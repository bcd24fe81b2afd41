/** A click handler for what must not happen twice at a double click: a new note, a call that opens. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: { detail: number }): void => {
    if (clicks <= 1) act();
  };
