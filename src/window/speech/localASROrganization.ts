import { parakeetModels } from '../../shared/config/modelRegistry/speechModels.ts';
import { getModelType } from '../../shared/speech/parakeetModelInfo.ts';

/** The makers of local speech models, in the order of the pickers' tabs. */
export const LOCAL_ASR_ORGANIZATIONS = [
  { id: 'zavrel', name: 'Zavrel' },
  { id: 'whisper', name: 'OpenAI' },
  { id: 'nvidia', name: 'NVIDIA' },
  { id: 'cohere', name: 'Cohere' },
] as const;

/** Who made a sherpa model. */
export function getASRModelOrganization(model: string): string {
  const organization = Object.hasOwn(parakeetModels, model) && parakeetModels[model]?.organization?.id;
  return organization || (getModelType(model) === 'cohere-transcribe' ? 'cohere' : 'nvidia');
}

/** The tab of a selection. Settings name the engine, and one engine runs the models of several makers. */
export const getSelectedASROrganization = (provider: string, model: string): string =>
  provider === 'nvidia' ? getASRModelOrganization(model) : provider;

/** Whether a tab's models run on the sherpa server. */
export const usesParakeetManager = (organization: string): boolean =>
  ['zavrel', 'nvidia', 'cohere'].includes(organization);

const recommended = Object.entries(parakeetModels).find(([, model]) => model.recommended);

/** What the local engine starts on before the user has chosen a model. */
export const DEFAULT_LOCAL_ASR_SELECTION = { provider: 'nvidia', modelId: recommended?.[0] ?? '' } as const;
