import type { StorageTrouble } from '../bridge/applicationRecords.ts';
import { detailsOf } from '../codedError.ts';

/** By the first that fits. SQLite and the system each have codes of their own. */
const KINDS: ReadonlyArray<readonly [codes: RegExp, trouble: StorageTrouble]> = [
  [/^(SQLITE_FULL|ENOSPC|EDQUOT)$/, 'disk-full'],
  [/^SQLITE_(BUSY|LOCKED)/, 'locked'],
  [/^SQLITE_(CORRUPT|NOTADB)/, 'damaged'],
  [/^(SQLITE_(IOERR|READONLY|CANTOPEN)|EROFS|EIO)/, 'unwritable'],
];

/** Why nothing can be stored now; null for any other failure. An answer that reports one may be given too. */
export function storageTroubleOf(failure: unknown): StorageTrouble | null {
  const { code = '' } = detailsOf(failure);
  return KINDS.find(([codes]) => codes.test(code))?.[1] ?? null;
}
