import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import type { ModelEntry } from '../../../../shared/config/modelRegistry/modelEntries.ts';
import { classNames } from '../../kit/classNames.ts';
import { ChipIcon } from '../../kit/icons/index.ts';
import { LogoImage, ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { getRemoteProviderIcon } from '../../kit/providers/providerIcons.ts';
import { RadioButton } from '../shared/index.ts';

export interface ProviderTab {
  id: string;
  name: string;
  /** Without it the tab has no mark. */
  logo?: string;
}

interface ProviderTabsProps {
  providers: readonly ProviderTab[];
  selectedId: string;
  onSelect(id: string): void;
  label: string;
}

/** One chip for each provider or maker. */
export const ProviderTabs = ({ providers, selectedId, onSelect, label }: ProviderTabsProps) => (
  <div role="radiogroup" aria-label={label} className="flex flex-wrap gap-1.5">
    {providers.map(({ id, name, logo }) => (
      <RadioButton
        key={id}
        checked={id === selectedId}
        className={classNames('settings-chip', logo && 'ps-2')}
        onClick={() => onSelect(id)}
      >
        {logo && <ProviderLogo id={logo} />}
        {name}
      </RadioButton>
    ))}
  </div>
);

/** One model of a cloud provider or of a server. */
export interface ModelOption {
  value: string;
  label: string;
  description?: string;
  icon?: string;
  invertInDark?: boolean;
}

export const toModelOption = (
  provider: string,
  { id, name, description, descriptionKey }: ModelEntry & { id: string },
  t: TFunction,
): ModelOption => ({
  value: id,
  label: name,
  description: t(descriptionKey, { defaultValue: description }),
  ...getRemoteProviderIcon(provider),
});

export const MODEL_CARD =
  'kit-focusable flex min-h-10 w-full items-center gap-2.5 px-3.5 py-2 text-start hover:bg-foreground/3';

interface ModelCardProps {
  model: ModelOption;
  isSelected: boolean;
  truncateDescription?: boolean;
}

/** What a row of a model list shows. */
export function ModelCard({
  model: { label, description, icon, invertInDark },
  isSelected,
  truncateDescription,
}: ModelCardProps) {
  return (
    <>
      <span className="settings-radio" data-checked={isSelected} />
      {icon ? (
        <LogoImage icon={icon} invertInDark={invertInDark} />
      ) : (
        <ChipIcon size={16} className="flex-none text-muted-foreground" />
      )}
      <bdi dir="ltr" className={classNames('truncate font-medium', description && 'max-w-[60%] flex-none')}>
        {label}
      </bdi>
      <span
        className={classNames('kit-note min-w-0 flex-1', truncateDescription ? 'truncate' : 'tabular-nums')}
      >
        {description}
      </span>
    </>
  );
}

export interface ModelListProps {
  models: readonly ModelOption[];
  selectedModel: string;
  onModelSelect(model: string): void;
}

export function ModelCardList({
  models,
  selectedModel,
  onModelSelect,
  truncateDescription,
}: ModelListProps & { truncateDescription?: boolean }) {
  const { t } = useTranslation();
  if (models.length === 0) return <p className="kit-note">{t('models.noneAvailable')}</p>;
  return (
    <div role="radiogroup" aria-label={t('common.model')} className="kit-card kit-card-divided">
      {models.map((model) => (
        <RadioButton
          key={model.value}
          checked={model.value === selectedModel}
          className={`${MODEL_CARD} -outline-offset-2!`}
          onClick={() => onModelSelect(model.value)}
        >
          <ModelCard
            model={model}
            isSelected={model.value === selectedModel}
            truncateDescription={truncateDescription}
          />
        </RadioButton>
      ))}
    </div>
  );
}
