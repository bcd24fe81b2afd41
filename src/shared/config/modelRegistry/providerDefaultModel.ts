interface Provider {
  readonly models?: ReadonlyArray<{ readonly id: string }>;
  readonly defaultModel?: string | undefined;
}

/** The named default where the provider lists it, else its first model. Empty when it has none. */
export const pickDefaultModelId = ({ models = [], defaultModel }: Provider = {}): string =>
  (models.find(({ id }) => id === defaultModel) ?? models[0])?.id ?? '';
