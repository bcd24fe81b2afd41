import type { StandInCloud } from '../../../../tests/servers/cloud/standInCloud.ts';
import { fieldsOf, parseJson, recordsOf, textOf } from '../../../shared/looseJson.ts';
import { sharedCipher } from '../crypto/recordSealing.ts';
import { openUserPrivateKey, unwrapFolderKeys } from '../crypto/teamKeys.ts';
import { decodeRecoveryKey, unwrapWithRecovery } from '../crypto/typedKeys.ts';

/** All that was ever sealed for the team, as somebody on it can read it who keeps whatever the cloud was sent. */
export function readByTeam(cloud: StandInCloud, reader: { email: string; recoveryKey: string }): string {
  const user = cloud.user(reader.email);
  const accountKey = unwrapWithRecovery(
    user.wrappedByRecovery ?? '',
    decodeRecoveryKey(reader.recoveryKey),
    user.id,
  );
  const { publicKey = '', sealedPrivateKey = '' } = user.userKey ?? {};
  const pair = { publicKey, privateKey: openUserPrivateKey(accountKey, sealedPrivateKey) };
  const spaces = new Map(
    [...(cloud.teamOf(user)?.spaces.values() ?? [])].flatMap(({ id, wraps }) => {
      const own = wraps.filter(({ userId }) => userId === user.id);
      const newest = own.sort((one, other) => other.keyVersion - one.keyVersion)[0];
      return newest ? [[id, sharedCipher(unwrapFolderKeys(newest.wrappedKey, pair))] as const] : [];
    }),
  );
  return (cloud.received ?? [])
    .filter(({ method, url }) => method === 'POST' && url.pathname.endsWith('/push'))
    .flatMap(({ url, body }) => {
      const cipher = spaces.get(url.searchParams.get('space') ?? '');
      if (!cipher) return [];
      const changes = recordsOf(fieldsOf(parseJson(body.toString())).changes);
      return changes.map(({ rid, body: sealed }) => JSON.stringify(cipher.open(textOf(rid), textOf(sealed))));
    })
    .join('\n');
}
