export { AlertDialog } from './AlertDialog.tsx';
export { ConfirmDialog } from './ConfirmDialog.tsx';
export {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogOverlay,
  DialogTitle,
} from './Dialog.tsx';
export {
  type AlertDialogState,
  type ConfirmDialogState,
  type ShowAlertDialog,
  type ShowConfirmDialog,
  useDialogs,
} from './useDialogs.ts';
export { useNestedDialogGuard } from './useNestedDialogGuard.ts';
