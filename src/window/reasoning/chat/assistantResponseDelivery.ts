import type { Bridge } from '../../../shared/bridge/index.ts';
import { bridge as windowBridge } from '../../bridge/index.ts';

/** Where the assistant's answer to a spoken command goes, beside its panel. */
export type AssistantResponseDelivery =
  | { mode: 'paste'; sessionId: string; restoreClipboard: boolean; allowClipboardFallback: boolean }
  | { mode: 'clipboard' };

interface DeliveryChoice {
  autoPasteEnabled: boolean;
  /** Of a caret that stood in a text when the key was pressed. */
  deliverySessionId?: string;
  restoreClipboard: boolean;
  allowClipboardFallback: boolean;
}

export function createAssistantResponseDelivery({
  autoPasteEnabled,
  deliverySessionId: sessionId,
  ...options
}: DeliveryChoice): AssistantResponseDelivery | null {
  if (!autoPasteEnabled) return null;
  if (sessionId) return { mode: 'paste', sessionId, ...options };
  // The panel shows it, and what the user has copied is his
  return options.restoreClipboard ? null : { mode: 'clipboard' };
}

interface DeliveryMeans {
  bridge: Pick<Bridge, 'pasteAtCapturedTarget' | 'writeClipboard'>;
  pageClipboard?: Pick<Clipboard, 'writeText'>;
}

const succeeds = (attempt: Promise<{ success: boolean }>) =>
  attempt.then(
    ({ success }) => success,
    () => false,
  );

/** At the caret that the command was spoken at, or on the clipboard of who wants it there. It never fails; the outcome tells. */
export async function deliverAssistantResponse(
  delivery: AssistantResponseDelivery,
  content: string,
  { bridge, pageClipboard }: DeliveryMeans = { bridge: windowBridge, pageClipboard: navigator.clipboard },
): Promise<{ pasted: boolean; copied: boolean }> {
  if (delivery.mode === 'paste') {
    const { sessionId, restoreClipboard, allowClipboardFallback } = delivery;
    const pasting = bridge.pasteAtCapturedTarget(sessionId, content, {
      restoreClipboard,
      allowClipboardFallback,
    });
    if (await succeeds(pasting)) return { pasted: true, copied: false };
    if (restoreClipboard) return { pasted: false, copied: false };
  }
  if (await succeeds(bridge.writeClipboard(content))) return { pasted: false, copied: true };
  const copied = await pageClipboard?.writeText(content).then(
    () => true,
    () => false,
  );
  return { pasted: false, copied: copied ?? false };
}
