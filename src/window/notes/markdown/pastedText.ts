// Plain text into the editor's document: as the Markdown that it surely is, else letter for letter.
import type { JSONContent } from '@tiptap/core';
import { Fragment, type Node, type Schema } from '@tiptap/pm/model';
import { writeBlocks } from './noteMarkdown.ts';
import { type ReadBlock, readMarkdown } from './readMarkdown.ts';

const EMPHASIS = new Set(['bold', 'italic', 'strike']);
/** Both ways to write it are common. */
const ITALIC = /(^|[\s(])_([^_]+)_(?=$|[\s.,:;!?)])/g;
/** Of words that are bold as well, some write this mark as a line, others as a star. */
const ITALIC_IN_BOLD = /\*\*_|_\*\*/g;
/** Around the link they mean the same. */
const MARKS_IN_LINK = /\[(\*{1,3})([^\]]+)\1\]\(((?:[^()]|\([^()]*\))*)\)/g;
/** As programs write them that know no Markdown: messengers, mails, PDFs. */
const BULLET = /^([ \t]*)[•◦▪‣][ \t]/gm;
const MARKER = /^([ \t]*)(?:[-*]|(\d+\.)) +/;

/** A line at the margin right below an item. An item of 60 to 80 signs may go on there, as mail programs break lines. */
const BELOW_ITEM = /(?<=^(?:[-*+\s]|\d+[.)])(?:.{0,57}|.{80,})\n)(?!(?:[-*+]|\d+[.)])\s)(?=\S)/m;

const textOf = (text: string): JSONContent[] => (text ? [{ type: 'text', text }] : []);

/** Each two line ends beyond those that part two paragraphs stand for an empty one, as in a stored text. */
function plainParagraphs(text: string): JSONContent[] {
  return text.split(/\n[ \t]*\n/).map((paragraph) => ({
    type: 'paragraph',
    content: paragraph
      .split('\n')
      .flatMap((line, index) => [
        ...(index > 0 ? [{ type: 'hardBreak', attrs: { soft: true } }] : []),
        ...textOf(line),
      ]),
  }));
}

/** In "2*3*4" the stars are no emphasis, whatever Markdown says. */
function breaksWord(block: Node): boolean {
  let isBroken = false;
  block.descendants((node, _place, parent, index) => {
    const before = index > 0 ? parent?.child(index - 1) : null;
    const isEmphasis = [...node.marks, ...(before?.marks ?? [])].some(({ type }) => EMPHASIS.has(type.name));
    if (
      isEmphasis &&
      /[\p{Ll}\p{Lu}\p{N}]$/u.test(before?.text ?? '') &&
      /^[\p{Ll}\p{Lu}\p{N}]/u.test(node.text ?? '')
    )
      isBroken = true;
  });
  return isBroken;
}

/** What Markdown leaves to the writer: bullets and their blanks, how deep a list is set in, empty lines, stars. */
const bare = (markdown: string): string =>
  markdown
    .split('\n')
    .map((line) =>
      line
        .trimEnd()
        .replace(MARKER, (_all, indent, number) => `${indent && '\t'}${number ?? '-'} `)
        .replace(ITALIC, '$1*$2*')
        .replace(ITALIC_IN_BOLD, '***')
        .replace(MARKS_IN_LINK, '$1[$2]($3)$1'),
    )
    .filter(Boolean)
    .join('\n');

/** One line that looks like an item may as well be a date or a temperature. */
const isLoneItem = (source: string) =>
  MARKER.test(source) && !/^\s*[-*] +\[[ xX]\]/.test(source) && !source.includes('\n');

/** As the head of a mail has it: "Ana <ana@example.org>". A link would lose the signs around it. */
function isOnlyAddress({ textContent }: Node, source: string): boolean {
  const bareText = source.replace(/<([^\s<>]+@[^\s<>]+)>/g, '$1');
  return bareText !== source && bareText.replace(/\s/g, '') === textContent.replace(/\s/g, '');
}

/** "Dear <name>" is no HTML, though Markdown takes it for that: it has no value, and nothing ends it. */
const PLACEHOLDER = /^<(?![bh]r>)([a-z][a-z\d-]*)[^/=>]*>/i;
const ENDED = /(?<=<\/)[a-z][a-z\d-]*/gi;

/** Else other programs would hide them. */
const withPlaceholders = (json: JSONContent, isPlaceholder: (text: string) => boolean): JSONContent => ({
  ...json,
  ...(isPlaceholder(json.text ?? '') && { marks: json.marks?.filter(({ type }) => type !== 'source') }),
  ...(json.content && { content: json.content.map((part) => withPlaceholders(part, isPlaceholder)) }),
});

function isSurelyMarkdown(json: JSONContent, source: string, schema: Schema): boolean {
  const block = schema.nodeFromJSON(json);
  return (
    !isLoneItem(source) &&
    !breaksWord(block) &&
    !isOnlyAddress(block, source) &&
    bare(writeBlocks(Fragment.from(block))) === bare(source)
  );
}

interface Part {
  /** Null where the source is to be shown as it is. */
  json: JSONContent | null;
  start: number;
  end: number;
}

const isApart = (text: string, before: Part, part: Part) =>
  /\n[ \t]*\n/.test(text.slice(before.end, part.start));

const isText = ({ json }: Part) => json === null || json.type === 'paragraph';

/**
 * "# install" right above "apt install foo" is a comment: as a heading it would lose its mark, and leave the note as
 * a command. Where one is, so are the others with as many marks.
 */
function keepComments(text: string, parts: readonly Part[]): Part[] {
  const depthOf = ({ json }: Part) => (json?.type === 'heading' ? json.attrs?.level : null);
  const depths = parts
    .filter((part, at) => {
      const next = parts[at + 1];
      if (!next || next.start === next.end || isApart(text, part, next)) return false;
      return isText(next) && !MARKER.test(text.slice(next.start, next.end));
    })
    .map(depthOf);
  return parts.map((part) =>
    depthOf(part) && depths.includes(depthOf(part)) ? { ...part, json: null } : part,
  );
}

/** The lines around one that is no Markdown belong to it, as far as nothing parts them. */
function joinLines(text: string, parts: readonly Part[]): Part[] {
  const joined: Part[] = [];
  for (const part of parts) {
    const before = joined.at(-1);
    const belongs =
      before &&
      (!before.json || !part.json) &&
      isText(before) &&
      isText(part) &&
      !isApart(text, before, part);
    if (belongs) joined.splice(-1, 1, { json: null, start: before.start, end: part.end });
    else joined.push(part);
  }
  return joined;
}

/** Markdown takes a line right below a list into its last item, where nobody who writes it wants it. */
const readBlocks = (text: string): ReadBlock[] =>
  readMarkdown(text).flatMap((block) => {
    if (!block.json.type?.endsWith('List')) return block;
    let place = block.start;
    return text
      .slice(block.start, block.end)
      .split(BELOW_ITEM)
      .flatMap((part) => {
        const from = place;
        place += part.length;
        return readMarkdown(part).map(({ json, start, end }) => ({
          json,
          start: from + start,
          end: from + end,
        }));
      });
  });

function readLines(source: string, schema: Schema): JSONContent[] {
  const text = source.replace(BULLET, '$1- ');
  const parts = readBlocks(text).map(({ json, ...block }): Part => {
    const start = block.start === block.end ? block.start : text.lastIndexOf('\n', block.start - 1) + 1;
    const isSure = start === block.end || isSurelyMarkdown(json, text.slice(start, block.end), schema);
    return { json: isSure ? json : null, start, end: block.end };
  });
  const ended = new Set(text.match(ENDED));
  const isPlaceholder = (words: string) => {
    const name = PLACEHOLDER.exec(words)?.[1];
    return name !== undefined && !ended.has(name);
  };
  return joinLines(text, keepComments(text, parts)).flatMap(({ json, start, end }) => {
    const lines = source.slice(start, end);
    const isPlain = !json || (json.type === 'sourceBlock' && isPlaceholder(lines));
    return isPlain ? plainParagraphs(lines) : withPlaceholders(json, isPlaceholder);
  });
}

/** Breaks around a text were dictated, and part it from that which it follows. A single one behind it comes with any copied line. */
export function readPastedText(pasted: string, schema: Schema, isBehindText = false): JSONContent[] {
  const lines = pasted.replace(/\r\n?/g, '\n');
  const text = lines.replace(/^(?:[ \t]*\n)+|\n\s*$/g, '');
  const blocks = text.includes('\n') ? readLines(text, schema) : plainParagraphs(text);
  const before = isBehindText && /^[ \t]*\n/.test(lines) ? plainParagraphs('') : [];
  const behind = text && /\n[ \t]*\n[ \t]*$/.test(lines) ? plainParagraphs('') : [];
  return [...before, ...blocks, ...behind];
}

/** No paragraph keeps a line that is set in, so what has one beside its Markdown is a piece of code. */
export function readPastedCode(pasted: string, schema: Schema): JSONContent[] {
  const blocks = readPastedText(pasted, schema);
  const isSetIn = ({ type, content = [] }: JSONContent) =>
    type === 'paragraph' && content.some(({ text = '' }) => /^(?:\t| {2})/.test(text));
  return blocks.some(isSetIn) ? [{ type: 'codeBlock', content: textOf(pasted.trimEnd()) }] : blocks;
}
