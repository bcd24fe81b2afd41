/*
 * Creates the one reasoning service of this window and hands it the window's fetch, bridge,
 * settings, account, storage and log.
 */
import { messageOf } from '../../shared/messageOf.ts';
import { getAccountState } from '../account/accountStore.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import { providerFetch, registerProxiedOrigin } from '../providers/providerFetch.ts';
import { flushPendingSecretWrites, getSettings, i18n } from '../settings/index.ts';
import { refreshTinfoilModels } from '../speech/tinfoilModels.ts';
import { ReasoningService } from './reasoningService.ts';

/** This window's. The service ends a page's requests when the page goes. */
export const reasoningService = new ReasoningService({
  fetch: providerFetch,
  registerProxiedOrigin,
  bridge,
  getSettings,
  getAccountState,
  flushKeys: flushPendingSecretWrites,
  // Nobody waits for the refresh, so a failure is caught and logged here.
  refreshTinfoilModels: () =>
    void refreshTinfoilModels().catch((error) =>
      logger.logReasoning('TINFOIL_MODELS_NOT_REFRESHED', { error: messageOf(error) }),
    ),
  storage: localStorage,
  // The call goes through i18n each time, which keeps its receiver and follows its current
  // language.
  translate: (key) => i18n.t(key),
  log: logger.logReasoning,
});
