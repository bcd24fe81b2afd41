/** Catches what is plainly no address; the server that gets it decides the rest. */
export const EMAIL_REGEX = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** Mail services that say nothing about where somebody works. */
const PERSONAL_EMAIL_DOMAINS: ReadonlySet<string> = new Set(
  (
    'gmail.com googlemail.com yahoo.com ymail.com rocketmail.com yahoo.co.uk outlook.com hotmail.com live.com ' +
    'msn.com icloud.com me.com mac.com aol.com gmx.com gmx.de gmx.net web.de t-online.de mail.com orange.fr ' +
    'laposte.net libero.it mail.ru yandex.ru yandex.com qq.com 163.com 126.com proton.me protonmail.com ' +
    'tutanota.com fastmail.com hey.com'
  ).split(' '),
);

/** "a.test" for "Ann <ann@A.test>"; empty for a text without an address. */
export function emailDomain(address: string): string {
  const bare = /<([^<>]*)>/.exec(address)?.[1] ?? address;
  return bare.includes('@')
    ? bare
        .slice(bare.lastIndexOf('@') + 1)
        .trim()
        .toLowerCase()
    : '';
}

/** "ann" for "ann@a.test". */
export const mailboxOf = (address: string): string => address.split('@')[0] || address;

export const isPersonalEmailDomain = (domain: string): boolean =>
  PERSONAL_EMAIL_DOMAINS.has(domain.toLowerCase());
