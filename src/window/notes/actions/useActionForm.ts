import { useState } from 'react';
import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';

export type ActionForm = ReturnType<typeof useActionForm>;

const BLANK = { name: '', description: '', prompt: '' };
const FIELDS = ['name', 'description', 'prompt'] as const;

/** The texts of a stored action while they are edited, or without one those of a new action. */
export function useActionForm(stored?: ActionItem) {
  const [edits, setEdits] = useState<Partial<typeof BLANK>>({});
  const [isSaving, setIsSaving] = useState(false);
  const texts = { ...(stored ?? BLANK), ...edits };
  const trimmed = {
    name: texts.name.trim(),
    description: texts.description.trim(),
    prompt: texts.prompt.trim(),
  };
  const isChanged = FIELDS.some((field) => texts[field] !== stored?.[field]);
  return {
    isSaving,
    canSave: !isSaving && isChanged && trimmed.name !== '' && trimmed.prompt !== '',
    /** The properties of one text's field. */
    field: (name: (typeof FIELDS)[number]) => ({
      value: texts[name],
      disabled: isSaving,
      dir: 'auto',
      onChange: ({ target }: { target: { value: string } }) => setEdits({ ...edits, [name]: target.value }),
    }),
    /** Answers the action as it is stored now. After a failure the texts stay. */
    async save(): Promise<ActionItem | undefined> {
      setIsSaving(true);
      try {
        const { name, description, prompt } = trimmed;
        const { action } = await (stored
          ? bridge.updateAction(stored.id, trimmed)
          : bridge.createAction(name, description, prompt));
        if (action) setEdits({});
        return action;
      } catch (error) {
        void logger.warn('Failed to save an action', { error: messageOf(error) }, 'notes');
        return undefined;
      } finally {
        setIsSaving(false);
      }
    },
  };
}
