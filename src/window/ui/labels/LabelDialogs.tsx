import { type FormEvent, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';
import { pickLeastUsedColor } from '../../../shared/labels/labelColors.ts';
import { MAX_DESCRIPTION_LENGTH, MAX_NAME_LENGTH } from '../../../shared/labels/labelLimits.ts';
import { createLabelRecord, getLabelsSnapshot, updateLabelRecord } from '../../labels/labelStore.ts';
import type { LabelActions, LabelDetailsRequest } from '../../labels/useLabelActions.ts';
import { labelErrorText, settled } from '../../labels/useLabelWrites.ts';
import { Button, Input, Label, Textarea, Toggle } from '../kit/controls/index.ts';
import {
  ConfirmDialog,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../kit/dialogs/index.ts';
import { LabelColorPicker } from './LabelColorPicker.tsx';
import { LabelSpaceField } from './LabelSpaceField.tsx';

const fieldsOf = (label: LabelItem | null) => ({
  name: label?.name ?? '',
  color: label?.color ?? pickLeastUsedColor(getLabelsSnapshot()),
  description: label?.description ?? '',
  kbSpace: label?.kb_space ?? '',
  autoApply: label?.auto_apply ?? true,
});

function LabelForm({ label, focus, onClose }: LabelDetailsRequest & { onClose(): void }) {
  const { t } = useTranslation();
  const id = useId();
  const [fields, setFields] = useState(() => fieldsOf(label));
  const [isSaving, setIsSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const change = (patch: Partial<typeof fields>) => setFields({ ...fields, ...patch });

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    setIsSaving(true);
    const result = await settled(label ? updateLabelRecord(label.id, fields) : createLabelRecord(fields));
    if (result.success) return onClose();
    setIsSaving(false);
    setError(labelErrorText(result, t));
  }

  return (
    <form className="grid gap-4" onSubmit={submit}>
      <div className="grid gap-1.5">
        <Label htmlFor={`${id}-name`}>{t('labels.details.name')}</Label>
        <Input
          id={`${id}-name`}
          name="name"
          dir="auto"
          autoComplete="off"
          value={fields.name}
          maxLength={MAX_NAME_LENGTH}
          placeholder={t('labels.details.namePlaceholder')}
          onChange={({ target }) => change({ name: target.value })}
        />
      </div>
      <div className="grid gap-1.5">
        <span aria-hidden="true" className="kit-label">
          {t('labels.color')}
        </span>
        <LabelColorPicker value={fields.color} onChange={(color) => change({ color })} />
      </div>
      <div className="grid gap-1.5">
        <Label htmlFor={`${id}-about`}>{t('labels.details.about')}</Label>
        <Textarea
          id={`${id}-about`}
          dir="auto"
          rows={2}
          className="min-h-0"
          value={fields.description}
          maxLength={MAX_DESCRIPTION_LENGTH}
          placeholder={t('labels.details.aboutPlaceholder')}
          onChange={({ target }) => change({ description: target.value })}
        />
      </div>
      <LabelSpaceField
        value={fields.kbSpace}
        takesFocus={focus === 'kbSpace'}
        onChange={(kbSpace) => change({ kbSpace })}
      />
      <div className="flex items-center gap-4">
        <div className="flex-1">
          <Label htmlFor={`${id}-auto`}>{t('labels.details.auto')}</Label>
          <p className="text-muted-foreground text-xs">{t('labels.details.autoHelp')}</p>
        </div>
        <Toggle
          id={`${id}-auto`}
          checked={fields.autoApply}
          onChange={(autoApply) => change({ autoApply })}
        />
      </div>
      {error && (
        <p role="alert" className="text-destructive">
          {error}
        </p>
      )}
      <DialogFooter className="mt-1">
        <Button type="button" variant="outline" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" disabled={isSaving || fields.name.trim() === ''}>
          {t(label ? 'labels.details.save' : 'labels.details.create')}
        </Button>
      </DialogFooter>
    </form>
  );
}

function LabelDetailsDialog({ request, onClose }: { request: LabelDetailsRequest | null; onClose(): void }) {
  const { t } = useTranslation();
  const content = useRef<HTMLDivElement>(null);
  // It fades away with what it last showed, and each request begins with a fresh form
  const [shown, setShown] = useState({ request, count: 0 });
  if (request && request !== shown.request) setShown({ request, count: shown.count + 1 });
  if (!shown.request) return null;
  const { label, focus } = shown.request;
  return (
    <Dialog open={request !== null} onOpenChange={onClose}>
      <DialogContent
        ref={content}
        className="max-w-md"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          content.current?.querySelector<HTMLElement>(`[name=${focus}]`)?.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle>{t(label ? 'labels.details.editTitle' : 'labels.details.newTitle')}</DialogTitle>
          <DialogDescription>{t('labels.details.description')}</DialogDescription>
        </DialogHeader>
        <LabelForm key={shown.count} label={label} focus={focus} onClose={onClose} />
      </DialogContent>
    </Dialog>
  );
}

/** The editor, and the questions before a label is deleted or merged. */
export const LabelDialogs = ({ actions }: { actions: LabelActions }) => (
  <>
    <LabelDetailsDialog request={actions.details} onClose={actions.closeDetails} />
    <ConfirmDialog {...actions.confirmation} />
  </>
);
