import { parakeetModels } from '../../shared/config/modelRegistry/speechModels.ts';
import { getModelType } from '../../shared/speech/parakeetModelInfo.ts';

/** Who made a sherpa model. */
export function getASRModelOrganization(model: string): string {
  const organization = Object.hasOwn(parakeetModels, model) && parakeetModels[model]?.organization?.id;
  return organization || (getModelType(model) === 'cohere-transcribe' ? 'cohere' : 'nvidia');
}

const recommended = Object.entries(parakeetModels).find(([, model]) => model.recommended);

/** What the local engine starts on before the user has chosen a model. */
export const DEFAULT_LOCAL_ASR_SELECTION = { provider: 'nvidia', modelId: recommended?.[0] ?? '' } as const;
