/*
 * Keeps this device's sign-in and its team's consent policy in two JSON files in the user's
 * folder, with the device token sealed by the secret store. Loading checks the ids and the cloud's
 * address before it opens the token. If the keychain refuses, the fields that were read stay in
 * memory, and a save that can't seal either writes them back unchanged.
 */
import { join } from 'node:path';
import { type ConsentOrg, consentOrgFrom, teamFrom } from '../../shared/account/teamSummary.ts';
import type { TeamSummary } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { type Fields, fieldsOf, textOf, textOrNull } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { PrivateJsonFile } from '../core/files/privateJsonFile.ts';
import { NoEncryptionError, type SecretStore } from '../core/secrets/secretCrypto.ts';

const ACCOUNT_FILE_VERSION = 1;

/** One sign-in of this device. */
export interface SignedInAccount {
  /** Of the API that issued the token. */
  apiOrigin: string;
  userId: string;
  deviceId: string;
  email: string | null;
  name: string | null;
  deviceToken: string;
  org: TeamSummary | null;
  lastRefreshAt: number | null;
}

/** What an account leaves on the disk. */
export class AccountFiles {
  readonly #account: PrivateJsonFile;
  readonly #consent: PrivateJsonFile;
  readonly #secrets: SecretStore;
  readonly #logger: Logger;
  /** What the account's file holds while the keychain refuses to open it. */
  #unopened: Fields | null = null;

  constructor({ userData, secrets, logger }: { userData: string; secrets: SecretStore; logger: Logger }) {
    this.#account = new PrivateJsonFile(join(userData, 'account.json'));
    this.#consent = new PrivateJsonFile(join(userData, 'team-consent.json'));
    this.#secrets = secrets;
    this.#logger = logger;
  }

  get awaitsKeychain(): boolean {
    return this.#unopened !== null;
  }

  /** A token goes back only to the API that issued it. A file for another one stays until the next sign-in. */
  async loadAccount(apiOrigin: string | null): Promise<SignedInAccount | null> {
    // A failed read is only logged, and then ends like a file without ids.
    const stored = fieldsOf(await this.#account.read().catch(this.#warn('Account file unreadable')));
    const { userId, deviceId, lastRefreshAt } = stored;
    if (typeof userId !== 'string' || typeof deviceId !== 'string') return null;
    if (apiOrigin === null || stored.apiOrigin !== apiOrigin) {
      const message =
        'Stored account is for another Orvane Cloud address. Signed out until you sign in again';
      this.#logger.warn(message, { stored: stored.apiOrigin, current: apiOrigin }, 'account');
      return null;
    }
    this.#unopened = null;
    const token = await this.#openToken(stored.deviceToken).catch((error) => {
      // Only this error means that the keychain may open the token later. After any other the
      // sign-in counts as unreadable, and nothing waits for it.
      if (error instanceof NoEncryptionError) this.#unopened = stored;
      return this.#warn('Device token unreadable')(error);
    });
    // An empty token counts as none.
    if (!token?.value) return null;
    const account = {
      apiOrigin,
      userId,
      deviceId,
      email: textOrNull(stored.email),
      name: textOrNull(stored.name),
      deviceToken: token.value,
      org: teamFrom(stored.org),
      lastRefreshAt: Number.isFinite(lastRefreshAt) ? Number(lastRefreshAt) : null,
    };
    // The token is open by now, so a failed reseal is only logged and the sign-in holds.
    if (token.needsReencrypt) await this.saveAccount(account).catch(this.#warn('Device token reseal failed'));
    return account;
  }

  /** Where nothing can seal the token, the sign-in lasts for this run. A stored one that waits for the keychain stays. */
  saveAccount(account: SignedInAccount): Promise<void> {
    return this.#account.write(async () => {
      // Hands back the sign-in that waits for the keychain. Where none waits this is null, and no
      // file is left. A check that fails counts as no keychain.
      if (!(await this.#secrets.isAvailable().catch(() => false))) return this.#unopened;
      this.#unopened = null;
      const encrypted = (await this.#secrets.encrypt(account.deviceToken)).toString('base64');
      // The sealed token must come after the spread, or the readable one would take its place in
      // the file.
      return { version: ACCOUNT_FILE_VERSION, ...account, deviceToken: { encrypted } };
    });
  }

  async removeAccount(): Promise<void> {
    // Otherwise a later save without a keychain would write the removed sign-in back.
    this.#unopened = null;
    await this.#account.remove().catch(this.#warn("Couldn't remove the account file"));
  }

  loadConsent(): Promise<ConsentOrg | null> {
    // A file that can't be read counts as no policy, without a word in the log.
    return this.#consent.read().then(consentOrgFrom, () => null);
  }

  async saveConsent(consent: ConsentOrg | null): Promise<void> {
    await this.#consent.write(() => consent).catch(this.#warn("Couldn't save the team's consent policy"));
  }

  async idle(): Promise<void> {
    // The manager doesn't wait for the removal after a 401, so its stop waits here for both files.
    await Promise.all([this.#account.idle(), this.#consent.idle()]);
  }

  async #openToken(stored: unknown) {
    const { plain, encrypted } = fieldsOf(stored);
    if (typeof encrypted !== 'string') return { value: textOf(plain), needsReencrypt: false };
    return this.#secrets.decrypt(Buffer.from(encrypted, 'base64'));
  }

  #warn(message: string) {
    // Turns a rejection into null once it is logged, so that the caller can go on.
    return (error: unknown): null => {
      this.#logger.warn(message, { error: messageOf(error) }, 'account');
      return null;
    };
  }
}
