/*
 * Signs users in through the browser and shows them their account and team pages. `/authorize`
 * leaves a grant under a fresh code, and the token route trades that code for a new device and its
 * token. With this token a device can ask for a web session, whose ticket then opens the pages
 * through `forVisitor`. Grants, devices and visitors all live in the `CloudState` that comes with
 * the call.
 */
import { createHash, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type Call, type DeviceCall, Refusal, type Routes, type User } from './cloudState.ts';

const authorization = z.object({
  response_type: z.literal('code'),
  client_id: z.literal('orvane-desktop'),
  redirect_uri: z.string().regex(/^http:\/\/127\.0\.0\.1:\d+\/callback$/),
  state: z.string(),
  code_challenge: z.string(),
  code_challenge_method: z.literal('S256'),
});

const exchange = z.strictObject({
  grant_type: z.literal('authorization_code'),
  code: z.string(),
  code_verifier: z.string(),
  redirect_uri: z.string(),
  device: z.strictObject({ name: z.string(), platform: z.string(), appVersion: z.string() }),
});

/**
 * Numeric references work in text and in quoted attributes alike: `<` becomes `&#60;`.
 */
const escaped = (text: string) => text.replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);

/**
 * Both arguments are inserted as they are, so callers have to escape text that comes from users.
 */
const page = (title: string, html: string) =>
  new Response(
    `<!doctype html><title>${title}</title><body style="font: 16px/2 sans-serif"><h1>${title}</h1>${html}`,
    {
      headers: { 'content-type': 'text/html; charset=utf-8' },
    },
  );

/** Asks for the same page again, with one field more. */
function form(kept: Record<string, string>, field: string, button: string): string {
  // Sending the form replaces the page's whole query, so whatever the next request needs, such as
  // the ticket, must be among these fields.
  const hidden = Object.entries(kept).map(
    ([name, value]) => `<input type="hidden" name="${name}" value="${escaped(value)}">`,
  );
  return `<form>${hidden.join('')}<input name="${field}" type="email" required autofocus> <button>${button}</button></form>`;
}

/**
 * The ticket is looked up on each request and stays valid afterwards, so a page can be reloaded
 * and its forms sent again.
 */
const forVisitor =
  (show: (call: Call, user: User, ticket: string) => Response) =>
  (call: Call): Response => {
    const ticket = call.url.searchParams.get('ticket') ?? '';
    const user = call.cloud.visitors.get(ticket);
    return user ? show(call, user, ticket) : page('Orvane Cloud', 'Open this page from the application.');
  };

/** What needs no device token. */
export const openRoutes: Routes<Call> = {
  'GET /authorize': ({ cloud, url }) => {
    const asked = authorization.parse(Object.fromEntries(url.searchParams));
    // An address from the form goes before `signsIn`. If neither gives one, the form is shown.
    const email = url.searchParams.get('email') ?? cloud.signsIn;
    if (!email) return page('Sign in as anybody', form(asked, 'email', 'Sign in'));
    const code = randomUUID();
    cloud.grants.set(code, {
      user: cloud.user(email),
      challenge: asked.code_challenge,
      redirectUri: asked.redirect_uri,
    });
    return Response.redirect(
      `${asked.redirect_uri}?${new URLSearchParams({ code, state: asked.state })}`,
      302,
    );
  },
  'POST /v1/oauth/token': ({ cloud, json }) => {
    const { code, code_verifier, redirect_uri, device } = exchange.parse(json());
    const grant = cloud.grants.get(code);
    // Removed before the checks, so a code works once and a failed exchange uses it up too.
    cloud.grants.delete(code);
    const challenge = createHash('sha256').update(code_verifier).digest('base64url');
    // An unknown code has no challenge and so fails this comparison as well.
    if (grant?.challenge !== challenge || grant.redirectUri !== redirect_uri)
      throw new Refusal(400, 'invalid_grant');
    const { id, email, name } = grant.user;
    return { user: { id, email, name }, ...cloud.addDevice(grant.user, device.name) };
  },
  'GET /account': forVisitor(({ cloud }, user) => {
    const devices = [...cloud.devices.values()].filter((device) => device.user === user);
    return page('Devices', devices.map(({ name }) => `<li>${escaped(name)}`).join(''));
  }),
  'GET /team': forVisitor(({ cloud, url }, user, ticket) => {
    const team = cloud.teamOf(user);
    if (team?.members.get(user) !== 'admin') return page('Team', 'This page is for admins.');
    const [added, removed] = ['add', 'remove'].map((field) => url.searchParams.get(field));
    // Somebody who is already on a team, this one or another, is left where they are.
    if (added && !cloud.teamOf(cloud.user(added))) team.members.set(cloud.user(added), 'member');
    if (removed && team.members.has(cloud.user(removed))) cloud.removeMember(cloud.user(removed));
    const members = [...team.members].map(([{ email }, role]) => `<li>${escaped(email)} (${role})`);
    return page(
      'Team',
      members.join('') + form({ ticket }, 'add', 'Add') + form({ ticket }, 'remove', 'Remove'),
    );
  }),
};

export const sessionRoutes: Routes<DeviceCall> = {
  'DELETE /v1/devices/current': ({ cloud, device }) => {
    // Takes away the token and also the device's approved or pending key entry.
    cloud.revoke(device.id);
    return new Response(null, { status: 204 });
  },
  'POST /v1/web-session': ({ cloud, url, user, json }) => {
    const { next } = z.strictObject({ next: z.enum(['/account', '/team']) }).parse(json());
    const ticket = randomUUID();
    cloud.visitors.set(ticket, user);
    // Built on the origin of the request, so the link leads back to the address that the device
    // used.
    return { url: `${url.origin}${next}?ticket=${ticket}` };
  },
};
