/*
 * Covers finding an address's domain, spotting consumer mail and refusing malformed addresses.
 */
import { expect, test } from 'vitest';
import { EMAIL_REGEX, emailDomain, isPersonalEmailDomain } from './emailAddress.ts';

// The quoted `@` is passed over because the part in angle brackets wins.
test.each([
  ['Ann "@ home" <ann@Work.Test >', 'work.test'],
  [' ann@work.test ', 'work.test'],
  ['ann', ''],
])('the domain of %s is "%s"', (address, domain) => {
  expect(emailDomain(address)).toBe(domain);
});

// The lookup is exact, so a subdomain of `gmail.com` doesn't count as personal.
test('consumer mail is known by its whole domain', () => {
  expect(['GMAIL.com', 'mail.gmail.com', 'work.test'].map(isPersonalEmailDomain)).toEqual([
    true,
    false,
    false,
  ]);
});

test('only what is plainly no address is refused', () => {
  expect(['a@b.c', 'a@b', 'a b@c.d', 'a@@b.c'].map((text) => EMAIL_REGEX.test(text))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
