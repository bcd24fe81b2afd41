import type { ReactNode } from 'react';

/** An error card belongs to a dictation: it takes the pill's place, and there is never more than one. */
export type ToastPresentation = 'standard' | 'dictation-error';

export interface ToastAction {
  label: string;
  icon?: 'retry' | 'transcript';
  /** False keeps the card open. */
  dismissOnClick?: boolean;
  onClick(): void;
}

export interface ToastOptions {
  title?: string;
  /** Becomes the heading when there is no title. */
  description?: string;
  secondaryDescription?: string;
  /** What to know before taking the action, which then stands below it. */
  smallPrint?: string;
  /** A control at the end of a standard toast. */
  action?: ReactNode;
  /** The buttons of an error card. */
  actions?: readonly ToastAction[];
  presentation?: ToastPresentation;
  variant?: 'default' | 'destructive' | 'success';
  /** Milliseconds; 0 keeps it until it is dismissed. */
  duration?: number;
  /** It tells of one dictation, and would seem to mean the next. */
  isOfDictation?: boolean;
  /** Takes back what it tells of, also by the keys that undo. */
  undo?(): void;
  /** Called once it has left, however that came about. */
  onGone?(): void;
}

export interface Toast extends ToastOptions {
  readonly id: string;
  readonly presentation: ToastPresentation;
  readonly duration: number;
  /** It stays beyond its time, for somebody who hears it read out. */
  readonly waitsForAnswer?: boolean;
  /** Its exit plays, after which it is gone. */
  readonly isExiting?: boolean;
}

const STANDARD_MS = 3500;
const DESTRUCTIVE_MS = 6000;
const DICTATION_ERROR_MS = [
  { upTo: 90, duration: 3000 },
  { upTo: 180, duration: 4000 },
];
const LONG_DICTATION_ERROR_MS = 5000;

/** A dictation's error stays as long as it takes to read. */
function getDictationErrorDuration({ title, description }: ToastOptions): number {
  const { length } = [title, description].filter(Boolean).join(' ').trim();
  return DICTATION_ERROR_MS.find(({ upTo }) => length <= upTo)?.duration ?? LONG_DICTATION_ERROR_MS;
}

export function resolveDuration(options: ToastOptions): number {
  if (options.duration !== undefined) return options.duration;
  if (options.presentation === 'dictation-error') return getDictationErrorDuration(options);
  return options.variant === 'destructive' ? DESTRUCTIVE_MS : STANDARD_MS;
}

/** How many buttons the error card has, 0 without a card. The window has the same size for none as for one. */
export function getDictationErrorActionCount(toasts: readonly Toast[]): number {
  const card = toasts.findLast(({ presentation }) => presentation === 'dictation-error');
  return card ? Math.max(1, card.actions?.length ?? 0) : 0;
}
