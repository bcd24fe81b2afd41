/*
 * Collects what to redo in a recording, with which model and for how many speakers, and hands the
 * choices to onSubmit. ReprocessForm owns one `choices` object, first filled from the last run and
 * remembered settings, and passes it with a merging onChange to three groups of fields. From the
 * choices it derives at each render whether something blocks the request. The rules for picking,
 * labelling and blocking come from the reprocess module, and sending is left to the parent.
 */
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { DEFAULT_REDO } from '../../../../shared/meetings/audioMeta.ts';
import { MAX_SPEAKERS } from '../../../../shared/meetings/engineIds.ts';
import * as reprocess from '../../../meetings/reprocess/index.ts';
import type { ReprocessOptions } from '../../../meetings/reprocess/useReprocessRequest.ts';
import { Button, Checkbox, Label } from '../../kit/controls/index.ts';
import { DialogFooter } from '../../kit/dialogs/index.ts';
import { InfoIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../kit/menus/index.ts';
import { Callout, Spinner } from '../../kit/page/index.ts';

interface ReprocessFormProps extends ReprocessOptions {
  downloadRows: ReactNode;
  submitting: boolean;
  /** Why the last request was not accepted. It stays until the next is sent. */
  refusalKey: string | null;
  onSubmit(choices: reprocess.ReprocessChoices): void;
  onCancel(): void;
  onDownloadModels?(): void;
}

/**
 * One set of props for the three groups of fields, so each can be given `{...fields}` and take
 * what it needs. onChange expects only the fields that change.
 */
interface FieldsProps extends ReprocessFormProps {
  choices: reprocess.ReprocessChoices;
  onChange(change: Partial<reprocess.ReprocessChoices>): void;
}

/**
 * A select holds strings, so this stands for the null in numSpeakers that leaves the count open.
 */
const AUTO = 'auto';
/**
 * '1' up to and including MAX_SPEAKERS, as strings for the same reason.
 */
const HEAD_COUNTS = Array.from({ length: MAX_SPEAKERS }, (_, index) => String(index + 1));

/**
 * `part` is the field of `redo` that the card switches.
 */
const REDO_CARDS = [
  { part: 'words', label: 'notes.reprocess.words', hint: 'notes.reprocess.wordsHint' },
  { part: 'speakers', label: 'notes.reprocess.speakers', hint: 'notes.reprocess.speakersHint' },
] as const;

interface ReprocessSelectProps {
  label: string;
  /** Stands at the end of the label's line. */
  aside?: ReactNode;
  value: string | null;
  placeholder?: string;
  options: ReadonlyArray<{ id: string; label: string; disabled?: boolean }>;
  disabled: boolean;
  onChange(id: string): void;
}

/**
 * A null value becomes an empty string, which keeps the select controlled while nothing is chosen
 * and leaves room for the placeholder. The generated id ties the label to the trigger, so several
 * of these can stand in one form.
 */
function ReprocessSelect({
  label,
  aside,
  value,
  placeholder,
  options,
  disabled,
  onChange,
}: ReprocessSelectProps) {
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

/**
 * The whole card is the label, so a click on its title or hint toggles the box as well.
 */
const ReprocessCheckCard = ({
  checked,
  label,
  hint,
  onToggle,
}: {
  checked: boolean | undefined;
  label: string;
  hint: string;
  onToggle(): void;
}) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is its control
  <label className="flex cursor-pointer gap-2.5 rounded-xl border border-border-subtle p-3 has-checked:border-border-hover">
    <Checkbox className="mt-0.5" checked={checked} onChange={onToggle} />
    <span className="grid">
      <span className="font-medium">{label}</span>
      <span className="text-muted-foreground text-xs">{hint}</span>
    </span>
  </label>
);

/**
 * A toggle sends the whole `redo` object, because the form merges only at the top level: sending
 * `{ words: true }` alone would lose `speakers`. The line for the hint keeps its height when there
 * is none, so the fields below do not jump.
 */
function RedoFields({ choices: { redo }, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const keeps = reprocess.reprocessRedoHintKey(redo);
  return (
    <fieldset>
      <legend className="kit-label mb-1.5">{t('notes.reprocess.whatToRedo')}</legend>
      <div className="grid grid-cols-2 gap-2">
        {REDO_CARDS.map(({ part, label, hint }) => (
          <ReprocessCheckCard
            key={part}
            checked={redo[part]}
            label={t(label)}
            hint={t(hint)}
            onToggle={() => onChange({ redo: { ...redo, [part]: !redo[part] } })}
          />
        ))}
      </div>
      <p className="mt-1.5 min-h-4 text-muted-foreground text-xs">{keeps && t(keeps)}</p>
    </fieldset>
  );
}

/**
 * Without the words to redo, the model list is disabled but its choice is kept for when they are
 * ticked again. The button beside the label needs its type, since a plain button in a form submits
 * it.
 */
function ModelFields({ info, engines, choices, onChange, downloadRows, onDownloadModels }: FieldsProps) {
  const { t } = useTranslation();
  const options = reprocess
    .reprocessEngineOptions(engines, reprocess.currentReprocessEngineId(info), t)
    .map((option) => ({ ...option, label: reprocess.reprocessEngineOptionLabel(option, t) }));
  return (
    <div className="grid gap-1">
      <ReprocessSelect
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

/**
 * The count goes to the list as a string and comes back as a number: null shows as 'auto' and
 * returns as null, while 3 shows as '3' and returns as 3. With a single diarizer there is nothing
 * to choose, so its list is left out, though its id stays in the choices.
 */
function SpeakerFields({ info, diarizers, choices, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const disabled = !choices.redo.speakers;
  const auto = { id: AUTO, label: reprocess.autoSpeakerCountLabel(info.expectedSpeakers, t) };
  return (
    <div className="flex gap-2">
      <ReprocessSelect
        label={t(
          reprocess.isRoomOnlyRecording(info) ? 'notes.reprocess.peopleInRoom' : 'notes.reprocess.people',
        )}
        value={String(choices.numSpeakers ?? AUTO)}
        options={[auto, ...HEAD_COUNTS.map((count) => ({ id: count, label: count }))]}
        disabled={disabled}
        onChange={(count) => onChange({ numSpeakers: count === AUTO ? null : Number(count) })}
      />
      {diarizers.length > 1 && (
        <ReprocessSelect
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

/**
 * Speakers start out ticked unless there are diarizers and none of them is usable; an empty list
 * leaves them ticked. For the engine, the last run's comes first among the candidates, then the
 * remembered one, then the configured one.
 */
const firstChoices = ({ info, engines, diarizers }: ReprocessOptions): reprocess.ReprocessChoices => ({
  redo: { ...DEFAULT_REDO, speakers: diarizers.length === 0 || diarizers.some(reprocess.isDiarizerUsable) },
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
  const { info, submitting, refusalKey } = props;
  const { t } = useTranslation();
  // The function form runs at the first render only, so options that arrive later do not overwrite
  // what the user has picked.
  const [choices, setChoices] = useState(() => firstChoices(props));
  const blocking = reprocess.reprocessBlockingKey(info, choices.redo, choices.engineId);
  // A refusal is shown ahead of a blocking reason, but only the latter disables the button, so a
  // refused request can be sent again as it is.
  const problem = refusalKey ?? blocking;
  const fields: FieldsProps = {
    ...props,
    choices,
    onChange: (change) => setChoices({ ...choices, ...change }),
  };

  // preventDefault comes before the check, because the browser would otherwise submit the form
  // itself even when the request is blocked. The check repeats the button's own condition, since
  // Enter gets here without the button.
  function submit(event: { preventDefault(): void }): void {
    event.preventDefault();
    if (!blocking && !submitting) props.onSubmit(choices);
  }

  /** Buttons and lists have their own use for the key. */
  function submitByEnter(event: KeyboardEvent): void {
    // Cancelling the key press also stops the browser's own submit on Enter, so the request does
    // not go out twice.
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) submit(event);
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
        {choices.redo.words && (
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
        <Button disabled={blocking !== null || submitting}>
          {submitting && <Spinner />}
          {t('notes.reprocess.run')}
        </Button>
      </DialogFooter>
    </form>
  );
}
