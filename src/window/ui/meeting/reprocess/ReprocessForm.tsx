import { type KeyboardEvent, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MAX_SPEAKERS } from '../../../../shared/meetings/engineIds.ts';
import { bridge } from '../../../bridge/index.ts';
import * as reprocess from '../../../meetings/reprocess/index.ts';
import type { ReprocessOptions } from '../../../meetings/reprocess/useReprocessOptions.ts';
import { getSettings } from '../../../settings/index.ts';
import { Button, Checkbox, Label } from '../../kit/controls/index.ts';
import { DialogFooter } from '../../kit/dialogs/index.ts';
import { InfoIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../kit/menus/index.ts';
import { Callout, Spinner } from '../../kit/page/index.ts';

interface ReprocessFormProps extends ReprocessOptions {
  noteId: number;
  downloadRows: ReactNode;
  onQueued(): void;
  onCancel(): void;
  onDownloadModels?(): void;
}

interface FieldsProps extends ReprocessFormProps {
  choices: reprocess.ReprocessChoices;
  onChange(change: Partial<reprocess.ReprocessChoices>): void;
}

const AUTO = 'auto';
const HEAD_COUNTS = Array.from({ length: MAX_SPEAKERS }, (_, index) => String(index + 1));

const REDO_CARDS = [
  { part: 'words', label: 'notes.reprocess.words', hint: 'notes.reprocess.wordsHint' },
  { part: 'speakers', label: 'notes.reprocess.speakers', hint: 'notes.reprocess.speakersHint' },
] as const;

interface ChoiceProps {
  label: string;
  /** Stands at the end of the label's line. */
  aside?: ReactNode;
  value: string | null;
  placeholder?: string;
  options: ReadonlyArray<{ id: string; label: string; disabled?: boolean }>;
  disabled: boolean;
  onChange(id: string): void;
}

function Choice({ label, aside, value, placeholder, options, disabled, onChange }: ChoiceProps) {
  const id = useId();
  return (
    <div className="grid min-w-0 flex-1 gap-1.5">
      <div className="flex h-5 items-center justify-between">
        <Label htmlFor={id} className={disabled ? 'text-muted-foreground' : undefined}>
          {label}
        </Label>
        {aside}
      </div>
      <Select value={value ?? ''} disabled={disabled} onValueChange={onChange}>
        <SelectTrigger id={id} className="w-full data-placeholder:text-muted-foreground">
          <SelectValue placeholder={placeholder} />
        </SelectTrigger>
        <SelectContent>
          {options.map((option) => (
            <SelectItem key={option.id} value={option.id} disabled={option.disabled}>
              {option.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  );
}

function RedoFields({ choices: { redo }, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const keeps = reprocess.reprocessRedoHintKey(redo);
  return (
    <fieldset>
      <legend className="kit-label mb-1.5">{t('notes.reprocess.whatToRedo')}</legend>
      <div className="grid grid-cols-2 gap-2">
        {REDO_CARDS.map(({ part, label, hint }) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is its control
          <label
            key={part}
            className="flex cursor-pointer gap-2.5 rounded-xl border border-border-subtle p-3 has-checked:border-border-hover"
          >
            <Checkbox
              className="mt-0.5"
              checked={redo[part]}
              onChange={() => onChange({ redo: { ...redo, [part]: !redo[part] } })}
            />
            <span className="grid">
              <span className="font-medium">{t(label)}</span>
              <span className="text-muted-foreground text-xs">{t(hint)}</span>
            </span>
          </label>
        ))}
      </div>
      <p className="mt-1.5 min-h-4 text-muted-foreground text-xs">{keeps && t(keeps)}</p>
    </fieldset>
  );
}

function ModelFields({ info, engines, choices, onChange, downloadRows, onDownloadModels }: FieldsProps) {
  const { t } = useTranslation();
  const options = reprocess
    .reprocessEngineOptions(engines, reprocess.currentReprocessEngineId(info), t)
    .map((option) => ({ ...option, label: reprocess.reprocessEngineOptionLabel(option, t) }));
  return (
    <div className="grid gap-1">
      <Choice
        label={t('notes.reprocess.model')}
        value={choices.engineId}
        placeholder={t('notes.reprocess.noUsableModelShort')}
        options={options}
        disabled={!choices.redo.words || engines.length === 0}
        onChange={(engineId) => onChange({ engineId })}
        aside={
          onDownloadModels && (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              className="-me-2.5 h-6"
              onClick={onDownloadModels}
            >
              {t('notes.reprocess.downloadModels')}
            </Button>
          )
        }
      />
      {downloadRows}
    </div>
  );
}

function SpeakerFields({ info, diarizers, choices, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const disabled = !choices.redo.speakers;
  const auto = { id: AUTO, label: reprocess.autoSpeakerCountLabel(info.expectedSpeakers, t) };
  return (
    <div className="flex gap-2">
      <Choice
        label={t(
          reprocess.isRoomOnlyRecording(info) ? 'notes.reprocess.peopleInRoom' : 'notes.reprocess.people',
        )}
        value={String(choices.numSpeakers ?? AUTO)}
        options={[auto, ...HEAD_COUNTS.map((count) => ({ id: count, label: count }))]}
        disabled={disabled}
        onChange={(count) => onChange({ numSpeakers: count === AUTO ? null : Number(count) })}
      />
      {diarizers.length > 1 && (
        <Choice
          label={t('notes.reprocess.diarizer')}
          value={choices.diarizerId}
          placeholder={t('notes.reprocess.noUsableModelShort')}
          options={diarizers.map((diarizer) => ({
            ...diarizer,
            disabled: !reprocess.isDiarizerUsable(diarizer),
          }))}
          disabled={disabled}
          onChange={(diarizerId) => onChange({ diarizerId })}
        />
      )}
    </div>
  );
}

const firstChoices = ({ info, engines, diarizers }: ReprocessOptions): reprocess.ReprocessChoices => ({
  redo: { words: true, speakers: true },
  engineId: reprocess.pickReprocessEngine(
    engines,
    info.lastRun?.engineId,
    reprocess.readRememberedReprocessEngine(),
    reprocess.readConfiguredPostMeetingEngine(),
  ),
  diarizerId: reprocess.pickDiarizer(diarizers, info.lastRun?.diarizerId),
  numSpeakers: reprocess.lastRunSpeakerCount(info),
});

export function ReprocessForm(props: ReprocessFormProps) {
  const { noteId, info } = props;
  const { t } = useTranslation();
  const [choices, setChoices] = useState(() => firstChoices(props));
  const [isSubmitting, setSubmitting] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const blocking = reprocess.reprocessBlockingKey(info, choices.redo, choices.engineId);
  const problem = refusal ?? blocking;
  const fields: FieldsProps = {
    ...props,
    choices,
    onChange: (change) => setChoices({ ...choices, ...change }),
  };

  async function submit(event: { preventDefault(): void }): Promise<void> {
    event.preventDefault();
    if (blocking || isSubmitting) return;
    setSubmitting(true);
    setRefusal(null);
    const refused = await reprocess.sendReprocessRequest(
      (request) => bridge.reprocessMeetingNote(noteId, request),
      {
        ...choices,
        preferredLanguage: getSettings().preferredLanguage,
      },
    );
    setSubmitting(false);
    setRefusal(refused);
    if (!refused) props.onQueued();
  }

  /** Buttons and lists have their own use for the key. */
  function submitByEnter(event: KeyboardEvent): void {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) void submit(event);
  }

  return (
    <form className="grid min-w-0 gap-4" onSubmit={submit} onKeyDown={submitByEnter}>
      {info.pendingRequest && <Callout icon={InfoIcon}>{t('notes.reprocess.pending')}</Callout>}
      <RedoFields {...fields} />
      <ModelFields {...fields} />
      <SpeakerFields {...fields} />
      <div className="grid gap-1 text-muted-foreground text-xs">
        <p className="flex gap-1.5">
          <InfoIcon size={14} className="mt-px flex-none" />
          {t('notes.reprocess.kept')}
        </p>
        {(choices.redo.words || choices.redo.speakers) && (
          <p className="flex gap-1.5">
            <WarningIcon size={14} className="mt-px flex-none text-warning" />
            {t('notes.reprocess.editsReplaced')}
          </p>
        )}
      </div>
      {problem && (
        <p role="alert" className="text-destructive">
          {t(problem)}
        </p>
      )}
      <DialogFooter>
        <Button type="button" variant="outline" onClick={props.onCancel}>
          {t('notes.speaker.cancel')}
        </Button>
        <Button disabled={blocking !== null || isSubmitting}>
          {isSubmitting && <Spinner />}
          {t('notes.reprocess.run')}
        </Button>
      </DialogFooter>
    </form>
  );
}
