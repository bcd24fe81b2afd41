import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { formatPercent } from '../../../../shared/home/index.ts';
import type { LocalModelPicker, LocalModelRowState } from '../../../onboarding/useLocalModelChoice.ts';
import { i18n } from '../../../settings/i18n.ts';
import {
  type LocalModelOption,
  localLlmMakerName,
  localModelDescription,
} from '../../../settings/models/modelCatalogs.ts';
import { roundEtaUnit } from '../../../settings/models/modelSizes.ts';
import { Button, IconButton, Progress } from '../../kit/controls/index.ts';
import { CloseIcon, DownloadTrayIcon } from '../../kit/icons/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { Badge, SuccessNote } from '../../kit/texts/index.ts';
import { MarkTile, OnboardingRow } from '../frame/pieces.tsx';

interface LocalModelRowProps {
  option: LocalModelOption;
  picker: LocalModelPicker;
  /** On the step itself, where no chip names the maker. */
  featured?: boolean;
}

function describe(option: LocalModelOption, featured: boolean, t: TFunction): string {
  const description = localModelDescription(option, t);
  if (option.backend === 'llm') {
    const maker = localLlmMakerName(option.maker);
    return description ? t('onboarding.rehaul.local.makerLine', { maker, description }) : maker;
  }
  const namesMaker = featured && option.maker === 'zavrel';
  return namesMaker ? t('onboarding.rehaul.local.byMaker', { maker: 'Zavrel', description }) : description;
}

function describeProgress(percent: number, secondsLeft: number | null, t: TFunction): string {
  if (secondsLeft === null) return formatPercent(percent / 100, i18n.language);
  const { unit, value } = roundEtaUnit(secondsLeft);
  const key = unit === 's' ? 'onboarding.rehaul.local.etaSeconds' : 'onboarding.rehaul.local.etaMinutes';
  return t('onboarding.rehaul.local.progress', { percent, eta: t(key, { count: value }) });
}

function RowEnd({ option, picker, state }: LocalModelRowProps & { state: LocalModelRowState }) {
  const { t } = useTranslation();
  switch (state.kind) {
    case 'ready':
      return <SuccessNote>{t('onboarding.rehaul.local.ready')}</SuccessNote>;
    case 'installing':
      return <span className="text-muted-foreground text-xs">{t('onboarding.rehaul.local.installing')}</span>;
    case 'downloading':
      return (
        <span className="-me-2 flex items-center gap-1 whitespace-nowrap text-muted-foreground text-xs tabular-nums">
          <span className="min-w-20 text-end">{describeProgress(state.percent, state.secondsLeft, t)}</span>
          <IconButton
            label={t('onboarding.rehaul.local.cancelDownload', { model: option.name })}
            onClick={() => picker.cancel(option)}
          >
            <CloseIcon size={14} />
          </IconButton>
        </span>
      );
    case 'use':
      return (
        <Button
          size="sm"
          variant="outline"
          aria-description={option.name}
          disabled={state.disabled}
          onClick={() => picker.select(option)}
        >
          {t('onboarding.rehaul.local.use')}
        </Button>
      );
    default:
      return (
        <Button
          size="sm"
          variant={picker.isRecommended(option) && !picker.canContinue ? 'default' : 'outline'}
          aria-description={option.name}
          disabled={state.disabled}
          onClick={() => picker.download(option)}
        >
          <DownloadTrayIcon size={14} />
          {t('onboarding.rehaul.local.download')}
        </Button>
      );
  }
}

export function LocalModelRow({ option, picker, featured = false }: LocalModelRowProps) {
  const { t } = useTranslation();
  const state = picker.stateOf(option);
  const isRunning = state.kind === 'downloading' || state.kind === 'installing';
  return (
    <li data-model={option.id} className="relative border-border-subtle not-first:border-t">
      <OnboardingRow
        leading={
          <MarkTile>
            <ProviderLogo id={option.logo} />
          </MarkTile>
        }
        title={<bdi>{option.name}</bdi>}
        badge={
          <>
            <bdi className="font-normal text-muted-foreground text-xs">{option.size}</bdi>
            {picker.isRecommended(option) && <Badge>{t('common.recommended')}</Badge>}
          </>
        }
        body={describe(option, featured, t)}
      >
        <RowEnd option={option} picker={picker} state={state} />
      </OnboardingRow>
      {isRunning && (
        <Progress
          aria-label={option.name}
          value={state.kind === 'downloading' ? state.percent : 100}
          className="absolute start-17 end-4.5 bottom-1 h-0.75 w-auto"
        />
      )}
    </li>
  );
}
