import { useCallback, useState } from 'react';

export interface ConfirmDialogState {
  open: boolean;
  title: string;
  description?: string;
  onConfirm(): void;
  variant?: 'default' | 'destructive';
  confirmText?: string;
  cancelText?: string;
}

export interface AlertDialogState {
  open: boolean;
  title: string;
  description?: string;
}

export type ShowConfirmDialog = (dialog: Omit<ConfirmDialogState, 'open'>) => void;
export type ShowAlertDialog = (dialog: Omit<AlertDialogState, 'open'>) => void;

const CLOSED_CONFIRM: ConfirmDialogState = { open: false, title: '', onConfirm: () => undefined };
const CLOSED_ALERT: AlertDialogState = { open: false, title: '' };

/** Keeps one question and one message for a view, to be drawn by `ConfirmDialog` and `AlertDialog`. */
export function useDialogs() {
  const [confirmDialog, setConfirmDialog] = useState(CLOSED_CONFIRM);
  const [alertDialog, setAlertDialog] = useState(CLOSED_ALERT);
  return {
    confirmDialog,
    showConfirmDialog: useCallback<ShowConfirmDialog>(
      (dialog) => setConfirmDialog({ ...dialog, open: true }),
      [],
    ),
    hideConfirmDialog: useCallback(() => setConfirmDialog(CLOSED_CONFIRM), []),
    alertDialog,
    setAlertDialog,
    showAlertDialog: useCallback<ShowAlertDialog>((dialog) => setAlertDialog({ ...dialog, open: true }), []),
    hideAlertDialog: useCallback(() => setAlertDialog(CLOSED_ALERT), []),
  };
}
