/** Those that are there, with a dot between them. */
export const dotted = (...facts: Array<string | false>): string => facts.filter(Boolean).join(' · ');
