// What the stand-in for the maker's cloud holds. It is written from the wire format alone and shares no code with
// the application, so the two cannot agree on a mistake.
import { randomUUID } from 'node:crypto';

export interface StoredRecord {
  rid: string;
  kind: string;
  seq: number;
  body: string | null;
}

/** The newest version of each record, in the order of their sequence numbers. */
export class RecordLog {
  readonly records = new Map<string, StoredRecord>();
  #lastSeq = 0;

  store({ rid, kind, body }: Omit<StoredRecord, 'seq'>): number {
    this.records.delete(rid);
    this.records.set(rid, { rid, kind, body, seq: ++this.#lastSeq });
    return this.#lastSeq;
  }

  since(seq: number): StoredRecord[] {
    return seq >= this.#lastSeq ? [] : [...this.records.values()].filter((record) => record.seq > seq);
  }
}

export interface KeyEntry {
  id: string;
  publicKey: string;
  name?: string;
  requestedAt?: number;
  requestProof?: string | undefined;
  wrappedForDevice?: string;
  approvalProof?: string;
}

export interface User {
  id: string;
  email: string;
  name: string;
  wrappedByRecovery?: string | undefined;
  /** By device id, like `pending`. */
  approved: Map<string, KeyEntry>;
  pending: Map<string, KeyEntry>;
  userKey?: { publicKey: string; sealedPrivateKey: string } | undefined;
  log: RecordLog;
}

export interface Device {
  id: string;
  name: string;
  user: User;
}

export interface TeamSpace {
  id: string;
  nameCiphertext: string;
  createdBy: string;
  keyVersion: number;
  needsRotation: boolean;
  wraps: Array<{ userId: string; keyVersion: number; wrappedKey: string }>;
  log: RecordLog;
}

export interface Team {
  org: {
    id: string;
    name: string;
    policy: { consent: string; consentText?: string; retentionDays?: number };
  };
  members: Map<User, 'admin' | 'member'>;
  spaces: Map<string, TeamSpace>;
}

export class CloudState {
  /** By e-mail address. */
  readonly users = new Map<string, User>();
  /** By token. */
  readonly devices = new Map<string, Device>();
  readonly teams: Team[] = [];
  /** Sign-ins that wait for their exchange, by code. */
  readonly grants = new Map<string, { user: User; challenge: string; redirectUri: string }>();
  /** By the ticket in a web session's link. */
  readonly visitors = new Map<string, User>();
  /** Whom the sign-in page signs in without asking. */
  signsIn: string | null = null;
  /** The most records that a pull gets, whatever it asks for. */
  pageSize = Number.POSITIVE_INFINITY;
  maxPushBytes = 20_000_000;
  allowsSelfApproval = true;

  /** Everybody has an account from the first mention on. */
  user(email: string): User {
    const [name = email] = email.split('@');
    const user = this.users.get(email) ?? {
      id: randomUUID(),
      email,
      name: name.charAt(0).toUpperCase() + name.slice(1),
      approved: new Map(),
      pending: new Map(),
      log: new RecordLog(),
    };
    this.users.set(email, user);
    return user;
  }

  addDevice(user: User, name: string): { deviceId: string; deviceToken: string } {
    const [deviceId, deviceToken] = [randomUUID(), `token-${randomUUID()}`];
    this.devices.set(deviceToken, { id: deviceId, name, user });
    return { deviceId, deviceToken };
  }

  revoke(deviceId: string): void {
    for (const [token, { id, user }] of this.devices) {
      if (id !== deviceId) continue;
      this.devices.delete(token);
      user.approved.delete(id);
      user.pending.delete(id);
    }
  }

  teamOf(user: User): Team | undefined {
    return this.teams.find((team) => team.members.has(user));
  }

  dropWraps(user: User): void {
    for (const space of this.teamOf(user)?.spaces.values() ?? []) {
      space.wraps = space.wraps.filter(({ userId }) => userId !== user.id);
    }
  }

  removeMember(user: User): void {
    this.dropWraps(user);
    const team = this.teamOf(user);
    team?.members.delete(user);
    for (const space of team?.spaces.values() ?? []) space.needsRotation = true;
  }
}

export class Refusal extends Error {
  readonly status: number;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

export interface Call {
  cloud: CloudState;
  url: URL;
  /** What the path's pattern has caught. */
  id: string;
  text: string;
  json(): unknown;
}

export interface DeviceCall extends Call {
  device: Device;
  user: User;
}

/** By method and path; `:id` stands for one part of it. An answer that is no `Response` is sent as JSON. */
export type Routes<Given> = Record<string, (call: Given) => object>;
