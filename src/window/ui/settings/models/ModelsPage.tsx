import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { forMachine } from '../../../machine.ts';
import { useInstalledModels } from '../../../settings/models/useInstalledModels.ts';
import { usePostMeetingEngines } from '../../../settings/models/usePostMeetingEngines.ts';
import { FolderOpenIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import { SettingsButton, SettingsPageHeader } from '../shared/index.ts';
import { AddLanguageModelSection, AddSpeechModelSection } from './AddModelSections.tsx';
import { InstalledSections } from './InstalledSections.tsx';
import { ProvidersSection } from './ProvidersSection.tsx';

export function ModelsPage() {
  const { t } = useTranslation();
  const models = useInstalledModels(useSettingsNavigation().alert);
  const engines = usePostMeetingEngines();
  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.models')}
        description={t('settingsView.models.description')}
        action={
          <SettingsButton onClick={onFirstClick(bridge.openWhisperModelsFolder)}>
            <FolderOpenIcon size={14} />
            {t(forMachine('settingsView.models.showInFinder', 'settingsView.models.showFolder'))}
          </SettingsButton>
        }
      />
      {/* The sections change their heights with what is installed, so none is drawn before that is known. */}
      {models.loaded && (
        <>
          <InstalledSections models={models} engines={engines} />
          <AddSpeechModelSection models={models} engines={engines} />
          <AddLanguageModelSection models={models} />
          <ProvidersSection />
        </>
      )}
    </>
  );
}
