import { useTranslation } from 'react-i18next';
import { Button } from '../controls/Button.tsx';
import { type Message, MessageDialog, useClosingMessage } from './MessageDialog.tsx';

interface AlertDialogProps extends Message {
  okText?: string;
  onOk(): void;
}

export function AlertDialog(props: AlertDialogProps) {
  const { t } = useTranslation();
  const { answer, okText, onOk, ...message } = useClosingMessage(props);
  return (
    <MessageDialog
      {...message}
      buttons={<Button onClick={() => answer(onOk)}>{okText ?? t('common.ok')}</Button>}
    />
  );
}
