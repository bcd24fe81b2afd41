import { logger } from '../../logger.ts';

interface ToastOptions {
  title?: string;
  description?: string;
  variant?: 'default' | 'destructive' | 'success';
}

/** Notices have no place to show yet, so the log keeps them. */
export const useToast = () => toasts;

const toasts = {
  toast: ({ title, description }: ToastOptions) =>
    void logger.info(`Notice: ${title ?? description}`, { description }, 'pill'),
  dismissByPresentation: (_presentation: 'dictation-error') => undefined,
  toastCount: 0,
  dictationErrorActionCount: 0,
};
