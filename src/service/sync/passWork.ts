import { statusOf } from '../account/cloudRequest.ts';
import { personalCipher } from './crypto/recordSealing.ts';
import type { PassNeeds } from './passNeeds.ts';
import { RecordExchange, type Space } from './recordExchange.ts';
import { errorInfo } from './syncError.ts';
import { PERSONAL } from './syncPayload.ts';
import { SharedFolders } from './team/sharedFolders.ts';

export const MAX_CONFLICT_ROUNDS = 3;

/** The work of a pass, for as long as one person is signed in and holds one account key. */
export class PassWork {
  readonly shared: SharedFolders;
  readonly #needs: PassNeeds;
  readonly #exchange: RecordExchange;
  readonly #personal: Space;
  /** An older version may have left what it didn't know. */
  #isUpToDate = false;

  constructor(needs: PassNeeds) {
    this.#needs = needs;
    this.#exchange = new RecordExchange(needs);
    this.shared = new SharedFolders(needs, this.#exchange);
    this.#personal = { id: PERSONAL, cipher: personalCipher(needs.person.accountKey) };
    needs.store.rows.self = needs.person.userId;
  }

  /** Answers how many records still race with another device. */
  async exchangeAll(): Promise<number> {
    const { store, emit, breathe } = this.#needs;
    await breathe();
    emit(store.notes.landHeldTranscripts());
    if (!this.#isUpToDate) {
      emit(store.incoming.landKnownFields());
      store.records.rewindForNewKinds();
      this.#isUpToDate = true;
    }
    store.records.seedMissing();
    const shared = new Set(await this.shared.prepare());
    for (let round = 1; ; round++) {
      const conflicts = await this.#round(shared);
      if (conflicts === 0 || round === MAX_CONFLICT_ROUNDS) return conflicts;
    }
  }

  /** Only personal records move a row into a shared space. So they are pulled first, and pushed once it is there. */
  async #round(shared: Set<Space>): Promise<number> {
    let conflicts = 0;
    await this.#exchange.pull(this.#personal);
    await this.#forEach(shared, async (space) => {
      if (this.shared.isOpen(space.id)) await this.#exchange.pull(space);
    });
    await this.#forEach(shared, async (space) => {
      if (this.shared.mayWrite(space.id)) conflicts += await this.#exchange.push(space);
    });
    return conflicts + (await this.#exchange.push(this.#personal));
  }

  /** A space that the cloud does not find is left out for the rest of the pass. */
  async #forEach(shared: Set<Space>, step: (space: Space) => Promise<void>): Promise<void> {
    for (const space of shared) {
      try {
        await step(space);
      } catch (error) {
        if (statusOf(error) !== 404) throw error;
        const { code } = errorInfo(error);
        shared.delete(space);
        if (code === 'not_found') this.shared.miss(space.id);
        else this.#needs.logger.warn('A shared folder answered 404', { code }, 'sync');
      }
    }
  }
}
