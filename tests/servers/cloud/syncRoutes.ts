/*
 * Keeps the key entries of a user's devices and the records they exchange. The first device sets
 * sync up; a further one waits in `pending` until an approval moves it to `approved`. Pull and
 * push work on the log that `logOf` picks, the user's own or a team space's, and are refused
 * before sync is set up. Keys and bodies are stored as they come and never opened.
 */
import { z } from 'zod';
import { type DeviceCall, type RecordLog, Refusal, type Routes } from './cloudState.ts';

const MAX_CHANGES = 500;
const binary = z.base64url();

const push = z.strictObject({
  changes: z.array(
    z.strictObject({
      rid: z.string().length(32),
      kind: z.enum(['folder', 'note', 'dictionary', 'snippet']),
      baseSeq: z.int().nonnegative(),
      body: z.string(),
      deleted: z.boolean(),
    }),
  ),
});

/**
 * Even a team space needs the user's own sync to be set up first. A space is sought only in the
 * user's team, so another team's gives 404.
 */
function logOf({ cloud, user, url }: DeviceCall): RecordLog {
  if (!user.wrappedByRecovery) throw new Refusal(409, 'sync_not_set_up');
  const spaceId = url.searchParams.get('space');
  const log = spaceId === null ? user.log : cloud.teamOf(user)?.spaces.get(spaceId)?.log;
  if (!log) throw new Refusal(404, 'not_found');
  return log;
}

export const syncRoutes: Routes<DeviceCall> = {
  'GET /v1/sync/keys': ({ user }) => ({
    wrappedByRecovery: user.wrappedByRecovery,
    devices: [...user.approved.values()],
    pending: [...user.pending.values()],
  }),
  'PUT /v1/sync/keys': ({ user, device, json }) => {
    // The recovery wrap belongs to the user, the rest to this device's entry.
    const { wrappedByRecovery, ...entry } = z
      .strictObject({ wrappedByRecovery: binary, wrappedForDevice: binary, publicKey: binary })
      .parse(json());
    // Keys can be set up once; only `DELETE /v1/sync` makes room for new ones.
    if (user.wrappedByRecovery) throw new Refusal(409, 'conflict');
    user.wrappedByRecovery = wrappedByRecovery;
    user.approved.set(device.id, { id: device.id, ...entry });
    return {};
  },
  'POST /v1/sync/devices/request': ({ user, device: { id, name }, json }) => {
    const entry = z.strictObject({ publicKey: binary, requestProof: binary }).parse(json());
    // Asking again costs a device its approval, so it is never in both maps.
    user.approved.delete(id);
    user.pending.set(id, { id, name, requestedAt: Date.now(), ...entry });
    return {};
  },
  'POST /v1/sync/devices/:id/approve': ({ cloud, user, device, id, json }) => {
    const approval = z.strictObject({ wrappedForDevice: binary, approvalProof: binary }).parse(json());
    // A device may approve another only if it is approved itself.
    const mayApprove = device.id === id ? cloud.allowsSelfApproval : user.approved.has(device.id);
    if (!mayApprove) throw new Refusal(403, 'not_approved');
    const entry = user.pending.get(id);
    if (!entry) throw new Refusal(404, 'not_found');
    user.pending.delete(id);
    user.approved.set(id, { id, publicKey: entry.publicKey, ...approval });
    return {};
  },
  'GET /v1/sync/pull': (call) => {
    // A missing parameter counts as 0, so without `since` a pull starts from the beginning.
    const [since = 0, limit = 0] = ['since', 'limit'].map((name) => Number(call.url.searchParams.get(name)));
    const newer = logOf(call).since(since);
    const changes = newer.slice(0, Math.min(limit, call.cloud.pageSize));
    // With records 5, 6 and 7 after `since` 4 and a page of two, the cursor is 6 and `more` is
    // true. An empty page leaves the cursor where it was.
    return { changes, cursor: changes.at(-1)?.seq ?? since, more: newer.length > changes.length };
  },
  'POST /v1/sync/push': (call) => {
    const log = logOf(call);
    const { changes } = push.parse(call.json());
    // Checked before anything is stored, so a push that is too large changes nothing.
    if (changes.length > MAX_CHANGES || call.text.length > call.cloud.maxPushBytes) {
      throw new Refusal(413, 'payload_too_large');
    }
    const results = changes.map(({ rid, kind, baseSeq, body, deleted }) => {
      const stored = log.records.get(rid);
      // A stored version 7 against a `baseSeq` of 5 is a conflict. Only that change is left out;
      // the rest of the push is still stored.
      if (stored && stored.seq !== baseSeq) return { rid, conflict: true };
      // A deletion is a new version without a body, so other devices learn of it by pulling.
      return { rid, seq: log.store({ rid, kind, body: deleted ? null : body }) };
    });
    return { results };
  },
  'DELETE /v1/sync': ({ cloud, user, json }) => {
    z.strictObject({ confirm: z.literal('delete') }).parse(json());
    cloud.dropWraps(user);
    // The log itself stays and goes on counting, so no sequence number is given out twice.
    for (const held of [user.approved, user.pending, user.log.records]) held.clear();
    user.wrappedByRecovery = undefined;
    user.userKey = undefined;
    return {};
  },
  'GET /v1/sync/user-key': ({ user }) => user.userKey ?? {},
  'PUT /v1/sync/user-key': ({ cloud, user, json }) => {
    user.userKey = z.strictObject({ publicKey: binary, sealedPrivateKey: binary }).parse(json());
    // Without wraps the user is listed under `missingKeys` again, and a member who holds a space's
    // key can pass it on anew.
    cloud.dropWraps(user);
    return {};
  },
};
