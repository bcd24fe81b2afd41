const LINK = /!?\[([^\]]*)\]\([^)]*\)/g;
const MARKS = /^(#+|>|[-*+]) +|\*\*|`/gm;

/** The first words of a Markdown text without its commonest marks, for a row of one line. */
export const markdownPreview = (content: string, length = 200): string =>
  content.slice(0, length).replace(LINK, '$1').replace(MARKS, '');
