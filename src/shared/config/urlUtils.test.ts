/*
 * Covers address handling from two modules: cutting pasted addresses back to a base, building
 * request and model-list addresses from it, and judging hosts by network or domain.
 */
import { expect, it } from 'vitest';
import { buildApiUrl, getModelListBaseCandidates, normalizeBaseUrl } from './apiEndpoints.ts';
import { hostMatchesDomain, isSecureHttpEndpoint } from './urlUtils.ts';

// The third row loses two endings, `/chat/completions` and then `/models`, whereas a lone
// `/models/` loses just its slash. Text in the query is never taken for an ending.
it.each([
  ['  ', ''],
  ['https://a.example/V1/Chat/Completions', 'https://a.example/v1'],
  ['https://a.example/x/models/chat/completions', 'https://a.example/x'],
  ['https://a.example/v1/models/', 'https://a.example/v1/models'],
  ['https://a.example/v1/audio/transcriptions?v=/models#top', 'https://a.example/v1?v=/models#top'],
])('cuts %j back to %j', (pasted, base) => {
  expect(normalizeBaseUrl(pasted)).toBe(base);
});

it("puts a request's path ahead of a gateway's query", () => {
  expect(buildApiUrl('https://a.example/v1/responses?api-version=2', 'models')).toBe(
    'https://a.example/v1/models?api-version=2',
  );
});

// A base already ending in `/v1` is tried once; another path is also tried with `/v1` in its
// place, keeping the query.
it.each([
  ['', []],
  ['http://pc:1234', ['http://pc:1234', 'http://pc:1234/v1']],
  ['http://pc/v1/models', ['http://pc/v1']],
  ['http://pc/api/v0?a', ['http://pc/api/v0?a', 'http://pc/v1?a']],
])('looks for the models of %j at %j', (base, candidates) => {
  expect(getModelListBaseCandidates(base)).toEqual(candidates);
});

it("allows plain HTTP in the user's own network only", () => {
  const own =
    'localhost 10.0.0.5 192.168.1.2 172.31.0.1 100.64.0.1 169.254.1.1 [fe80::1] [fd00::1] nas.local pc.tail1.ts.net';
  // The first two lie just past the ranges 16–31 and 64–127. The names that start like private
  // addresses have neither four numeric labels nor a colon, and `evilts.net` lacks the dot before
  // `ts.net`.
  const foreign =
    '172.32.0.1 100.128.0.1 11.0.0.1 [fec0::1] 127.example.org 10.0.0.1.example.org fd.example.org evilts.net';
  const allowed = `${own} ${foreign}`.split(' ').filter((host) => isSecureHttpEndpoint(`http://${host}/v1`));
  expect(allowed).toEqual(own.split(' '));
  expect(['https://example.org', 'ftp://localhost', 'localhost'].map(isSecureHttpEndpoint)).toEqual([
    true,
    false,
    false,
  ]);
});

it('takes no look-alike for a domain', () => {
  const addresses = [
    'API.mistral.ai/v1',
    'https://mistral.ai',
    'https://notmistral.ai',
    'https://mistral.ai.example',
    '',
  ];
  // `notmistral.ai` ends with the domain's letters but not with `.mistral.ai`.
  expect(addresses.map((address) => hostMatchesDomain(address, 'mistral.ai'))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});
