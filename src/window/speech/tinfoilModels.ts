import { singleFlight } from '../../shared/async/singleFlight.ts';
import type { TinfoilCatalogModel } from '../../shared/bridge/reasoningRecords.ts';
import { INFERENCE_SCOPES } from '../../shared/config/inferenceScopes.ts';
import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import {
  type CloudModelDefinition,
  descriptionKeyOf,
} from '../../shared/config/modelRegistry/modelEntries.ts';
import { pickProviderDefaultModel } from '../../shared/config/modelRegistry/providerDefaultModel.ts';
import { bridge } from '../bridge/index.ts';
import { getSettings, recordWithdrawal, setStringSetting } from '../settings/index.ts';
import { isCachedListFresh, readCachedTinfoilModels, writeCachedTinfoilModels } from './tinfoilModelCache.ts';

type Models = readonly CloudModelDefinition[];

const tinfoil = cloudProviders.find(({ id }) => id === 'tinfoil');

/** The confidential provider's chat models. They change on its side, so this window's registry follows them. */
export const getTinfoilModels = (): Models => tinfoil?.models ?? [];

const pickDefaultTinfoilModel = (models: Models) => pickProviderDefaultModel(models, tinfoil?.defaultModel);

function applyTinfoilModels(models: Models): void {
  if (tinfoil) tinfoil.models = models;
}

const lastKnown = readCachedTinfoilModels();
if (lastKnown.models.length > 0) applyTinfoilModels(lastKnown.models);

/** Whether a refresh would be answered without a request. */
export const isTinfoilListFresh = (): boolean => isCachedListFresh(readCachedTinfoilModels());

/** Answers the current list, and asks the provider at most once an hour. After a failure all stays as it was. */
export async function refreshTinfoilModels(): Promise<Models> {
  const cached = readCachedTinfoilModels();
  if (!isCachedListFresh(cached)) return fetchTinfoilModels();
  applyTinfoilModels(cached.models);
  return cached.models;
}

const toCloudModel = (model: TinfoilCatalogModel): CloudModelDefinition => ({
  ...model,
  descriptionKey: descriptionKeyOf('cloud', model.id, 'tinfoil'),
  tokenParam: 'max_tokens',
  supportsTemperature: true,
});

const fetchTinfoilModels = singleFlight(async (): Promise<Models> => {
  const catalogue = await bridge.getTinfoilChatModels();
  if (!Array.isArray(catalogue)) throw new Error('Tinfoil model list is unavailable');
  // That would be a fault of the provider, not the withdrawal of every model.
  if (catalogue.length === 0) throw new Error('Tinfoil returned no chat models');
  const models = catalogue.map(toCloudModel);
  const previous = getTinfoilModels();
  applyTinfoilModels(models);
  writeCachedTinfoilModels(models);
  leaveWithdrawnModels(previous, models);
  return models;
});

/** The next request to a withdrawn model would fail. The user is told once for each. */
function leaveWithdrawnModels(previous: Models, models: Models): void {
  const replacement = pickDefaultTinfoilModel(models);
  if (!replacement) return;
  const settings = getSettings();
  const withdrawn = new Set<string>();
  for (const { storeKeys } of Object.values(INFERENCE_SCOPES)) {
    const model = settings[storeKeys.model];
    if (settings[storeKeys.provider] !== 'tinfoil' || !model || models.some(({ id }) => id === model))
      continue;
    setStringSetting(storeKeys.model, replacement.id);
    withdrawn.add(model);
  }
  for (const model of withdrawn) {
    const from = previous.find(({ id }) => id === model)?.name ?? model;
    recordWithdrawal({ provider: 'Tinfoil', from, to: replacement.name });
  }
}
