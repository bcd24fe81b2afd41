/*
 * Lays out the advanced settings page and holds the rows for performance, debug logging and the
 * reset; the other sections are imported. The rows ask the bridge for what they need and keep
 * their own busy state, while routes and note folders come from the settings store. Switching the
 * debug log reloads its state from the service before the row is free again. The reset leads from
 * a question through the erase to a dialog whose closing relaunches the app.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { IpcResult } from '../../../../shared/ipcResult.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { forMachine, isMac } from '../../../machine.ts';
import { useWhisperGpu } from '../../../settings/gpu/useWhisperGpu.ts';
import { jobRoute, type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { SPEECH_JOB_TAGS } from '../../../settings/jobs/jobs.ts';
import { useStoodInModels } from '../../../settings/models/smallRecogniser.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { Card, CardRow } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { ChevronDownIcon, FolderOpenIcon } from '../../kit/icons/index.ts';
import { useToast } from '../../kit/toasts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  PathText,
  SettingsButton,
  SettingsCardSection,
  SettingsPageHeader,
  SettingsPageSection,
  SettingsToggleRow,
} from '../shared/index.ts';
import { CliSection } from './CliSection.tsx';
import { GpuChoiceRow, LlamaVulkanGpuCard, WhisperGpuRow } from './gpuRows.tsx';
import { UpdatesSection } from './UpdatesSection.tsx';
import { VadSettings } from './VadSettings.tsx';

/** For who has left the computer to itself. */
const RELAUNCH_WITHIN_MS = 10_000;

/**
 * True once a single speech job runs locally on Whisper with a model that is not in stoodIn. With
 * one job in the cloud and one on local Whisper with model "a", an empty stoodIn gives true and
 * ["a"] gives false.
 */
const usesLocalWhisper = (state: SettingsFields, stoodIn: readonly string[]): boolean =>
  SPEECH_JOB_TAGS.map((job) => jobRoute(state, job)).some(
    ({ mode, provider, model }) => mode === 'local' && provider === 'whisper' && !stoodIn.includes(model),
  );

/**
 * The settings are mounted only while the row is open, so hiding them unmounts them.
 */
function VadRows() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <CardRow
        id="vad"
        title={t('settingsView.advanced.vad')}
        description={t('settingsView.advanced.vadDescription')}
      >
        <SettingsButton variant="ghost" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? t('settingsView.advanced.hide') : t('settingsView.advanced.show')}
          <ChevronDownIcon size={14} className={classNames('transition-transform', isOpen && 'rotate-180')} />
        </SettingsButton>
      </CardRow>
      {isOpen && <VadSettings />}
    </>
  );
}

/**
 * A row may draw nothing, which this component cannot know beforehand. The class on the section
 * therefore hides the heading too when no card row has ended up inside.
 */
function PerformanceSection() {
  const { t } = useTranslation();
  const hasVad = usesLocalWhisper(useSettingsStore(), useStoodInModels());
  // Empty until the answer is there. Both choice rows need at least two cards, so they stay away
  // until then and on a computer with a single one.
  const cards = useServiceAnswer(bridge.listGpus).answer ?? [];
  // Called on a Mac as well, since a hook may not depend on a condition; only the rows are left
  // out there. One call serves both the row and the check below.
  const whisperGpu = useWhisperGpu(true);
  // A pack that is already downloaded counts even where it is not offered, so its card can still
  // be chosen.
  const canWhisperUseCards = whisperGpu.gpuOffered || whisperGpu.gpuDownloaded;
  return (
    // Each row decides for itself whether this computer has a use for it.
    <SettingsCardSection
      id="performance"
      label={t('settingsView.advanced.performance')}
      className="not-has-[.kit-card-row]:hidden"
    >
      {hasVad && <VadRows />}
      {!isMac() && <WhisperGpuRow gpu={whisperGpu} />}
      {!isMac() && <LlamaVulkanGpuCard />}
      {cards.length > 1 && canWhisperUseCards && <GpuChoiceRow purpose="transcription" cards={cards} />}
      {cards.length > 1 && <GpuChoiceRow purpose="intelligence" cards={cards} />}
    </SettingsCardSection>
  );
}

/**
 * Turns a rejected request into false, so that callers have one way to fail and the lines after
 * their await are still reached.
 */
const succeeds = (asked: Promise<IpcResult>): Promise<boolean> =>
  asked.then(
    ({ success }) => success,
    () => false,
  );

function DebugLoggingRow() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const {
    answer: debug,
    isSettled,
    reload,
  } = useServiceAnswer(bridge.getDebugState, 'Failed to load debug state');
  const [isSwitching, setSwitching] = useState(false);
  // The name has to be a key under developerSection.toasts that has both a title and a
  // description.
  const tell = (name: string, variant: 'success' | 'destructive') =>
    toast({
      variant,
      title: t(`developerSection.toasts.${name}.title`),
      description: t(`developerSection.toasts.${name}.description`),
    });

  async function change(enabled: boolean): Promise<void> {
    setSwitching(true);
    if (await succeeds(bridge.setDebugLogging(enabled))) {
      logger.refreshLogLevel();
      // The toggle takes its position from the loaded answer and not from the click. Waiting here
      // lets it show the new position before the lock is lifted. After a failed change nothing is
      // reloaded, and it stays where it was.
      await reload();
      tell(enabled ? 'debugEnabled' : 'debugDisabled', 'success');
    } else {
      tell('updateFailed', 'destructive');
    }
    setSwitching(false);
  }

  async function openLogs(): Promise<void> {
    if (!(await succeeds(bridge.openLogsFolder()))) tell('openLogsFailed', 'destructive');
  }

  // The path is shown only while logging is on and the service has named one.
  const description = (
    <>
      {t('settingsView.advanced.debugDescription')}
      {debug?.enabled && debug.logPath && <PathText>{debug.logPath}</PathText>}
    </>
  );

  return (
    <SettingsToggleRow
      id="debug-logging"
      title={t('settingsView.advanced.debug')}
      description={description}
      locked={!isSettled || isSwitching}
      checked={debug?.enabled ?? false}
      onChange={change}
    >
      <SettingsButton variant="ghost" onClick={openLogs}>
        <FolderOpenIcon size={14} />
        {t('settingsView.advanced.logs')}
      </SettingsButton>
    </SettingsToggleRow>
  );
}

function ResetRow() {
  const { t } = useTranslation();
  const { alert, confirm } = useSettingsNavigation();
  // Goes back to false only when the erase gave no result and its dialog is closed. In the other
  // cases the button stays busy until the relaunch.
  const [isErasing, setErasing] = useState(false);
  const { noteFilesEnabled, noteFilesPath } = useSettingsStore();
  const { answer: defaultPath } = useServiceAnswer(bridge.noteFilesGetDefaultPath);

  async function reset(): Promise<void> {
    setErasing(true);
    // Null means that the call itself was rejected. A result whose success is false is something
    // else: the erase did run, so closing its dialog relaunches, whereas closing after null only
    // frees the button.
    const result = await bridge.cleanupApp().catch(() => null);
    // Even an erase that left something behind has closed the database, so only a restart goes on from here.
    const onClose = () => void (result ? bridge.relaunchApp() : setErasing(false));
    if (result?.success) {
      alert({
        title: t('settingsPage.developer.resetAll.successTitle'),
        description: t('settingsPage.developer.resetAll.successDescription'),
        onClose,
      });
      // The dialog and the timer share onClose, so the relaunch comes after ten seconds at the
      // latest, or sooner if the dialog is closed.
      setTimeout(onClose, RELAUNCH_WITHIN_MS);
    } else {
      // No timer runs in this case, so the list of errors stays on the screen until somebody
      // closes it. After null there is no list, and the general sentence stands alone.
      const failure = t('settingsPage.developer.resetAll.failedDescription');
      alert({
        title: t('settingsPage.developer.resetAll.failedTitle'),
        description: [failure, ...(result?.errors ?? [])].join('\n'),
        onClose,
      });
    }
  }

  // With note files switched off the second entry is false and is filtered out. Otherwise it names
  // the folder whose copies stay: the one from the settings, or the default path if none is set.
  const ask = () =>
    confirm({
      title: t('settingsView.advanced.resetConfirmTitle'),
      description: [
        t('settingsPage.developer.resetAll.description'),
        noteFilesEnabled &&
          t('settingsPage.developer.resetAll.copiesStay', { folder: noteFilesPath || defaultPath }),
      ]
        .filter(Boolean)
        .join(' '),
      confirmText: t('settingsView.advanced.resetConfirm'),
      variant: 'destructive',
      onConfirm: reset,
    });

  return (
    <CardRow
      id="reset-orvane"
      title={t('settingsView.advanced.reset')}
      description={t(
        forMachine(
          'settingsView.advanced.resetDescriptionMac',
          'settingsView.advanced.resetDescriptionComputer',
        ),
      )}
    >
      <SettingsButton variant="danger" busy={isErasing} onClick={ask}>
        {t('settingsView.advanced.resetAction')}
      </SettingsButton>
    </CardRow>
  );
}

/**
 * The sections get no data from here and share none through this component, so their order is only
 * the order on the page.
 */
export function AdvancedPage() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.advanced')}
        description={t('settingsView.advanced.description')}
      />
      <UpdatesSection />
      <CliSection />
      <PerformanceSection />
      <SettingsCardSection id="troubleshooting" label={t('settingsView.advanced.troubleshooting')}>
        <DebugLoggingRow />
      </SettingsCardSection>
      <SettingsPageSection id="reset">
        <Card tone="danger">
          <ResetRow />
        </Card>
      </SettingsPageSection>
    </>
  );
}
