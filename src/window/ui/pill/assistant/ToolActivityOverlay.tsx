import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  AGENT_TOOL_ACTIVITY_ROTATION_MS,
  AGENT_TOOL_NAME_FALLBACK_KEY,
  AGENT_TOOL_ACTIVITY_VERB_KEYS as VERB_KEYS,
} from '../../../reasoning/chat/agentToolPresentation.ts';

/** Tells which tool the assistant uses. */
export function ToolActivityOverlay({ toolName, status }: { toolName: string; status: string }) {
  const { t } = useTranslation();
  const [turns, setTurns] = useState(0);
  useEffect(() => {
    const clock = setInterval(() => setTurns((count) => count + 1), AGENT_TOOL_ACTIVITY_ROTATION_MS);
    return () => clearInterval(clock);
  }, []);
  return (
    <div role="status" className="assistant-tool">
      <span className="sr-only">{status}</span>
      <p aria-hidden="true">
        <i className="size-2 animate-pulse rounded-full bg-agent-brand" />
        <span className="text-muted-foreground">
          {t(VERB_KEYS[turns % VERB_KEYS.length] ?? VERB_KEYS[0])}
        </span>
        <span className="font-medium">
          {t([`agentMode.tools.${toolName}Name`, AGENT_TOOL_NAME_FALLBACK_KEY])}
        </span>
      </p>
    </div>
  );
}
