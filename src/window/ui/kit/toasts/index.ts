export { ToastActionButton } from './ToastActionButton.tsx';
export { ToastProvider, useToast } from './ToastProvider.tsx';
export type { ToastAction, ToastOptions } from './toast.ts';
export { useUndoToast } from './useUndoToast.tsx';
