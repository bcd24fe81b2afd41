import type { NoteLabelLink } from '../../../shared/bridge/labelRecords.ts';

/** Whether the user decided on this label. A rejection is always the user's. */
export const isConfirmed = ({ state, source, confirmed_at }: NoteLabelLink): boolean =>
  state === 'rejected' || source === 'user' || Boolean(confirmed_at);
