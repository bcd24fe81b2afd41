/** Joins the names that are there. A view's own classes win over the kit's, whose styles stand in a lower layer. */
export const classNames = (...names: Array<string | false | undefined>): string =>
  names.filter(Boolean).join(' ');
