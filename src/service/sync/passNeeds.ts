import type { TeamSummary } from '../../shared/bridge/accountRecords.ts';
import type { Translate } from '../../shared/translate.ts';
import type { ExchangeNeeds } from './recordExchange.ts';
import type { Person } from './team/teamTrust.ts';

/** What works with the account key is made anew for each key, and cut off from cloud and database when it goes. */
export interface PassNeeds extends ExchangeNeeds {
  person: Person;
  getOrg(): TeamSummary | null;
  /** The team's folders show another team than the account knows of. */
  teamChanged(): void;
  /** Lets windows know how the shared folders stand. */
  tellShared(): void;
  translate: Translate;
}
