import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { buildApiUrl, getModelListBaseCandidates } from '../../../shared/config/apiEndpoints.ts';
import { isSecureHttpEndpoint } from '../../../shared/config/urlUtils.ts';
import { parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { refusalSentence } from '../../../shared/reasoning/replyErrors.ts';
import { providerFetch } from '../../providers/providerFetch.ts';

/** One model that an OpenAI-compatible server says it has. */
export interface EndpointModel {
  id: string;
  description?: string;
  ownedBy?: string;
}

export type EndpointProbe =
  /** `base` is the form of the address that answered. */
  | { base: string; models: EndpointModel[] }
  | { failure: 'no-protocol' | 'insecure' | 'unauthorized' }
  | { failure: 'refused'; message: string };

interface Endpoint {
  base: string;
  apiKey: string;
  /** No other form of the address is tried. */
  isExact: boolean;
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value ? value : undefined;

function readModels(body: { data?: unknown; models?: unknown } | null): EndpointModel[] {
  const entries: Array<Record<string, unknown> | null> = [body?.data, body?.models].find(Array.isArray) ?? [];
  const models = entries.flatMap((entry) => {
    const id = textOf(entry?.id ?? entry?.name);
    return id ? { id, description: textOf(entry?.description), ownedBy: textOf(entry?.owned_by) } : [];
  });
  return [...new Map(models.map((model) => [model.id, model])).values()];
}

async function listModels(base: string, key: string, send: typeof fetch): Promise<EndpointModel[]> {
  const response = await send(buildApiUrl(base, '/models'), {
    headers: key ? { Authorization: `Bearer ${key}` } : {},
  });
  if (response.ok) return readModels(await response.json().catch(() => null));
  const body = await response.text();
  const said = refusalSentence(parseJson(body)) || body.slice(0, 200) || response.statusText;
  throw new Error(`${response.status} ${said}`);
}

/** Asks a server for its models, at the address given and then at its usual other form. It never fails. */
export async function probeEndpoint(
  { base, apiKey, isExact }: Endpoint,
  send = providerFetch,
): Promise<EndpointProbe> {
  if (!base.includes('://')) return { failure: 'no-protocol' };
  if (!isSecureHttpEndpoint(base)) return { failure: 'insecure' };
  const key = apiKey.trim();
  let message: string | null = null;
  for (const [index, candidate] of (isExact ? [base] : getModelListBaseCandidates(base)).entries()) {
    try {
      const models = await listModels(candidate, key, send);
      if (models.length > 0) return { base: candidate, models };
    } catch (error) {
      // The other forms are our guesses, so only the user's own address can be blamed.
      if (index === 0) message = messageOf(error);
    }
  }
  if (message === null) return { base, models: [] };
  return !key && /\b40[13]\b/.test(message) ? { failure: 'unauthorized' } : { failure: 'refused', message };
}

/** The models of the server at an address, asked for whenever the address changes, or the key after a failure. */
export function useEndpointModels({ base, apiKey, isExact }: Endpoint, onBetterBase: (base: string) => void) {
  const [probe, setProbe] = useState<EndpointProbe | null>(null);
  const [loading, setLoading] = useState(false);
  const [refreshes, setRefreshes] = useState(0);
  const loaded = useRef<{ base: string; refreshes: number } | null>(null);
  const adopt = useEffectEvent(onBetterBase);

  useEffect(() => {
    if (loaded.current?.base === base && loaded.current.refreshes === refreshes) return;
    loaded.current = null;
    setProbe(null);
    setLoading(base !== '');
    if (!base) return;
    let isCurrent = true;
    void probeEndpoint({ base, apiKey, isExact }).then((answer) => {
      if (!isCurrent) return;
      setProbe(answer);
      setLoading(false);
      if ('failure' in answer) return;
      loaded.current = { base: answer.base, refreshes };
      if (answer.base !== base) adopt(answer.base);
    });
    return () => {
      isCurrent = false;
    };
  }, [base, apiKey, isExact, refreshes]);

  return { probe, loading, refresh: () => setRefreshes((count) => count + 1) };
}
