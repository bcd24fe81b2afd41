import type { ButtonHTMLAttributes } from 'react';

interface ToastActionButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  tint?: 'success';
}

/** The `action` of a standard toast. */
export const ToastActionButton = ({ tint, ...props }: ToastActionButtonProps) => (
  <button type="button" className="toast-action" data-tint={tint} {...props} />
);
