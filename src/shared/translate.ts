/** Answers a text in the interface language; `{{name}}` in it takes the value of that name. */
export type Translate = (key: string, values?: Record<string, string | number>) => string;
