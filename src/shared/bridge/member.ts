// The kinds of member that the bridge between a window and the service is made of.
// A table of members (one file a family) is the only place that names a channel.

/** Only for members whose channel does not follow from their name. */
export interface Naming {
  /** The whole channel name. */
  readonly channel?: string;
  /** Put before the name's kebab case: `db` gives `db-get-note`. */
  readonly prefix?: string;
  /** Field names under which the positional arguments travel as one record. */
  readonly pack?: readonly string[];
  /** What a listener gets when a push carries no payload. */
  readonly emptyPayload?: unknown;
}

type AnyCall = (...args: never[]) => unknown;
declare const shape: unique symbol;

/** Sends its arguments and awaits the answer. */
export interface RequestMember<Call extends AnyCall> extends Naming {
  readonly kind: 'request';
  readonly [shape]?: Call;
}
/** One way: no answer ever comes. */
export interface SendMember<Arguments extends unknown[]> extends Naming {
  readonly kind: 'send';
  readonly [shape]?: Arguments;
}
type PushKind = 'push' | 'signal' | 'event-first';
/** Subscribes to an event of the service; its callback gets the payload, or nothing for a `signal`. */
export interface PushMember<Payload extends unknown[], Kind extends PushKind = PushKind> extends Naming {
  readonly kind: Kind;
  readonly [shape]?: Payload;
}
/** Answered in the window itself. */
interface LocalMember<Call extends AnyCall> {
  readonly kind: 'local';
  readonly [shape]?: Call;
}

export type Member =
  RequestMember<AnyCall> | SendMember<unknown[]> | PushMember<unknown[]> | LocalMember<AnyCall>;
export type MemberTable = Readonly<Record<string, Member>>;

export const request = <Call extends AnyCall>(naming: Naming = {}): RequestMember<Call> => ({
  kind: 'request',
  ...naming,
});
export const send = <Arguments extends unknown[] = []>(naming: Naming = {}): SendMember<Arguments> => ({
  kind: 'send',
  ...naming,
});
export const push = <Payload, More extends unknown[] = []>(
  naming: Naming = {},
): PushMember<[Payload, ...More], 'push'> => ({
  kind: 'push',
  ...naming,
});
export const signal = (naming: Naming = {}): PushMember<[], 'signal'> => ({ kind: 'signal', ...naming });
/** The callback's first argument stands for the event and means nothing; the payload is its second. */
export const eventFirst = <Payload>(naming: Naming = {}): PushMember<[Payload], 'event-first'> => ({
  kind: 'event-first',
  ...naming,
});
export const local = <Call extends AnyCall>(): LocalMember<Call> => ({ kind: 'local' });

type Unsubscribe = () => void;

/** What a window calls. */
export type PageBridge<Table extends MemberTable> = {
  readonly [Name in keyof Table]: Table[Name] extends RequestMember<infer Call>
    ? (...args: Parameters<Call>) => Promise<Awaited<ReturnType<Call>>>
    : Table[Name] extends SendMember<infer Arguments>
      ? (...args: Arguments) => void
      : Table[Name] extends PushMember<infer Payload>
        ? Table[Name]['kind'] extends 'event-first'
          ? (callback: (event: unknown, ...payload: Payload) => void) => Unsubscribe
          : (callback: (...payload: Payload) => void) => Unsubscribe
        : Table[Name] extends LocalMember<infer Call>
          ? Call
          : never;
};

/** What the service answers with: one handler for each request and each one-way message of a family. */
export type Handlers<Table extends MemberTable, Sender> = {
  readonly [Name in keyof Table as Table[Name]['kind'] extends 'request' | 'send'
    ? Name
    : never]: Table[Name] extends RequestMember<infer Call>
    ? (from: Sender, ...args: Parameters<Call>) => ReturnType<Call> | Promise<Awaited<ReturnType<Call>>>
    : Table[Name] extends SendMember<infer Arguments>
      ? (from: Sender, ...args: Arguments) => void
      : never;
};

/** The payload of each push member, by member name. */
export type PushPayloads<Table extends MemberTable> = {
  readonly [Name in keyof Table as Table[Name]['kind'] extends PushKind
    ? Name
    : never]: Table[Name] extends PushMember<infer Payload> ? Payload : never;
};

/** The part of a family that one area answers, where others answer the rest. */
export function only<Table extends MemberTable, Name extends keyof Table>(
  table: Table,
  ...names: Name[]
): Pick<Table, Name> {
  return Object.fromEntries(names.map((name) => [name, table[name]])) as Pick<Table, Name>;
}

/** The same members, or their handlers, under longer names: for families that are alike but for these. */
export const prefixed = <Prefix extends string, Table extends object>(prefix: Prefix, table: Table) =>
  Object.fromEntries(Object.entries(table).map(([name, value]) => [`${prefix}${name}`, value])) as {
    readonly [Name in keyof Table & string as `${Prefix}${Name}`]: Table[Name];
  };
