/** Times are seconds from the start of the file. */
export interface TimedSegment {
  text: string;
  start: number;
  end: number;
}

/** Other models and servers refuse what they do not know, and a missing time costs less than a missing text. */
export function timestampRequestFields(provider: string): Record<string, string> {
  if (provider === 'mistral') return { timestamp_granularities: 'segment' };
  return provider === 'groq' ? { response_format: 'verbose_json' } : {};
}

/** The usable segments of a provider's answer; null when there is none. */
export function mapVerboseSegments(reply: unknown): TimedSegment[] | null {
  const { segments } = Object(reply) as { segments?: unknown };
  const kept = (Array.isArray(segments) ? segments : []).flatMap((segment) => {
    const { text, start, end } = Object(segment);
    if (typeof text !== 'string' || !text.trim() || !Number.isFinite(start)) return [];
    const from = Math.max(0, start);
    return [{ text: text.trim(), start: from, end: Number.isFinite(end) ? Math.max(from, end) : from }];
  });
  return kept.length > 0 ? kept : null;
}
