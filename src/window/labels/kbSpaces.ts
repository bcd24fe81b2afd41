/*
 * Matches what the user typed against the known knowledge base spaces and turns it into the value
 * that a label stores, or lists those spaces as two sorted groups of choices. Storing and listing
 * share one rule for the value: the slug first, else the id.
 */
import type { KbSpaceHint } from '../../shared/bridge/labelRecords.ts';

export interface SpaceChoice {
  value: string;
  label: string;
}

/** What a label stores: the knowledge base files notes by it. */
const spaceValue = ({ slug, id }: KbSpaceHint): string => slug ?? id ?? '';

const findSpace = (text: string, spaces: readonly KbSpaceHint[]) =>
  spaces.find(({ slug, id, name }) =>
    [slug, id, name].some((known) => known?.toLowerCase() === text.trim().toLowerCase()),
  );

/**
 * Empty text passes, since it names no space that could be unknown.
 */
export const isKnownSpace = (text: string, spaces: readonly KbSpaceHint[]): boolean =>
  text.trim() === '' || findSpace(text, spaces) !== undefined;

/**
 * Text that matches no space is kept, only trimmed: "other " gives "other".
 */
export function resolveSpaceValue(text: string, spaces: readonly KbSpaceHint[]): string {
  const space = findSpace(text, spaces);
  return space ? spaceValue(space) : text.trim();
}

export function groupSpaces(spaces: readonly KbSpaceHint[]) {
  const choices = (isPrivate: boolean): SpaceChoice[] =>
    spaces
      .filter((space) => Boolean(space.private) === isPrivate)
      .map((space) => ({ value: spaceValue(space), label: space.name ?? spaceValue(space) }))
      .sort((one, other) => one.label.localeCompare(other.label, undefined, { sensitivity: 'base' }));
  return { privateSpaces: choices(true), otherSpaces: choices(false) };
}
