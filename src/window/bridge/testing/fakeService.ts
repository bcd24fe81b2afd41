/*
 * Answers the page's calls with functions that a test hands in, over the same document events and
 * wire format that the page's port uses. A message is decoded, traced from its channel to a member
 * name, recorded and then answered or refused, while push sends messages the other way. The fake
 * listens on the document until stop is called, so one that is left running would also answer the
 * calls of later tests.
 */
import { channelOf } from '../../../shared/bridge/channel.ts';
import { type BridgeTable, bridgeTable } from '../../../shared/bridge/index.ts';
import type { Member, PushPayloads, RequestMember, SendMember } from '../../../shared/bridge/member.ts';
import { type PageMessage, toPageEvent, toServiceEvent } from '../../../shared/bridge/port.ts';
import { failureOf } from '../../../shared/codedError.ts';
import { pageWire } from '../pagePort.ts';

/**
 * Requests may be answered at once or by a promise, sends return nothing, and members of other
 * kinds accept no answer.
 */
type Answers = {
  [Name in keyof BridgeTable]?: BridgeTable[Name] extends RequestMember<infer Call>
    ? (...args: Parameters<Call>) => ReturnType<Call> | Promise<Awaited<ReturnType<Call>>>
    : BridgeTable[Name] extends SendMember<infer Arguments>
      ? (...args: Arguments) => void
      : never;
};
type Pushes = PushPayloads<BridgeTable>;

/**
 * A message carries its channel and not its member, so the table is turned round here for the
 * lookup.
 */
const namesByChannel = new Map(
  Object.entries<Member>(bridgeTable)
    .filter(([, member]) => member.kind === 'request' || member.kind === 'send')
    .map(([name, member]) => [channelOf(name, member), name]),
);

const REFUSAL = { success: false, error: 'The test gives no answer to this' };

/** Plays the service in a test of window code, over the real transport. What it has no answer for it refuses. */
export function fakeService(answers: Answers = {}) {
  const calls: Array<[member: string, ...values: unknown[]]> = [];
  const toPage = (message: unknown) =>
    document.dispatchEvent(new CustomEvent(toPageEvent, { detail: pageWire.toText(message) }));

  async function receive(event: Event): Promise<void> {
    // Each event has to hold a whole message, as pieces of a long text are not joined here.
    const message = pageWire.fromText((event as CustomEvent<string>).detail) as PageMessage;
    const { channel, values, id } = message;
    const name = namesByChannel.get(channel) ?? channel;
    // Recorded before the answer runs, so refused and failing calls are listed too.
    calls.push([name, ...values]);
    const answer = answers[name as keyof Answers] as ((...values: unknown[]) => unknown) | undefined;
    try {
      const value = answer ? await answer(...values) : REFUSAL;
      // A send has no id, and nothing goes back for it.
      if (id !== undefined) toPage({ id, answer: value });
    } catch (error) {
      if (id !== undefined) toPage({ id, failure: failureOf(error) });
    }
  }
  // Kept under a name because stop must remove the very function that was added.
  const listener = (event: Event) => void receive(event);
  document.addEventListener(toServiceEvent, listener);

  return {
    /** What the page has sent so far, by member name. */
    calls,
    push<Name extends keyof Pushes>(name: Name, ...values: Pushes[Name]): void {
      toPage({ channel: channelOf(name, bridgeTable[name]), values });
    },
    stop: () => document.removeEventListener(toServiceEvent, listener),
  };
}
