/**
 * Which views have something to show. Menus, the tray and the start leave out every way to the others: an entry that
 * leads to an empty window looks broken.
 */
export const BUILT_VIEWS: Readonly<Record<'firstRun' | 'meetings', boolean>> = {
  firstRun: false,
  meetings: true,
};
