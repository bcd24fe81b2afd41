/*
 * Turns a table of members into the frozen object that page code calls. A member's channel and
 * kind decide what stands under its name: a request that answers a promise, a send without an
 * answer, a subscription to pushes, or a function from answersHere where no message is needed. All
 * messages pass through the one port that is handed in.
 */
import { channelOf } from '../../shared/bridge/channel.ts';
import type { Member, MemberTable, PageBridge, PushMember } from '../../shared/bridge/member.ts';
import type { PagePort } from './pagePort.ts';

type AnyFunction = (...values: never[]) => unknown;

function packed(values: unknown[], fields: readonly string[] | undefined): unknown[] {
  // With the fields id and title, the values [1, 'a'] travel as [{ id: 1, title: 'a' }]. A value
  // that is left out keeps its field as undefined, and values beyond the fields are dropped.
  return fields ? [Object.fromEntries(fields.map((field, index) => [field, values[index]]))] : values;
}

function subscribe(port: PagePort, channel: string, member: PushMember<unknown[]>) {
  return (callback: unknown): (() => void) => {
    if (typeof callback !== 'function') return () => undefined;
    // The empty payload steps in for a missing or undefined value, but not for null.
    return port.listen(channel, ([payload = member.emptyPayload, ...more]) => {
      if (member.kind === 'signal') callback();
      else if (member.kind === 'event-first') callback({ channel }, payload);
      else callback(payload, ...more);
    });
  };
}

function callOf(port: PagePort, name: string, member: Member, answersHere: Record<string, AnyFunction>) {
  const channel = channelOf(name, member);
  if (channel === null || member.kind === 'local') return answersHere[name];
  if (member.kind === 'request') {
    return (...values: unknown[]) => port.request(channel, packed(values, member.pack));
  }
  if (member.kind === 'send') {
    return (...values: unknown[]) => port.send(channel, packed(values, member.pack));
  }
  return subscribe(port, channel, member);
}

/** Builds the page's object; `answersHere` holds the members that need no message. */
export function createBridge<Table extends MemberTable>(
  table: Table,
  port: PagePort,
  answersHere: Record<string, AnyFunction>,
): PageBridge<Table> {
  const calls = Object.entries(table).map(([name, member]) => [
    name,
    callOf(port, name, member, answersHere),
  ]);
  return Object.freeze(Object.fromEntries(calls));
}
