import { useFirstDictation } from './firstDictation.ts';

const COLOURS = { idle: 'bg-neutral-900', recording: 'bg-red-600', processing: 'bg-neutral-500' } as const;

/** The root of the pill's window. */
export function App() {
  const activity = useFirstDictation();
  return (
    <div
      className={`fixed right-3 bottom-3 size-10 rounded-full border border-white/40 ${COLOURS[activity]}`}
    />
  );
}
