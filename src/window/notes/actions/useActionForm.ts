import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { BUILTIN_ACTIONS } from '../../../shared/storage/builtinActions.ts';
import { bridge } from '../../bridge/index.ts';
import { useDraft } from '../../drafts.ts';
import { logger } from '../../logger.ts';
import { actionTexts } from './actionTexts.ts';

export type ActionForm = ReturnType<typeof useActionForm>;

const BLANK = { name: '', description: '', prompt: '' };
const FIELDS = ['name', 'description', 'prompt'] as const;

export const actionPlace = (actionId?: number): string => `action.${actionId ?? 'new'}`;

/** Null for an action of the user's own. */
function builtInTexts(stored?: ActionItem): typeof BLANK | null {
  const builtIn = BUILTIN_ACTIONS.find(({ translationKey }) => translationKey === stored?.translation_key);
  if (!stored?.is_builtin || !builtIn) return null;
  const { name, description, prompt } = builtIn;
  return { name, description, prompt };
}

/** The texts of a stored action while they are edited, or without one those of a new action. */
export function useActionForm(stored?: ActionItem) {
  const { t } = useTranslation();
  const [edits, setEdits] = useDraft(actionPlace(stored?.id));
  const [isSaving, setIsSaving] = useState(false);
  const texts = { ...(stored ?? BLANK), ...edits };
  const trimmed = {
    name: texts.name.trim(),
    description: texts.description.trim(),
    prompt: texts.prompt.trim(),
  };
  const isChanged = FIELDS.some((field) => texts[field] !== (stored ?? BLANK)[field]);
  const original = builtInTexts(stored);
  const shown = { ...texts, ...actionTexts({ translation_key: null, ...texts }, t) };
  return {
    isSaving,
    isChanged,
    discard: () => setEdits({}),
    /** Puts the text that came with the application into the fields, for the user to save. Null where they hold it. */
    reset:
      original && FIELDS.some((field) => texts[field] !== original[field]) ? () => setEdits(original) : null,
    canSave: !isSaving && isChanged && trimmed.name !== '' && trimmed.prompt !== '',
    /** The properties of one text's field. */
    field: (name: (typeof FIELDS)[number]) => ({
      value: shown[name],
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
