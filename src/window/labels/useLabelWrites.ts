/*
 * Gives every label write the same ending: the stored result on success, or a toast and null on
 * failure. `settled` first turns a rejected request into an empty result, so `save` has just one
 * kind of failure to handle and does not throw for it.
 */
import { useTranslation } from 'react-i18next';
import type { LabelColor, LabelItem, LabelResult } from '../../shared/bridge/labelRecords.ts';
import type { Translate } from '../../shared/translate.ts';
import { useToast } from '../ui/kit/toasts/index.ts';
import { createLabelRecord } from './labelStore.ts';

/** A request that broke is a failure like any other, only without a code. */
export const settled = <Result extends LabelResult>(request: Promise<Result>): Promise<Partial<Result>> =>
  request.catch(() => ({}));

/**
 * Without a code the general text is used, as after a request that broke.
 */
export const labelErrorText = ({ error }: Partial<LabelResult>, t: Translate): string =>
  t(error ? `labels.errors.${error}` : 'common.unknownError');

/** Both tell the user of a failure, and answer null then. */
export function useLabelWrites() {
  const { t } = useTranslation();
  const { toast } = useToast();

  // Takes a request that is already running. The toast's second line appears only if the failure
  // has a code.
  async function save<Result extends LabelResult>(
    request: Promise<Result>,
    titleKey = 'labels.errors.couldNotSave',
  ) {
    const result = await settled(request);
    if (result.success) return result;
    toast({
      title: t(titleKey),
      secondaryDescription: result.error && labelErrorText(result, t),
      variant: 'destructive',
    });
    return null;
  }

  // Answers the new label itself, so null means that nothing was created.
  const create = async (name: string, color?: LabelColor): Promise<LabelItem | null> =>
    (await save(createLabelRecord({ name, color }), 'labels.errors.couldNotCreate'))?.label ?? null;

  return { save, create };
}
