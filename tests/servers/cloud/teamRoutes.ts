/*
 * Manages teams, their members and the shared spaces with their wrapped keys. A space has a key
 * version and, for each user, copies of the key wrapped under some version. `listing` works out
 * which members lack the current one, and the route for a space's keys either fills these gaps or
 * starts the next version. Removing a member marks the spaces for such a rotation, which clears
 * the mark.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type DeviceCall, RecordLog, Refusal, type Routes, type Team, type TeamSpace } from './cloudState.ts';

/**
 * The version is not part of an entry; the routes add it to each copy they store.
 */
const wraps = z.array(z.strictObject({ userId: z.string(), wrappedKey: z.base64url() }));

function teamOf({ cloud, user }: DeviceCall): Team {
  const team = cloud.teamOf(user);
  if (!team) throw new Refusal(403, 'not_on_team');
  return team;
}

/**
 * Sought in the caller's own team alone, so another team's space looks like one that does not
 * exist.
 */
function spaceOf(call: DeviceCall): TeamSpace {
  const space = teamOf(call).spaces.get(call.id);
  if (!space) throw new Refusal(404, 'not_found');
  return space;
}

/**
 * A copy from an earlier version does not count: at version 2, a member with only a version 1 copy
 * is missing the key.
 */
const holdsCurrentKey = (space: TeamSpace, userId: string) =>
  space.wraps.some((wrap) => wrap.userId === userId && wrap.keyVersion === space.keyVersion);

function listing(team: Team, space: TeamSpace) {
  const { id, nameCiphertext, keyVersion, needsRotation, createdBy } = space;
  const missingKeys = [...team.members.keys()]
    .map((user) => user.id)
    .filter((user) => !holdsCurrentKey(space, user));
  return { id, nameCiphertext, keyVersion, needsRotation, createdBy, missingKeys };
}

/**
 * Unlike `teamOf`, this answers a user without a team with `null` and no refusal. `publicKey` is
 * absent from the JSON until the member has stored a user key.
 */
function teamView({ cloud, user }: DeviceCall) {
  const team = cloud.teamOf(user);
  if (!team) return { team: null };
  const members = [...team.members].map(([{ id, name, email, userKey }, role]) => ({
    userId: id,
    name,
    email,
    role,
    publicKey: userKey?.publicKey,
  }));
  return { team: { org: team.org, role: team.members.get(user), members } };
}

export const teamRoutes: Routes<DeviceCall> = {
  'GET /v1/team': teamView,
  'POST /v1/team': (call) => {
    const { name } = z.strictObject({ name: z.string().min(1).max(100) }).parse(call.json());
    // A user is on one team at most, which `CloudState.teamOf` relies on when it takes the first
    // match.
    if (call.cloud.teamOf(call.user)) throw new Refusal(409, 'conflict');
    const org = { id: randomUUID(), name, policy: { consent: 'off' } };
    call.cloud.teams.push({ org, members: new Map([[call.user, 'admin']]), spaces: new Map() });
    return teamView(call);
  },
  'DELETE /v1/team/members/:id': (call) => {
    const { members } = teamOf(call);
    const leaving = [...members.keys()].find(({ id }) => id === call.id);
    // Members may remove themselves, and admins anybody. A member without that right gets the same
    // 404 as for an unknown id.
    if (!leaving || (leaving !== call.user && members.get(call.user) !== 'admin'))
      throw new Refusal(404, 'not_found');
    const staying = [...members].filter(([user]) => user !== leaving);
    // A sole admin cannot leave others behind, but the last person on a team can go.
    if (staying.length > 0 && !staying.some(([, role]) => role === 'admin'))
      throw new Refusal(409, 'last_admin');
    call.cloud.removeMember(leaving);
    return {};
  },
  'GET /v1/team/spaces': (call) => {
    const team = teamOf(call);
    return { spaces: [...team.spaces.values()].map((space) => listing(team, space)) };
  },
  'POST /v1/team/spaces': (call) => {
    const team = teamOf(call);
    const { nameCiphertext, keys } = z
      .strictObject({ nameCiphertext: z.base64url(), keys: wraps })
      .parse(call.json());
    const space: TeamSpace = {
      id: randomUUID(),
      nameCiphertext,
      createdBy: call.user.id,
      keyVersion: 1,
      needsRotation: false,
      wraps: keys.map((wrap) => ({ ...wrap, keyVersion: 1 })),
      log: new RecordLog(),
    };
    team.spaces.set(space.id, space);
    return { space: listing(team, space) };
  },
  'GET /v1/team/spaces/:id/keys': (call) => ({
    keys: spaceOf(call).wraps.filter(({ userId }) => userId === call.user.id),
  }),
  'POST /v1/team/spaces/:id/keys': (call) => {
    const [team, space, { user }] = [teamOf(call), spaceOf(call), call];
    const { keyVersion, keys } = z.strictObject({ keyVersion: z.int(), keys: wraps }).parse(call.json());
    const { missingKeys } = listing(team, space);
    // Hands out the current key: the sender must hold it, and each receiver must be a member who
    // lacks it.
    const passesOn =
      keyVersion === space.keyVersion &&
      holdsCurrentKey(space, user.id) &&
      keys.every(({ userId }) => missingKeys.includes(userId));
    // At version 1, a request for 1 passes the key on, 2 rotates it and 3 is a conflict.
    const rotates =
      keyVersion === space.keyVersion + 1 &&
      (team.members.get(user) === 'admin' || space.createdBy === user.id);
    if (!passesOn && !rotates) throw new Refusal(409, 'conflict');
    // Raising the version makes all earlier copies outdated at once, so whoever gets none below is
    // listed as missing.
    if (rotates) Object.assign(space, { keyVersion, needsRotation: false });
    // Added to the older copies, which a user can still fetch.
    space.wraps.push(...keys.map((wrap) => ({ ...wrap, keyVersion })));
    return {};
  },
};
