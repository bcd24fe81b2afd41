// The maker's pages, where a build names them. A link without an address is not shown.
const { VITE_SITE_URL: site, VITE_REPOSITORY_URL: repository } = import.meta.env;

const below = (base: string | undefined, path: string): string | null => (base ? base + path : null);

export const PRIVACY_URL = below(site, '/legal/privacy');
export const TERMS_URL = below(site, '/legal/terms');
export const DOCUMENTATION_URL = below(repository, '#readme');
export const ISSUES_URL = below(repository, '/issues');
