import { dictationMembers } from '../../../shared/bridge/dictation.ts';
import { only } from '../../../shared/bridge/member.ts';
import { agentPillMembers, pillMembers } from '../../../shared/bridge/windows.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { InputFacts } from '../inputState.ts';
import type { WindowManager } from '../windowManager.ts';

export interface AssistantChannelNeeds {
  windows: Pick<WindowManager, 'pill' | 'agentPill' | 'input'>;
  presses: { sendToggleDictation(): void; sendCancelActiveDictation(): void };
}

/** What the assistant's panel tells of itself, and all that passes between the two pills. */
export function registerAssistantChannels(hub: Hub, { windows, presses }: AssistantChannelNeeds): void {
  const { pill, agentPill, input } = windows;

  function report(from: ShellWindow, facts: Partial<InputFacts>) {
    if (from !== pill.window) return { success: false, error: 'Not the dictation window' };
    input.change(facts);
    return { success: true };
  }
  hub.handle(only(pillMembers, 'setAssistantPanelOpen', 'setAssistantPanelBusy'), {
    setAssistantPanelOpen: (from, open, takesKeys = true, answers = false) =>
      report(
        from,
        open
          ? {
              assistantPanelOpen: true,
              assistantTakesKeys: Boolean(takesKeys),
              assistantAnswers: Boolean(answers),
            }
          : { assistantPanelOpen: false, assistantPanelBusy: false },
      ),
    setAssistantPanelBusy: (from, busy) => report(from, { assistantPanelBusy: Boolean(busy) }),
  });

  /** Asked again on arrival: a click can overtake the news that another recording has begun. */
  function relay(from: ShellWindow, act: () => void) {
    const success = agentPill.owns(from) && agentPill.getAgentDictationPillState().interactive;
    if (success) act();
    return { success };
  }
  const mirrorOf = (from: ShellWindow) =>
    from === pill.window && input.now.assistantPanelOpen && input.now.inputKind === 'dictation'
      ? agentPill.ready
      : null;

  hub.handle(agentPillMembers, {
    toggleAgentPanelDictation: (from) => relay(from, () => presses.sendToggleDictation()),
    cancelAgentPanelDictation: (from) => relay(from, () => presses.sendCancelActiveDictation()),
    getAgentDictationPillState: (from) =>
      agentPill.owns(from)
        ? agentPill.getAgentDictationPillState()
        : { lifecycle: 'idle', interactive: false, horizontalDirection: 'left' },
    resizeAgentDictationPillToContent: (from, height) =>
      agentPill.owns(from) ? agentPill.resizeAgentDictationPillToContent(height ?? null) : { success: false },
    setAgentDictationPillInteractivity: (from, interactive) => {
      if (agentPill.owns(from)) agentPill.setAgentDictationPillInteractivity(Boolean(interactive));
      return { success: agentPill.owns(from) };
    },
    showAgentDictationFinalTranscript: (from, text) => {
      if (typeof text === 'string' && text.trim())
        hub.push.to(mirrorOf(from), 'onAgentDictationPillFinalTranscript', text);
    },
  });

  hub.handle(only(dictationMembers, 'dictationAudioLevelChanged'), {
    dictationAudioLevelChanged: (from, level) => {
      if (input.isDictating())
        hub.push.to(mirrorOf(from), 'onAgentDictationPillAudioLevelChanged', clamp(Number(level) || 0, 0, 1));
    },
  });
}
