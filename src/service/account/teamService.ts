import { isDeepStrictEqual } from 'node:util';
import { summarizeTeam, TEAM_NAME_MAX } from '../../shared/account/teamSummary.ts';
import type { TeamResult, TeamSummary } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { fieldsOf, textOf } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { AccountManager } from './accountManager.ts';
import { refused } from './browserSignIn.ts';
import { errorCode } from './cloudRequest.ts';

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;

/** Reads, creates and leaves a team. Invitations, roles and policies are set on the team's web page. */
export class TeamService {
  readonly #account: AccountManager;
  readonly #logger: Logger;

  constructor(account: AccountManager, logger: Logger) {
    this.#account = account;
    this.#logger = logger;
  }

  /** What the account knows of the team decides on consent and on how long notes are kept, so it keeps up. */
  async getTeam(): Promise<TeamResult> {
    const read = async () => {
      const team = summarizeTeam(fieldsOf(await this.#account.apiRequest('GET', '/v1/team')).team);
      if (!isDeepStrictEqual(team, this.#account.getOrg())) await this.#account.refresh('team-changed');
      return team;
    };
    return { team: null, ...(await this.#whenReady(read)) };
  }

  async createTeam(typedName: unknown): Promise<TeamResult> {
    const name = textOf(typedName).replace(CONTROL_CHARACTERS, '').trim();
    if (name === '' || name.length > TEAM_NAME_MAX) return refused('invalid_name');
    return this.#whenReady(async () => {
      const answer = await this.#account.apiRequest('POST', '/v1/team', { name });
      await this.#changed('Created a team', 'team-created');
      return summarizeTeam(fieldsOf(answer).team);
    });
  }

  leaveTeam(): Promise<TeamResult> {
    return this.#whenReady(async (userId) => {
      await this.#account.apiRequest('DELETE', `/v1/team/members/${encodeURIComponent(userId)}`);
      await this.#changed('Left the team', 'team-left');
      return null;
    });
  }

  async #whenReady(act: (userId: string) => Promise<TeamSummary | null>): Promise<TeamResult> {
    if (!this.#account.isConfigured()) return refused('not_configured');
    const account = this.#account.getAccount();
    if (!account) return refused('signed_out');
    try {
      return { success: true, team: await act(account.userId) };
    } catch (error) {
      return refused(errorCode(error), messageOf(error));
    }
  }

  async #changed(message: string, reason: string): Promise<void> {
    this.#logger.info(message, undefined, 'account');
    await this.#account.refresh(reason);
  }
}
