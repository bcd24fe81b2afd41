import { useEffect, useEffectEvent, useState } from 'react';
import type { OnboardingDemoEvent } from '../../shared/bridge/onboarding.ts';
import { bridge } from '../bridge/index.ts';
import { usePanelShown } from '../panel/usePanelShown.ts';

export type DemoStatus = Pick<OnboardingDemoEvent, 'status' | 'message'>;

/** A real dictation, which the hidden pill records and the service tells of. */
export function useDictationDemo(wasSuccessful: boolean, onSuccessChange: (successful: boolean) => void) {
  const [demoId, setDemoId] = useState(() => crypto.randomUUID());
  const [event, setEvent] = useState<DemoStatus | null>(wasSuccessful ? { status: 'success' } : null);
  const [text, setText] = useState('');
  // The service ends a demo when the window is put away.
  const isShown = usePanelShown();

  const hear = useEffectEvent((heard: OnboardingDemoEvent) => {
    if (heard.demoId !== demoId || heard.kind !== 'dictation' || heard.status === 'level') return;
    setEvent(heard);
    if (heard.text !== undefined) setText(heard.text);
    if (heard.status === 'success') onSuccessChange(true);
  });

  useEffect(() => {
    if (!isShown) return;
    const stopListening = bridge.onOnboardingDemoEvent(hear);
    void bridge.beginOnboardingDemo({ id: demoId, kind: 'dictation' });
    return () => {
      stopListening();
      void bridge.endOnboardingDemo(demoId);
      setEvent((last) => (last?.status === 'success' ? last : null));
    };
  }, [demoId, isShown]);

  return {
    demoId,
    event,
    text,
    setText,
    stop: () => bridge.stopOnboardingDemo(demoId),
    retry(): void {
      onSuccessChange(false);
      setEvent(null);
      setText('');
      setDemoId(crypto.randomUUID());
    },
  };
}
