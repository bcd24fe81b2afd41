export { ToastProvider, useToast } from './ToastProvider.tsx';
export type { ToastAction, ToastOptions, ToastPresentation } from './toast.ts';
export { useMainProcessNotifications } from './useMainProcessNotifications.tsx';
