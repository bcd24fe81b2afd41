import { fieldsOf, parseJson, textOf } from '../looseJson.ts';

/** What a copy of replaced texts says of the note that they stood in. Undefined for any other note. */
export const earlierOf = (transcriptMeta: unknown): unknown =>
  fieldsOf(parseJson(textOf(transcriptMeta))).earlierOf;
