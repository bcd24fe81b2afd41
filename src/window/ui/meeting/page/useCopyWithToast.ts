import { useTranslation } from 'react-i18next';
import { copyText } from '../../../copyText.ts';
import { useToast } from '../../kit/toasts/index.ts';

const CONFIRMATION_MS = 1800;

export function useCopyWithToast(): (text: string, confirmation: string) => Promise<void> {
  const { t } = useTranslation();
  const { toast } = useToast();
  return async (text, confirmation) => {
    if (await copyText(text)) toast({ title: confirmation, variant: 'success', duration: CONFIRMATION_MS });
    else toast({ title: t('notes.transcript.copyFailed'), variant: 'destructive' });
  };
}
