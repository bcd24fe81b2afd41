import { inBackground } from '../inBackground.ts';

/** The lists in sight stay as they are when it fails. */
export const loadInBackground = (loading: Promise<unknown>): void =>
  inBackground(loading, 'Failed to load notes', 'notes');
