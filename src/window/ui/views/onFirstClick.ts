import type { MouseEvent } from 'react';

/** For a button that takes its row away: the second click of a double click would hit the row that moves up. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: MouseEvent): void => {
    if (clicks < 2) act();
  };
