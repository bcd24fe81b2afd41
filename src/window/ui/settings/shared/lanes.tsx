/*
 * Says where a job's model runs and offers the link that changes it. `whereLabel` turns a lane
 * into an icon and a short text; `LaneTile` uses the icon, and the run steps use both. `LaneRow`
 * puts tile, title, warning and `ChangeLink` together into one card row. The lane is only read
 * here, and a change is asked for through `onChange`.
 */
import type { TFunction } from 'i18next';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { forMachine } from '../../../machine.ts';
import { type JobLane, lacksModel, laneWarningText } from '../../../settings/jobs/jobLanes.ts';
import type { PickerMode } from '../../../settings/jobs/pickerModes.ts';
import { CardRow, Tile } from '../../kit/cards/index.ts';
import { CloudIcon, type Icon, KeyIcon, LaptopIcon, ServerIcon } from '../../kit/icons/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { TextLink, WarningText } from '../../kit/texts/index.ts';

/**
 * Keyed by picker mode, not by the kind of a lane, so `whereLabel` translates between them:
 * `selfHosted` becomes `self-hosted`, and `provider` becomes `providers` or `orvane`.
 */
export const PICKER_MODE_ICONS: Readonly<Record<PickerMode, Icon>> = {
  local: LaptopIcon,
  providers: KeyIcon,
  'self-hosted': ServerIcon,
  orvane: CloudIcon,
};

export const localWhereLabel = (t: TFunction): string =>
  t(forMachine('settingsView.where.localMac', 'settingsView.where.localComputer'));

/** Where a job runs, in a few words. */
export function whereLabel({ where, logo }: JobLane, t: TFunction): { icon: Icon | null; text: string } {
  // Each case returns and the return type leaves out undefined, so under strict checks a new kind
  // does not compile until it has a case.
  switch (where.kind) {
    case 'local':
      return { icon: PICKER_MODE_ICONS.local, text: localWhereLabel(t) };
    case 'provider':
      // Must come before the texts about keys, or this provider would be described as running on
      // the user's own key.
      if (logo === 'orvane') return { icon: PICKER_MODE_ICONS.orvane, text: t('settingsView.where.cloud') };
      return {
        icon: PICKER_MODE_ICONS.providers,
        text: where.providerName
          ? t('settingsView.where.yourKey', { provider: where.providerName })
          : t('settingsView.where.yourKeyUnset'),
      };
    case 'selfHosted':
      return {
        icon: PICKER_MODE_ICONS['self-hosted'],
        text: where.host
          ? t('settingsView.where.yourServerAt', { host: where.host })
          : t('settingsView.where.yourServer'),
      };
    case 'off':
      return { icon: null, text: t('settingsView.where.off') };
  }
}

/**
 * The logo wins over the icon of the place. A lane that is off has no icon, so without a logo its
 * tile stays empty.
 */
function LaneTile({ lane }: { lane: JobLane }) {
  const { t } = useTranslation();
  const { icon: WhereIcon } = whereLabel(lane, t);
  return <Tile>{lane.logo ? <ProviderLogo id={lane.logo} /> : WhereIcon && <WhereIcon size={16} />}</Tile>;
}

interface ChangeLinkProps extends ComponentProps<'button'> {
  step: string;
  /** There is nothing to change yet. */
  isMissing?: boolean;
}

/** Opens the picker for what a row or a step shows, which `step` names for screen readers. */
export function ChangeLink({ step, isMissing, ...props }: ChangeLinkProps) {
  const { t } = useTranslation();
  // The spoken label adds `Step` to the same key, so both keys need a partner in the translations:
  // `settingsView.runs.choose` goes with `settingsView.runs.chooseStep`.
  const key = isMissing ? 'settingsView.runs.choose' : 'settingsView.runs.change';
  return (
    <TextLink aria-label={t(`${key}Step`, { step })} {...props}>
      {t(key)}
    </TextLink>
  );
}

interface LaneRowProps {
  id: string;
  lane: JobLane;
  title: string;
  /** Where it runs. Gives way to what keeps it from running. */
  description: string;
  step: string;
  onChange(): void;
}

/** One job's model. Without one the title says so, and nothing claims to run. */
export function LaneRow({ id, lane, title, description, step, onChange }: LaneRowProps) {
  const { t } = useTranslation();
  // Stays empty without a warning, which lets `??` below fall back to the description. When the
  // lane has no model neither is shown, and the coloured title alone carries the message.
  const warning = lane.warning && <WarningText>{laneWarningText(lane.warning, t)}</WarningText>;
  return (
    <CardRow
      id={id}
      lead={<LaneTile lane={lane} />}
      title={lane.model ? title : <span className="text-warning">{title}</span>}
      description={lane.model ? (warning ?? description) : undefined}
    >
      <ChangeLink step={step} isMissing={lacksModel(lane.warning)} onClick={onChange} />
    </CardRow>
  );
}
