interface CloudProviderOption {
  readonly id: string;
  readonly models?: ReadonlyArray<{ readonly id: string }>;
}

interface CloudProviderChoice {
  selectedProvider: string;
  selectedModel: string;
  /** What the picker offers, in the order shown. */
  allowedProviders: readonly CloudProviderOption[];
  /** The user has entered an address of their own. */
  hasCustomUrl: boolean;
}

interface CloudProviderSelection {
  provider: string;
  model: string;
}

/** Repairs a provider and model that a picker does not offer together; null when they may stay. */
export function reconcileCloudProviderSelection(choice: CloudProviderChoice): CloudProviderSelection | null {
  const { selectedProvider, selectedModel, allowedProviders, hasCustomUrl } = choice;
  if (selectedProvider === 'custom') return null;

  const selected = allowedProviders.find(({ id }) => id === selectedProvider);
  const offersModel = ({ models = [] }: CloudProviderOption) =>
    models.length === 0 || models.some(({ id }) => id === selectedModel);
  if (selected && offersModel(selected)) return null;

  const [firstAllowed] = allowedProviders;
  if (!selected && (hasCustomUrl || !firstAllowed)) {
    return { provider: 'custom', model: selectedModel || 'whisper-1' };
  }
  const repaired = selected ?? firstAllowed;
  return repaired ? { provider: repaired.id, model: repaired.models?.[0]?.id ?? '' } : null;
}
