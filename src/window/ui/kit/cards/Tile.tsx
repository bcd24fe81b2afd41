/*
 * Frames a small mark for the start of a row and hides it from screen readers, which get the row's
 * texts.
 */
import type { ReactNode } from 'react';
import type { Icon } from '../icons/index.ts';
import './card.css';

/** The mark before a row's texts. */
export const Tile = ({ children }: { children: ReactNode }) => (
  <span aria-hidden="true" className="kit-tile">
    {children}
  </span>
);

export const IconTile = ({ icon: Glyph }: { icon: Icon }) => (
  <Tile>
    <Glyph size={16} />
  </Tile>
);
