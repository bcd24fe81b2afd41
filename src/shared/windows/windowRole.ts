/** The pill has a page of its own, as its user waits for it. The others share one: its query says which of them it is. */
export const PAGES = {
  'meeting-notification': '/?meeting-notification=true',
  'agent-dictation-pill': '/?agent-dictation-pill=true',
  'control-panel': '/?panel=true',
  pill: '/pill.html',
} as const;

export type WindowRole = keyof typeof PAGES;

export const windowRoleOf = ({
  pathname,
  search,
}: Pick<URL, 'pathname' | 'search'>): WindowRole | undefined =>
  (Object.keys(PAGES) as WindowRole[]).find((role) => PAGES[role] === pathname + search);
