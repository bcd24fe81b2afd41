interface Provider {
  readonly models?: ReadonlyArray<{ readonly id: string }>;
  readonly defaultModel?: string | undefined;
}

/** The named default where it is listed, else the first model: lists begin with the preferred one. */
export const pickProviderDefaultModel = <Model extends { readonly id: string }>(
  models: readonly Model[] = [],
  defaultModel?: string,
): Model | undefined => models.find(({ id }) => id === defaultModel) ?? models[0];

/** Empty when the provider has no models. */
export const pickDefaultModelId = ({ models, defaultModel }: Provider = {}): string =>
  pickProviderDefaultModel(models, defaultModel)?.id ?? '';
