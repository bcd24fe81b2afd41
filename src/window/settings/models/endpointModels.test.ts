import { expect, it } from 'vitest';
import { refusal } from '../../../../tests/servers/providers/routes.ts';
import { probeEndpoint } from './endpointModels.ts';

const server: typeof fetch = async (address, options) => {
  const { pathname, hostname } = new URL(String(address));
  const hasKey = new Headers(options?.headers).has('Authorization');
  // Refuses with and without a key: only a refusal without one may be reported as 'unauthorized'.
  if (hostname === 'locked.example')
    return hasKey ? refusal(401, 'Wrong key') : new Response('', { status: 401 });
  if (pathname !== '/v1/models') return new Response('No such page', { status: 404 });
  // Two models remain of these five entries: 'two' has its name as id, the empty id and null are
  // dropped, and the repeated 'one' counts once.
  return Response.json({
    data: [{ id: 'one', owned_by: 'me' }, { name: 'two' }, { id: '' }, null, { id: 'one', owned_by: 'me' }],
  });
};

it.each([
  [
    'http://192.168.1.10',
    '',
    { base: 'http://192.168.1.10/v1', models: [{ id: 'one', ownedBy: 'me' }, { id: 'two' }] },
  ],
  ['https://a.example/other', '', { failure: 'refused', message: '404 No such page' }],
  ['https://locked.example/v1', '', { failure: 'unauthorized' }],
  ['https://locked.example/v1', 'key', { failure: 'refused', message: '401 Wrong key' }],
  ['http://public.example/v1', 'key', { failure: 'insecure' }],
  ['localhost:8080', '', { failure: 'no-protocol' }],
])('asks %s with the key "%s" for its models', async (base, apiKey, outcome) => {
  // As `isExact` is false, the first address may answer in its /v1 form.
  expect(await probeEndpoint({ base, apiKey, isExact: false }, server)).toEqual(outcome);
});
