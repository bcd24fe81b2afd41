/** Where a provider's requests go unless the user names another address. */
export const API_ENDPOINTS = {
  OPENAI_BASE: 'https://api.openai.com/v1',
  TRANSCRIPTION_BASE: 'https://api.openai.com/v1',
} as const;
