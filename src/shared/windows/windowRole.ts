/** All windows load the one page; its query says which of them it is. */
export const PAGE_QUERIES = {
  'meeting-notification': '?meeting-notification=true',
  'agent-dictation-pill': '?agent-dictation-pill=true',
  'control-panel': '?panel=true',
  pill: '',
} as const;

export type WindowRole = keyof typeof PAGE_QUERIES;

export const windowRoleOf = (query: string): WindowRole | undefined =>
  (Object.keys(PAGE_QUERIES) as WindowRole[]).find((role) => PAGE_QUERIES[role] === query);
