import { useEffect, useRef, useState } from 'react';
import { fieldsOf, parseJson, textOf } from '../shared/looseJson.ts';
import { readPreference, removePreference, writePreference } from './preferences.ts';

/** What was typed into a form and is neither sent nor saved, by field. */
export type Draft = Readonly<Record<string, string>>;

const storedUnder = (place: string) => `draft.${place}`;

const readDraft = (place: string): Draft =>
  Object.fromEntries(
    Object.entries(fieldsOf(parseJson(readPreference(storedUnder(place)) ?? ''))).map(([field, text]) => [
      field,
      textOf(text),
    ]),
  );

export const hasDraft = (place: string): boolean => readPreference(storedUnder(place)) !== null;

/** For another place, where one writes on. */
export function takeDraft(place: string): Draft {
  const draft = readDraft(place);
  removePreference(storedUnder(place));
  return draft;
}

const additions = new EventTarget();

/** What was typed before its form stood, or spoken for it. */
export function addToDraft(place: string, field: string, typed: string): void {
  const draft = readDraft(place);
  writePreference(storedUnder(place), JSON.stringify({ ...draft, [field]: (draft[field] ?? '') + typed }));
  additions.dispatchEvent(new Event(place));
}

/** A look elsewhere, a press of Escape or a quit takes no typed word away: it is there when one comes back to `place`. */
export function useDraft(place: string): [Draft, (next: Draft) => void, latest: () => Draft] {
  const [held, setHeld] = useState(() => ({ place, texts: readDraft(place) }));
  const latest = useRef(held);
  if (latest.current.place !== place) latest.current = { place, texts: readDraft(place) };
  useEffect(() => {
    const read = () => {
      latest.current = { place, texts: readDraft(place) };
      setHeld(latest.current);
    };
    additions.addEventListener(place, read);
    return () => additions.removeEventListener(place, read);
  }, [place]);
  const keep = (texts: Draft) => {
    latest.current = { place, texts };
    setHeld(latest.current);
    if (Object.keys(texts).length > 0) writePreference(storedUnder(place), JSON.stringify(texts));
    else removePreference(storedUnder(place));
  };
  return [latest.current.texts, keep, () => latest.current.texts];
}
