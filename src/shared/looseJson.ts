// Reading JSON that somebody else wrote: what is missing or of another type reads as empty.
import { attempt } from './attempt.ts';

export type Fields = Readonly<Record<string, unknown>>;

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
export const isText = (value: unknown): value is string => typeof value === 'string';
export const hasTextContent = (value: unknown): value is string => isText(value) && value.trim() !== '';
export const textOf = (value: unknown): string => (isText(value) ? value : '');
export const textOrNull = (value: unknown): string | null => (isText(value) ? value : null);
/** No endless one, which JSON cannot hold. */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);
export const numberOrNull = (value: unknown): number | null => (isNumber(value) ? value : null);

/** The fields of every entry of a list. */
export const recordsOf = (value: unknown): Fields[] => listOf(value).map(fieldsOf);

/** Undefined for a text that is no JSON. */
export const parseJson = (text: string): unknown => attempt<unknown>(() => JSON.parse(text), undefined);
