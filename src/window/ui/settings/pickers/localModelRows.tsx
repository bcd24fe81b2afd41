import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { formatPercent } from '../../../../shared/home/index.ts';
import { isEngineDownloadable } from '../../../settings/jobs/postMeetingEngines.ts';
import type { LocalModelOption } from '../../../settings/models/modelCatalogs.ts';
import type { InstalledModels, ModelActivity } from '../../../settings/models/useInstalledModels.ts';
import type { usePostMeetingEngines } from '../../../settings/models/usePostMeetingEngines.ts';
import { runningPercent } from '../../../settings/models/useQwenAsrDownloads.ts';
import { classNames } from '../../kit/classNames.ts';
import { Progress } from '../../kit/controls/index.ts';
import { CloseIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { Badge } from '../../kit/texts/index.ts';
import { DownloadButton, RadioButton, SettingsButton } from '../shared/index.ts';

interface ModelSummaryProps {
  logo: string;
  name: string;
  size?: string;
  children?: ReactNode;
}

/** A model's mark, name and size, over a line about it. */
export const ModelSummary = ({ logo, name, size, children }: ModelSummaryProps) => (
  <>
    <ProviderLogo id={logo} />
    <span className="min-w-0 flex-1 max-sm:basis-40">
      <span className="flex items-baseline gap-2">
        <bdi className="truncate font-medium">{name}</bdi>
        {size && <bdi className="kit-note flex-none whitespace-nowrap text-[11px] tabular-nums">{size}</bdi>}
      </span>
      {children && <span className="kit-note block">{children}</span>}
    </span>
  </>
);

interface PickerOptionRowProps extends ModelSummaryProps {
  selected: boolean;
  onSelect(): void;
  disabled?: boolean;
  trailing?: ReactNode;
}

export const PickerOptionRow = ({
  selected,
  onSelect,
  disabled,
  trailing,
  ...model
}: PickerOptionRowProps) => (
  <div
    className={classNames(
      'flex items-center',
      selected && 'bg-foreground/3',
      !disabled && 'hover:bg-foreground/3',
    )}
  >
    <RadioButton
      checked={selected}
      disabled={disabled}
      onClick={onSelect}
      className="flex min-h-14 min-w-0 flex-1 items-center gap-3 rounded-xl px-3.5 py-2 text-start -outline-offset-2! disabled:cursor-default disabled:opacity-50"
    >
      <span className="settings-radio" data-checked={selected} />
      <ModelSummary {...model} />
    </RadioButton>
    {trailing && <div className="flex-none pe-3.5">{trailing}</div>}
  </div>
);

export function PickerOptions({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <div role="radiogroup" aria-label={t('common.model')} className="kit-card kit-card-divided">
      {children}
    </div>
  );
}

export function InUseBadge() {
  const { t } = useTranslation();
  return <Badge>{t('settingsView.picker.inUse')}</Badge>;
}

export function DownloadActivity({ activity, onCancel }: { activity: ModelActivity; onCancel?(): void }) {
  const { t, i18n } = useTranslation();
  if (activity.kind === 'installing') {
    return (
      <span className="kit-note flex items-center gap-2">
        <Spinner />
        {t('settingsView.models.installing')}
      </span>
    );
  }
  return (
    <span className="flex items-center gap-2">
      <Progress value={activity.percent} aria-label={t('settingsView.picker.downloading')} className="w-14" />
      <span className="kit-note min-w-8 text-end tabular-nums">
        {formatPercent(activity.percent / 100, i18n.language)}
      </span>
      {onCancel && (
        <SettingsButton
          square
          variant="ghost"
          aria-label={t('settingsView.models.cancelDownload')}
          onClick={onCancel}
        >
          <CloseIcon size={14} />
        </SettingsButton>
      )}
    </span>
  );
}

/** What can be done about a model that is not on the disk yet. */
export function ModelDownloadControl({
  model,
  models,
  onStart,
}: {
  model: LocalModelOption;
  models: InstalledModels;
  onStart?(): void;
}) {
  const { t } = useTranslation();
  const activity = models.activity(model);
  if (activity) return <DownloadActivity activity={activity} onCancel={() => models.cancel(model)} />;
  if (models.isInstalled(model)) return null;
  if (!model.isOffered) return <span className="kit-note">{t('settingsView.models.notIncluded')}</span>;
  return (
    <DownloadButton
      onClick={() => {
        onStart?.();
        void models.download(model);
      }}
    />
  );
}

export type PostMeetingEngines = ReturnType<typeof usePostMeetingEngines>;

/** The same for an engine that brings its own model. */
export function EngineDownloadControl({
  engine,
  engines,
  onStart,
}: {
  engine: ReprocessEngine;
  engines: PostMeetingEngines;
  onStart?(): void;
}) {
  const percent = runningPercent(engines.downloads, engine.model);
  if (percent !== null) return <DownloadActivity activity={{ kind: 'downloading', percent }} />;
  if (!isEngineDownloadable(engine)) return null;
  return (
    <DownloadButton
      onClick={() => {
        onStart?.();
        void engines.startDownload(engine.model);
      }}
    />
  );
}

export function EnginesPending({ loadFailed }: { loadFailed: boolean }) {
  const { t } = useTranslation();
  return (
    <p className="kit-note">
      {loadFailed ? t('settings.meeting.postMeeting.loadFailed') : t('notes.reprocess.loading')}
    </p>
  );
}
