import { useTranslation } from 'react-i18next';
import { messageOf } from '../../shared/messageOf.ts';
import { useToast } from '../ui/kit/toasts/index.ts';

interface Outcome {
  success: boolean;
  error?: string | undefined;
}

/** Waits for a change and tells the user when it fails, under the text of `titleKey`. Answers null then. */
export function useAttempt() {
  const { t } = useTranslation();
  const { toast } = useToast();
  return async <Result extends Outcome>(
    change: Promise<Result>,
    titleKey: string,
    reasonKey?: (error: string | undefined) => string,
  ): Promise<Result | null> => {
    let error: string | undefined;
    try {
      const result = await change;
      if (result.success) return result;
      ({ error } = result);
    } catch (failure) {
      error = messageOf(failure);
    }
    const secondaryDescription = reasonKey && t(reasonKey(error));
    toast({ title: t(titleKey), secondaryDescription, variant: 'destructive' });
    return null;
  };
}
