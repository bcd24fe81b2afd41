import { accountMembers, teamMembers } from '../../shared/bridge/account.ts';
import type { Hub } from '../core/hub/hub.ts';
import { AccountManager, type AccountManagerNeeds } from './accountManager.ts';
import { BrowserSignIn, type BrowserSignInNeeds } from './browserSignIn.ts';
import { type CloudConfig, loadCloudConfig } from './cloudConfig.ts';
import { TeamService } from './teamService.ts';

interface AccountNeeds
  extends Omit<AccountManagerNeeds, 'config' | 'push'>,
    Omit<BrowserSignInNeeds, 'account'> {
  hub: Hub;
  config?: CloudConfig;
}

/** The optional account in the maker's cloud, and its team. Nothing is read or sent before its `init`. */
export function createAccount({ hub, config = loadCloudConfig(), ...needs }: AccountNeeds): AccountManager {
  const account = new AccountManager({ ...needs, config, push: hub.push });
  const browser = new BrowserSignIn({ ...needs, account });
  const team = new TeamService(account, needs.logger);
  hub.handle(accountMembers, {
    accountGetState: () => account.getState(),
    accountSignIn: () => browser.signIn(),
    accountCancelSignIn: () => browser.cancelSignIn(),
    accountReopenSignIn: () => browser.reopenSignIn(),
    accountSignOut: () => browser.signOut(),
    accountRefresh: () => account.refresh('manual'),
    accountOpenWeb: (_window, page) => browser.openWebSession(page),
  });
  hub.handle(teamMembers, {
    teamGet: () => team.getTeam(),
    teamCreate: (_window, name) => team.createTeam(name),
    teamLeave: () => team.leaveTeam(),
  });
  return account;
}
