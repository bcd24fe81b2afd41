import type { WindowError } from '../../shared/bridge/applicationRecords.ts';

/** Reports each error that nothing in this window catches. Answers a function for those that a view has caught. */
export function watchWindowErrors(report: (error: WindowError) => void): (error: unknown) => void {
  const capture = (error: unknown, handled: boolean) => {
    // The browser's own complaints have no error, and an operation that was given up is none.
    if (!(error instanceof Error) || error.name === 'AbortError') return;
    const { name, message, stack = '' } = error;
    report({ name, message, stack, handled });
  };
  addEventListener('error', ({ error }) => capture(error, false));
  addEventListener('unhandledrejection', ({ reason }) => capture(reason, false));
  return (error) => capture(error, true);
}
