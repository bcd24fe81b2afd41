// What can open above a pill. None of it is loaded before it is needed.
import { lazyPart } from '../kit/lazyPart.tsx';

export const VoicePanels = lazyPart(() => import('./surface/VoicePanels.tsx'), 'VoicePanels');

export const AssistantChatPanel = lazyPart(
  () => import('./assistant/AssistantChatPanel.tsx'),
  'AssistantChatPanel',
);
