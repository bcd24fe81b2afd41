import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { formatPercent } from '../../../../shared/home/index.ts';
import { bridge } from '../../../bridge/index.ts';
import {
  downloadEntryKey,
  type LocalModelDownloadEntry,
  LocalModelDownloads,
  useLocalModelStepVisible,
} from '../../../onboarding/localModelDownloads.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { findLocalModel } from '../../../settings/models/modelCatalogs.ts';
import { AppLogoGlyph } from '../../kit/brand/AppLogoGlyph.tsx';
import { classNames } from '../../kit/classNames.ts';
import { IconButton, Progress } from '../../kit/controls/index.ts';
import { CloseIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { ProviderIcon } from '../../kit/providers/ProviderIcon.tsx';

interface DownloadsCardProps {
  placement: 'onboarding' | 'control-panel';
}

/**
 * Above a question that is being written, with the line over it, a note's next step and another card: a download may
 * take an hour.
 */
const PANEL_CORNER =
  'end-7 bottom-[calc(8px+max(var(--kit-pill-corner),anchor(--composer_top,0px)+40px,anchor(--ask-bar_top,0px),anchor(--corner-card_top,0px)))] [anchor-name:--corner-card]';

function placeOf(placement: DownloadsCardProps['placement']): string {
  if (placement === 'control-panel') return PANEL_CORNER;
  // Elsewhere the window's buttons stand in that corner.
  return bridge.getPlatform() === 'darwin' ? 'end-5 top-5' : 'end-5 top-14';
}

function DownloadRow({ entry, onCancel }: { entry: LocalModelDownloadEntry; onCancel(): void }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { id, kind, percentage, installing, error } = entry;
  const { name = id, logo = 'local' } = findLocalModel(kind, id) ?? {};
  return (
    <li className="flex items-center gap-2.5 border-border-subtle border-t py-2.5 ps-3.5 pe-1.5">
      <ProviderIcon provider={logo} className="size-4.5 flex-none" />
      <div className="min-w-0 flex-1">
        <p className="mb-1.5 flex justify-between gap-2">
          <bdi className="truncate font-medium">{name}</bdi>
          <span aria-live="off" className="text-muted-foreground tabular-nums">
            {!error &&
              (installing
                ? t('onboarding.rehaul.local.installing')
                : formatPercent(percentage / 100, locale))}
          </span>
        </p>
        {error ? (
          <p className="wrap-anywhere text-destructive">{error}</p>
        ) : (
          <Progress aria-label={name} value={percentage} className="h-0.75" />
        )}
      </div>
      <IconButton
        label={t('onboarding.rehaul.local.cancelDownload', { model: name })}
        disabled={installing}
        onClick={onCancel}
      >
        <CloseIcon size={14} />
      </IconButton>
    </li>
  );
}

function headingOf(running: readonly LocalModelDownloadEntry[], areInstalling: boolean): string {
  if (running.length === 0) return 'onboarding.rehaul.local.downloads';
  return areInstalling ? 'onboarding.rehaul.local.installing' : 'onboarding.rehaul.local.downloadInProgress';
}

/** Keeps the downloads of local models in sight. It does its work also while it draws nothing. */
export function LocalModelDownloadsCard({ placement }: DownloadsCardProps) {
  const { t } = useTranslation();
  const [downloads] = useState(() => new LocalModelDownloads());
  useEffect(() => downloads.follow(), [downloads]);
  const entries = [...useStore(downloads.entries).values()];
  const isShownByStep = useLocalModelStepVisible();
  if (entries.length === 0 || isShownByStep) return null;

  const running = entries.filter(({ error }) => !error);
  const areInstalling = running.length > 0 && running.every(({ installing }) => installing);
  return (
    <section
      aria-label={t('onboarding.rehaul.local.downloads')}
      aria-live="polite"
      data-no-window-drag
      className={classNames(
        'fixed z-30 w-75 rounded-xl border border-border bg-(--kit-raised) text-xs shadow-(--kit-shadow-menu)',
        placeOf(placement),
      )}
    >
      <p className="flex h-9 items-center gap-2.5 px-3.5 text-muted-foreground">
        <AppLogoGlyph className="h-3 w-4.5 text-foreground" />
        {t(headingOf(running, areInstalling))}
        {areInstalling && <Spinner />}
      </p>
      <ul>
        {entries.map((entry) => (
          <DownloadRow key={downloadEntryKey(entry)} entry={entry} onCancel={() => downloads.cancel(entry)} />
        ))}
      </ul>
    </section>
  );
}
