import { type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../controls/Button.tsx';
import { type Message, MessageDialog, useClosingMessage } from './MessageDialog.tsx';

interface ConfirmDialogProps extends Message {
  confirmText?: string;
  cancelText?: string;
  onConfirm(): void;
  /** Only the cancel button calls it: Escape and a press outside just close. */
  onCancel?(): void;
  variant?: 'default' | 'destructive';
  /** Stands between the description and the buttons. */
  children?: ReactNode;
  confirmDisabled?: boolean;
}

export function ConfirmDialog(props: ConfirmDialogProps) {
  const { t } = useTranslation();
  const confirmButton = useRef<HTMLButtonElement>(null);
  const {
    answer,
    children,
    variant = 'default',
    confirmDisabled = false,
    ...message
  } = useClosingMessage(props);
  const isConfirmedByEnter = !children && variant === 'default' && !confirmDisabled;
  return (
    <MessageDialog
      {...message}
      onOpenAutoFocus={(event) => {
        if (!isConfirmedByEnter) return;
        event.preventDefault();
        confirmButton.current?.focus();
      }}
      buttons={
        <>
          <Button variant="outline" onClick={() => answer(message.onCancel)}>
            {message.cancelText ?? t('common.cancel')}
          </Button>
          <Button
            ref={confirmButton}
            variant={variant}
            disabled={confirmDisabled}
            onClick={() => answer(message.onConfirm)}
          >
            {message.confirmText ?? t('common.confirm')}
          </Button>
        </>
      }
    >
      {children}
    </MessageDialog>
  );
}
