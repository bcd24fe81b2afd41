import type { CliBridgeReply, WireCode } from '../../../shared/cli/cliProtocol.ts';
import type { CliCommand } from '../../../shared/cli/cliRoutes.ts';
import type { Fields } from '../../../shared/looseJson.ts';
import { positiveIdOrNull } from '../../storage/values.ts';

export interface RouteRequest {
  /** As it stands in the address; empty for a route without one. */
  id: string;
  query: URLSearchParams;
  body: Fields;
  /** Fires when the caller hangs up. */
  signal: AbortSignal;
}

/** A route without content answers nothing. */
type RouteHandler = (request: RouteRequest) => CliBridgeReply | undefined | Promise<CliBridgeReply>;
export type RouteHandlers = Record<CliCommand, RouteHandler>;

/** A request that the caller got wrong. Any other failure is the application's own. */
export class Refusal extends Error {
  readonly code: WireCode;

  constructor(code: WireCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const invalid = (message: string) => new Refusal('validation_error', message);
export const notFound = (message: string) => new Refusal('not_found', message);

export const item = (data: unknown): CliBridgeReply => ({ data });
/** Its entries are read and sent one after the other, while others have their turns. */
export const list = (data: Iterable<unknown>): CliBridgeReply => ({
  data,
  has_more: false,
  next_cursor: null,
});

export function requireId({ id }: RouteRequest, label: string): number {
  const number = positiveIdOrNull(Number(id));
  if (number === null) throw notFound(`Invalid ${label} id`);
  return number;
}

export function parsePositiveIntQuery({ query }: RouteRequest, key: string): number | null {
  const text = query.get(key);
  const number = positiveIdOrNull(Number(text));
  if (text && number === null) throw invalid(`Query parameter '${key}' must be a positive integer`);
  return number;
}

export function parseFlagQuery({ query }: RouteRequest, key: string): boolean {
  const text = query.get(key) ?? '';
  if (!['', '0', 'false', '1', 'true'].includes(text))
    throw invalid(`Query parameter '${key}' must be 0 or 1`);
  return text === '1' || text === 'true';
}
