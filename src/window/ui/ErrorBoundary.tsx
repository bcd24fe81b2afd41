/*
 * Shows an alert with the error's message and a reload button in place of its children once one of
 * them throws while rendering. React first calls getDerivedStateFromError, whose message switches
 * render to the alert, and then componentDidCatch, which logs and reports the error. Nothing here
 * sets the message back to null.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { messageOf } from '../../shared/messageOf.ts';
import { i18n } from '../settings/index.ts';
import { captureTelemetryException } from '../telemetry/index.ts';
import { Button } from './kit/controls/Button.tsx';

/** Stands around what may throw, so that nothing is ever left blank. Another `key` tries again. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { message: string | null }> {
  override state: { message: string | null } = { message: null };

  static getDerivedStateFromError(error: unknown) {
    return { message: messageOf(error) };
  }

  /**
   * React brings only errors from rendering, lifecycles and effects here, so one thrown in an
   * event handler or a timer does not reach it.
   */
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('[ErrorBoundary] Uncaught error:', error, componentStack);
    captureTelemetryException(error);
  }

  override render(): ReactNode {
    const { message } = this.state;
    // Compared with null and not by truthiness, so that an error with an empty message still
    // brings up the alert.
    if (message === null) return this.props.children;
    return (
      <div
        role="alert"
        data-window-drag-zone
        className="flex h-screen max-h-full flex-col items-center justify-center-safe gap-3 overflow-auto bg-background p-4 text-center"
      >
        <h1 className="font-display text-2xl">{i18n.t('errorBoundary.title')}</h1>
        <p className="text-[13px] text-muted-foreground">{i18n.t('errorBoundary.description')}</p>
        <pre
          dir="ltr"
          data-no-window-drag
          className="max-w-lg whitespace-pre-wrap rounded-lg bg-surface-2 px-3 py-2 text-start text-xs"
        >
          {message}
        </pre>
        <Button onClick={() => location.reload()}>{i18n.t('errorBoundary.reload')}</Button>
      </div>
    );
  }
}
