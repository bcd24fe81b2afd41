import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { bridge } from '../../../bridge/index.ts';
import { isEditableTarget } from '../keys/isEditableTarget.ts';
import { useWindowKeys } from '../keys/useWindowKeys.ts';
import { ToastViewport, type ToastViewportProps } from './ToastViewport.tsx';
import { getDictationErrorActionCount } from './toast.ts';
import { ToastStore } from './toastStore.ts';

const isScreenReaderOn = async () => bridge.isScreenReaderOn().catch(() => false);

const ToastContext = createContext<ToastStore | null>(null);

/** A text takes back its own changes, where it can have any. */
const hasOwnUndo = (target: EventTarget | null): boolean =>
  isEditableTarget(target) && !(target instanceof HTMLElement && target.matches('[readonly]'));

function undoNewest(event: KeyboardEvent, store: ToastStore): void {
  const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z';
  if (!isUndo || event.defaultPrevented || hasOwnUndo(event.target)) return;
  const told = store.getToasts().findLast(({ undo, isExiting }) => undo && !isExiting);
  if (!told?.undo) return;
  event.preventDefault();
  told.undo();
}

/** Stands around everything a window shows, and shows the window's notices over it. */
export function ToastProvider({
  children,
  errorCard,
}: { children: ReactNode } & Omit<ToastViewportProps, 'store'>) {
  const [store] = useState(() => new ToastStore(isScreenReaderOn));
  useEffect(() => () => store.stop(), [store]);
  useWindowKeys((event) => undoNewest(event, store));
  return (
    <ToastContext value={store}>
      {children}
      <ToastViewport store={store} errorCard={errorCard} />
    </ToastContext>
  );
}

export function useToast() {
  const store = useContext(ToastContext);
  if (!store) throw new Error('There is no ToastProvider around this component');
  const toasts = useSyncExternalStore(store.subscribe, store.getToasts);
  return {
    toast: store.toast,
    dismiss: store.dismiss,
    dismissByPresentation: store.dismissByPresentation,
    dismissOutdated: store.dismissOutdated,
    /** Those that play their exit still count: the window must hold them. */
    toastCount: toasts.length,
    newestToast: toasts.at(-1),
    dictationErrorActionCount: getDictationErrorActionCount(toasts),
  };
}
