import { PRODUCT_SLUG } from '../brand.ts';

export const BRIDGE_HOST = '127.0.0.1';
export const BRIDGE_FILE_VERSION = 1;
/** From the user's home folder. */
export const BRIDGE_FILE_PATH = [`.${PRODUCT_SLUG}`, 'cli-bridge.json'] as const;

/** The tool's main script, in its folder. */
export const CLI_SCRIPT_NAME = 'main.cjs';

/** How programs of the same user find the running application. Only that user can read it. */
export interface BridgeFile {
  version: number;
  port: number;
  token: string;
}

/**
 * Answers anybody's `question` with its HMAC-SHA256 under the token, in hex. After a crash the file stays, and somebody
 * else may have the port: a caller can tell before it says anything.
 */
export const PROOF_PATH = '/v1/proof';

export const STATUS_OF_CODE = {
  validation_error: 400,
  unauthorized: 401,
  forbidden: 403,
  not_found: 404,
  transcript_busy: 409,
  changed_since_read: 409,
  internal_error: 500,
} as const;

export type WireCode = keyof typeof STATUS_OF_CODE;

/** No route pages; the two fields of a list fix its shape for callers. */
export type CliBridgeReply =
  | { data: unknown }
  | { data: Iterable<unknown>; has_more: false; next_cursor: null }
  | { error: { code: WireCode; message: string } };
