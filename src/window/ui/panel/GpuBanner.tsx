import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useShallow } from 'zustand/react/shallow';
import { bridge } from '../../bridge/index.ts';
import { openSettings, usePanelStore } from '../../panel/panelNavigation.ts';
import { readFlag, writePreference } from '../../preferences.ts';
import { eligibleGpuOffers, type GpuOffers } from '../../settings/gpu/eligibleGpuOffers.ts';
import { useGpuBannerAvailability } from '../../settings/gpu/useGpuBannerAvailability.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { Button } from '../kit/controls/index.ts';
import { BoltIcon } from '../kit/icons/index.ts';
import { Callout, PAGE_COLUMN } from '../kit/page/index.ts';

const DISMISSED = 'gpuBannerDismissedUnified';

function sectionOf({ transcription, intelligence }: GpuOffers): string {
  if (transcription) return 'transcription';
  return intelligence === 'dictationAgent' ? 'dictationAgent' : 'intelligence';
}

export function GpuBanner() {
  const { t } = useTranslation();
  const [dismissed, setDismissed] = useState(() => readFlag(DISMISSED));
  const offers = useGpuBannerAvailability({
    eligible: useSettingsStore(useShallow(eligibleGpuOffers)),
    settingsOpen: usePanelStore(({ settingsOpen }) => settingsOpen),
    platform: bridge.getPlatform(),
    dismissed,
  });
  if (dismissed || (!offers.transcription && !offers.intelligence)) return null;
  return (
    <div className={`${PAGE_COLUMN} @container -mb-4 px-8 pt-6 lg:px-14`}>
      <Callout
        icon={BoltIcon}
        title={t('controlPanel.gpu.bannerTitle')}
        dismissLabel={t('controlPanel.gpu.dismissButton')}
        onDismiss={() => {
          writePreference(DISMISSED, true);
          setDismissed(true);
        }}
        actions={
          <Button variant="outline" size="sm" onClick={() => openSettings(sectionOf(offers))}>
            {t('controlPanel.gpu.enableButton')}
          </Button>
        }
      >
        {t('controlPanel.gpu.bannerDescription')}
      </Callout>
    </div>
  );
}
