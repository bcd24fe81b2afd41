/*
 * Puts together the upload page and takes in files dropped anywhere on it. The state comes from
 * `useUploadPage` and is passed down to the intake, the queue, the single-file panel and the
 * speaker card. Which of them appear depends on the phase of the single upload and on whether a
 * provider is ready. Only the drag highlight is kept here.
 */
import { type DragEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { missingSpeechText } from '../../../settings/jobs/jobLanes.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { useUploadPage } from '../../../upload/useUploadPage.ts';
import { Button } from '../../kit/controls/index.ts';
import { ApiKeyIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard, PageHeader } from '../../kit/page/index.ts';
import { WarningText } from '../../kit/texts/index.ts';
import { ViewColumn } from '../ViewColumn.tsx';
import { ModelLink, openUploadSettings } from './ModelLink.tsx';
import { SingleUploadPanel } from './SingleUploadPanel.tsx';
import { SpeakerDetectionCard } from './SpeakerDetectionCard.tsx';
import { UploadIntake } from './UploadIntake.tsx';
import { UploadQueueList } from './UploadQueueList.tsx';

/**
 * Stands in for the intake when nothing can transcribe yet. The title names what is missing if the
 * upload lane has a warning, and the button leads to the settings.
 */
function NoProvider() {
  const { t } = useTranslation();
  const { warning } = useJobLanes().upload;
  return (
    <EmptyStateCard
      icon={ApiKeyIcon}
      title={warning && t(missingSpeechText(warning))}
      description={t('notes.upload.noProviderDescription')}
    >
      <Button onClick={openUploadSettings}>{t('notes.upload.noProviderAction')}</Button>
    </EmptyStateCard>
  );
}

export function UploadAudioView() {
  const { t } = useTranslation();
  const page = useUploadPage();
  // True while files hover over the page; the intake uses it only when idle.
  const [isOver, setOver] = useState(false);
  const { phase } = page.single;
  const isIdle = phase === 'idle';
  // Serves dragover, dragleave and drop alike and tells them apart by `event.type`.
  const takesFiles = (event: DragEvent) => {
    // Drags of text or links carry no "Files" type and keep the browser's own behaviour, as does
    // everything while no provider is ready.
    if (!page.isProviderReady || !event.dataTransfer.types.includes('Files')) return;
    // Needed on dragover, or the browser would not deliver the drop at all, and on drop, where it
    // might open the file instead.
    event.preventDefault();
    // Leaving and dropping both clear the highlight. Moving between child elements also fires
    // dragleave, but the next dragover sets it again.
    setOver(event.type === 'dragover');
    if (event.type === 'drop') page.drop([...event.dataTransfer.files]);
  };
  return (
    <ViewColumn onDragOver={takesFiles} onDragLeave={takesFiles} onDrop={takesFiles}>
      <PageHeader
        title={t('notes.upload.title')}
        description={isIdle && page.isProviderReady && <ModelLink config={page.config} asSentence />}
      />
      {isIdle && (page.isProviderReady ? <UploadIntake page={page} isOver={isOver} /> : <NoProvider />)}
      <div role="status" className="empty:hidden">
        {page.notice && <WarningText className="wrap-anywhere">{page.notice}</WarningText>}
      </div>
      <UploadQueueList page={page} />
      <SingleUploadPanel page={page} />
      {(isIdle || phase === 'selected') && (
        <SpeakerDetectionCard config={page.config} speakers={page.speakers} />
      )}
    </ViewColumn>
  );
}
