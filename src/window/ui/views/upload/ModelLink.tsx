/*
 * Renders the active transcription model as a link-like button that opens the upload settings,
 * either as a bare name or inside a sentence.
 */
import { useTranslation } from 'react-i18next';
import type { UploadTranscriptionConfig } from '../../../../shared/bridge/audioFiles.ts';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { useStoodInModels } from '../../../settings/models/smallRecogniser.ts';
import { getActiveModelLabel } from '../../../upload/uploadSettings.ts';

/**
 * Kept apart from the link so that other buttons can lead to the same settings section.
 */
export const openUploadSettings = (): void => openSettings('uploadTranscription');

/** Names the model that will hear the file, and leads to where it is chosen. */
export function ModelLink({
  config,
  asSentence,
}: {
  config: UploadTranscriptionConfig;
  /**
   * Wraps the name in a full sentence, for use where no other text surrounds it.
   */
  asSentence?: boolean;
}) {
  const { t } = useTranslation();
  // The stood-in models are passed along, so the label takes them into account and not just the
  // configuration.
  const model = getActiveModelLabel(config, t, useStoodInModels());
  const label = asSentence ? t('notes.upload.using', { model }) : model;
  const title = t('notes.upload.noProviderAction');
  return (
    <button
      type="button"
      title={title}
      aria-label={`${label}, ${title}`}
      className="kit-focusable rounded-sm text-start underline decoration-border-hover underline-offset-4 hover:text-foreground"
      onClick={openUploadSettings}
    >
      {label}
    </button>
  );
}
