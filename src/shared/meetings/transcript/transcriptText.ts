interface CandidateEntry {
  text?: string | null;
  /** Epoch milliseconds. */
  timestamp?: number | null;
}

const MIN_TOKENS_FOR_OVERLAP = 3;
const TOKEN_COVERAGE_THRESHOLD = 0.6;
const MIN_MEANINGFUL_TOKENS_FOR_OVERLAP = 4;
const MEANINGFUL_TOKEN_COVERAGE_THRESHOLD = 0.55;
/** So few letters stand in longer words too: a "no" in "know". */
const LONGEST_CHANCE_FIND = 4;

/** "ll", "re" and "ve" are what is left of contractions. */
const LOW_SIGNAL_TOKENS = new Set(
  `an and are as at be been being but by did do does for from had has have he her here his how if in is it
   ll me my of on or our out re she so that the their them there these they this those to ve was we well
   were what when where which who why with without you your`.split(/\s+/),
);

type Text = string | null | undefined;

const normalize = (text: Text): string =>
  (text ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();

function countCommon(first: readonly string[], second: readonly string[]): number {
  const unused = new Map<string, number>();
  for (const token of first) unused.set(token, (unused.get(token) ?? 0) + 1);
  return second.filter((token) => {
    const left = unused.get(token) ?? 0;
    unused.set(token, left - 1);
    return left > 0;
  }).length;
}

interface Measure {
  counts(token: string): boolean;
  /** A text with fewer of them proves nothing. */
  leastTokens: number;
  coverage: number;
}

const STRICT: Measure = {
  counts: () => true,
  leastTokens: MIN_TOKENS_FOR_OVERLAP,
  coverage: TOKEN_COVERAGE_THRESHOLD,
};
const LOOSE: Measure = {
  counts: (token) => token.length > 1 && !LOW_SIGNAL_TOKENS.has(token),
  leastTokens: MIN_MEANINGFUL_TOKENS_FOR_OVERLAP,
  coverage: MEANINGFUL_TOKEN_COVERAGE_THRESHOLD,
};

/** Whether the tokens that two normalised texts share are enough of the first one's, or of the shorter one's. */
function shareTokens(first: string, second: string, of: 'first' | 'shorter', measure: Measure): boolean {
  const [own, others] = [first.split(' ').filter(measure.counts), second.split(' ').filter(measure.counts)];
  const shorter = Math.min(own.length, others.length);
  const whole = of === 'first' ? own.length : shorter;
  return shorter >= measure.leastTokens && countCommon(own, others) / whole >= measure.coverage;
}

const overlapTest =
  (measure: Measure) =>
  (one: Text, other: Text): boolean => {
    const [first, second] = [normalize(one), normalize(other)];
    if (!first || !second) return false;
    return first.includes(second) || second.includes(first) || shareTokens(first, second, 'shorter', measure);
  };

/** Whether two texts say the same thing, in any order of words. */
export const transcriptsOverlap = overlapTest(STRICT);

/** The same by the words that carry meaning, for lines spoken while the other side spoke too. */
export const transcriptsLooselyOverlap = overlapTest(LOOSE);

/**
 * Whether a line of the user only repeats the others. Overlap alone is no proof of that: a "No" of theirs, or the "to the"
 * at which a batch was cut, stands in many a sentence.
 */
export function isRepeatOf(said: string, line: string, { relaxed }: { relaxed: boolean }): boolean {
  const [own, theirs] = [normalize(line), normalize(said)];
  if (!own || !theirs) return false;
  if (theirs.includes(own)) return own.length > LONGEST_CHANCE_FIND || theirs.split(' ').includes(own);
  if (own.includes(theirs)) return theirs.length >= own.length / 2;
  return shareTokens(own, theirs, 'first', relaxed ? LOOSE : STRICT);
}

/** The texts to compare a line with: its neighbours in time, alone and joined, as two tracks are cut differently. */
export function buildMergedCandidates({
  segments,
  timestamp,
  windowMs,
  mergeLimit,
  extraSegment,
}: {
  segments: readonly CandidateEntry[];
  timestamp?: number | null;
  windowMs: number;
  mergeLimit: number;
  extraSegment?: CandidateEntry | null;
}): string[] {
  const isNear = (time: number | null | undefined) =>
    time == null || timestamp == null || Math.abs(time - timestamp) <= windowMs;
  const entries = segments.filter((entry) => entry.text && isNear(entry.timestamp));
  if (extraSegment?.text) {
    entries.push({ text: extraSegment.text, timestamp: extraSegment.timestamp ?? timestamp ?? Date.now() });
  }
  const texts = entries.sort((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0)).map(({ text }) => text);
  const candidates = new Set<string>();
  for (let start = 0; start < texts.length; start++) {
    const last = Math.min(texts.length, start + mergeLimit);
    for (let end = start + 1; end <= last; end++) candidates.add(texts.slice(start, end).join(' '));
  }
  return [...candidates];
}
