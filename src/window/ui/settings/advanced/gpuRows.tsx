import { type ReactNode, useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import type { GpuPurpose } from '../../../../shared/bridge/localSpeech.ts';
import type { DownloadProgress, GpuDevice } from '../../../../shared/bridge/localSpeechRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { useLlamaVulkanPack } from '../../../settings/gpu/useLlamaVulkanPack.ts';
import type { useWhisperGpu } from '../../../settings/gpu/useWhisperGpu.ts';
import { useLocalStorage } from '../../../settings/index.ts';
import { formatDownloadedBytes } from '../../../settings/models/modelSizes.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Progress } from '../../kit/controls/index.ts';
import { ErrorText, SuccessNote, TextLink, WarningText } from '../../kit/texts/index.ts';
import { SettingsButton, SettingsSelectRow } from '../shared/index.ts';

/** Where the server names no size, it shows what has arrived. */
function PackProgress({
  progress: { percentage, totalBytes, downloadedBytes },
}: {
  progress: DownloadProgress;
}) {
  const { t } = useTranslation();
  const isOpenEnded = totalBytes === 0 && downloadedBytes > 0;
  const text = isOpenEnded
    ? formatDownloadedBytes(downloadedBytes)
    : t('settingsView.meetings.clean.downloading', { percent: Math.round(percentage) });
  return (
    <div className="flex items-center gap-3 tabular-nums">
      <Progress
        aria-label={t('settingsView.picker.downloading')}
        value={isOpenEnded ? 33.3 : percentage}
        className={classNames('w-32', isOpenEnded && 'settings-sliding')}
      />
      {text}
    </div>
  );
}

/** One engine's pack for graphics cards, as its row shows it. */
interface GpuPack {
  progress: DownloadProgress | null;
  isInstalled: boolean;
  isActivating: boolean;
  isActive: boolean;
  /** What happened in its place, when it did not start. */
  failure: string | null;
  cancel(): void;
  remove(): void;
  retry(): void;
}

/** `offer` is what the row shows while there is no pack. */
function GpuPackRow({
  id,
  title,
  pack,
  offer,
}: {
  id: string;
  title: string;
  pack: GpuPack;
  offer: { description: ReactNode; children?: ReactNode };
}) {
  const { t } = useTranslation();
  if (pack.progress) {
    return (
      <CardRow id={id} title={title} description={<PackProgress progress={pack.progress} />}>
        <SettingsButton onClick={pack.cancel}>{t('gpu.cancel')}</SettingsButton>
      </CardRow>
    );
  }
  if (!pack.isInstalled) return <CardRow id={id} title={title} {...offer} />;
  const resting = pack.isActive ? <SuccessNote>{t('gpu.active')}</SuccessNote> : t('gpu.ready');
  const working = pack.isActivating ? t('gpu.activating') : resting;
  return (
    <CardRow
      id={id}
      title={title}
      description={pack.failure ? <WarningText>{pack.failure}</WarningText> : working}
    >
      <TextLink onClick={pack.remove}>{t('gpu.remove')}</TextLink>
      {pack.failure && <SettingsButton onClick={pack.retry}>{t('gpu.retryActivation')}</SettingsButton>}
    </CardRow>
  );
}

export function WhisperGpuRow({ gpu }: { gpu: ReturnType<typeof useWhisperGpu> }) {
  const { t } = useTranslation();
  if (!gpu.gpuBackend) return null;
  const pack: GpuPack = {
    progress: gpu.gpuDownloading ? gpu.gpuProgress : null,
    isInstalled: gpu.gpuDownloaded,
    isActivating: gpu.gpuActivating,
    isActive: gpu.gpuActive,
    failure: gpu.gpuFailed ? t('gpu.activationFailedDescription') : null,
    cancel: gpu.handleGpuCancel,
    remove: gpu.handleGpuDelete,
    retry: gpu.handleGpuRetry,
  };
  const offer = gpu.gpuOffered
    ? {
        description: gpu.gpuError ? <ErrorText>{gpu.gpuError}</ErrorText> : t('gpu.transcriptionBanner'),
        children: <SettingsButton onClick={gpu.handleGpuDownload}>{t('gpu.enableButton')}</SettingsButton>,
      }
    : { description: t('settingsView.picker.engine.notInBuild') };
  return (
    <GpuPackRow id="whisper-gpu" title={t('settingsView.advanced.whisperGpu')} pack={pack} offer={offer} />
  );
}

export function LlamaVulkanGpuCard() {
  const { t } = useTranslation();
  const gpu = useLlamaVulkanPack();
  const [isDismissed, setDismissed] = useLocalStorage('llamaVulkanBannerDismissed', false);
  const hasError = gpu.error !== null;
  if (!gpu.isInstalled && !gpu.progress && !hasError && (!gpu.hasCard || !gpu.isOffered || isDismissed))
    return null;
  const pack: GpuPack = {
    ...gpu,
    isActivating: gpu.activation === 'running',
    failure:
      gpu.activation === 'failed' && !gpu.isActive ? t('gpu.reasoningActivationFailedDescription') : null,
    retry: gpu.activate,
  };
  const offer = {
    description: hasError ? (
      <ErrorText>{gpu.error || t('gpu.activationFailed')}</ErrorText>
    ) : (
      t('gpu.reasoningBanner')
    ),
    children: (
      <>
        <TextLink onClick={hasError ? gpu.dismissError : () => setDismissed(true)}>
          {t('gpu.dismiss')}
        </TextLink>
        <SettingsButton onClick={gpu.download}>{t('gpu.enableButton')}</SettingsButton>
      </>
    ),
  };
  return <GpuPackRow id="llama-gpu" title={t('settingsView.advanced.llamaGpu')} pack={pack} offer={offer} />;
}

const CARD_TEXTS: Record<GpuPurpose, { title: string; description: string }> = {
  transcription: {
    title: 'settingsView.advanced.transcriptionGpu',
    description: 'settingsView.advanced.transcriptionGpuDescription',
  },
  intelligence: {
    title: 'settingsView.advanced.intelligenceGpu',
    description: 'settingsView.advanced.intelligenceGpuDescription',
  },
};

export function GpuChoiceRow({ purpose, cards }: { purpose: GpuPurpose; cards: readonly GpuDevice[] }) {
  const { t } = useTranslation();
  const { answer: pinned, setAnswer: show } = useServiceAnswer(
    useCallback(() => bridge.getGpuDeviceIndex(purpose), [purpose]),
  );
  return (
    <SettingsSelectRow
      id={`${purpose}-gpu`}
      title={t(CARD_TEXTS[purpose].title)}
      description={t(CARD_TEXTS[purpose].description)}
      options={cards.map(({ uuid, index, name, vramMb }) => ({
        value: uuid,
        label: t('settingsView.advanced.gpuOption', { index, name, memory: Math.round(vramMb / 1024) }),
      }))}
      value={pinned || cards[0]?.uuid || ''}
      onValueChange={(uuid) => {
        show(uuid);
        void bridge.setGpuDeviceIndex(purpose, uuid);
      }}
    />
  );
}
