/*
 * Lets the user switch speaker detection on and, once its models are ready, give the number of
 * speakers. The state lives in `speakers`, which the toggle and the number field both read and
 * change. The notes under the title are worked out on each render from the configuration, the
 * switch and the state of the models.
 */
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { UploadTranscriptionConfig } from '../../../../shared/bridge/audioFiles.ts';
import { getTranscriptionProvider } from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { cloudProviderOf, speakersToldBy } from '../../../../shared/speech/fileProvider.ts';
import { SPEAKER_COUNTS, type SpeakerDetection } from '../../../upload/useSpeakerDetection.ts';
import { Card, CardRow } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Input, Toggle } from '../../kit/controls/index.ts';

interface Note {
  /**
   * A translation key; it also serves as the React key, so notes shown together need different
   * texts.
   */
  text: string;
  warns?: boolean;
}

/**
 * Remarks for single providers, by id. A provider that is not listed gets no note.
 */
const PROVIDER_NOTES: Readonly<Record<string, Note>> = {
  mistral: { text: 'notes.upload.mistralDiarizeNote' },
  groq: { text: 'notes.upload.groqDiarizeNote', warns: true },
};

/**
 * Takes the place of any provider note when the chosen configuration cannot tell speakers apart.
 */
const NO_SPEAKERS: Note = { text: 'notes.upload.noSpeakersNote', warns: true };

/**
 * States without an entry, such as ready, need no remark.
 */
const MODEL_NOTES: Partial<Record<SpeakerDetection['models'], Note>> = {
  fetching: { text: 'notes.upload.downloadingModels' },
  failed: { text: 'notes.upload.modelsUnavailable', warns: true },
};

interface SpeakerDetectionCardProps {
  config: UploadTranscriptionConfig;
  speakers: SpeakerDetection;
}

export function SpeakerDetectionCard({ config, speakers }: SpeakerDetectionCardProps) {
  const { t } = useTranslation();
  const countId = useId();
  const { enabled, models } = speakers;
  const isFetching = models === 'fetching';
  const provider = cloudProviderOf(config) ?? '';
  // `PROVIDER_NOTES` is consulted only when `speakersToldBy` accepts the configuration. The result
  // may be undefined, which the list below tolerates.
  const providerNote = speakersToldBy(config) ? PROVIDER_NOTES[provider] : NO_SPEAKERS;
  // The provider note appears only with detection switched on, the model note regardless of it.
  // With detection on, Mistral accepted by `speakersToldBy` and models that failed, there are two
  // notes: the Mistral one in plain colour, then the warning. Falsy entries are skipped when
  // rendering.
  const notes = [enabled && providerNote, MODEL_NOTES[models]];
  // The toggle is locked while models are being fetched, so it cannot be switched back and forth
  // during the download. The number field needs both the switch and ready models. It turns a
  // missing count into an empty string to stay a controlled input, and passes on the raw text for
  // `typeCount` to interpret.
  return (
    <Card>
      <CardRow
        title={t('notes.upload.speakerDetection')}
        description={
          <>
            {t('notes.upload.speakerDetectionDescription')}
            <div role="status">
              {notes.map(
                (note) =>
                  note && (
                    <p key={note.text} className={classNames('mt-2', note.warns && 'text-warning')}>
                      {t(note.text, { provider: getTranscriptionProvider(provider)?.name })}
                    </p>
                  ),
              )}
            </div>
          </>
        }
      >
        <Toggle
          aria-label={t('notes.upload.speakerDetection')}
          className={classNames(isFetching && 'motion-safe:animate-pulse')}
          checked={enabled}
          disabled={isFetching}
          onChange={speakers.switchTo}
        />
      </CardRow>
      {enabled && models === 'ready' && (
        <CardRow
          title={<label htmlFor={countId}>{t('notes.upload.numSpeakersLabel')}</label>}
          description={t('notes.upload.numSpeakersHint')}
        >
          <Input
            id={countId}
            type="number"
            {...SPEAKER_COUNTS}
            className="w-32"
            placeholder={t('notes.upload.numSpeakersPlaceholder')}
            value={speakers.count ?? ''}
            onChange={({ target }) => speakers.typeCount(target.value)}
          />
        </CardRow>
      )}
    </Card>
  );
}
