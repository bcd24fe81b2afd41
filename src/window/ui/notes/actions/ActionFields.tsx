/*
 * Supplies the parts of a form for a note action, which a caller can arrange as it likes: the
 * fields, the save button and a tag. None of them holds a value. They read and write through the
 * `ActionForm` they are given, so the fields and the button must get the same one.
 */
import { type ReactNode, type Ref, useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { ActionForm } from '../../../notes/actions/useActionForm.ts';
import { Button, Input, Label, Textarea } from '../../kit/controls/index.ts';
import { SpinnerIcon } from '../../kit/icons/index.ts';

export function ActionFields({ form, nameRef }: { form: ActionForm; nameRef?: Ref<HTMLInputElement> }) {
  const { t } = useTranslation();
  // Ties the label to the textarea, and stays unique when two of these forms are on the page.
  const promptId = useId();
  // A placeholder disappears with the first letter, so the same text also serves as the accessible
  // name. The prompt has a visible label and needs only the placeholder.
  const named = (key: string) => ({ placeholder: t(key), 'aria-label': t(key) });
  return (
    <>
      <Input
        ref={nameRef}
        {...form.field('name')}
        {...named('notes.actions.namePlaceholder')}
        className="flex-none"
      />
      <Input
        {...form.field('description')}
        {...named('notes.actions.descriptionPlaceholder')}
        className="flex-none"
      />
      <Label htmlFor={promptId} className="mt-1.5">
        {t('notes.actions.promptLabel')}
      </Label>
      <Textarea
        id={promptId}
        rows={3}
        {...form.field('prompt')}
        placeholder={t('notes.actions.promptPlaceholder')}
        className="kit-scroll flex-1 resize-none font-mono text-xs leading-5"
      />
    </>
  );
}

/**
 * Whether it can be pressed hangs on `canSave` alone. `isSaving` only puts a spinner in front of
 * the caption.
 */
export const SaveActionButton = ({
  form,
  onSave,
  children,
}: {
  form: ActionForm;
  onSave(): void;
  children: ReactNode;
}) => (
  <Button size="sm" disabled={!form.canSave} onClick={onSave}>
    {form.isSaving && <SpinnerIcon size={13} className="animate-spin" />}
    {children}
  </Button>
);

export function BuiltInTag() {
  const { t } = useTranslation();
  return (
    <span className="flex-none rounded-md border border-border px-1.5 text-[11px] text-muted-foreground">
      {t('notes.actions.builtIn')}
    </span>
  );
}
