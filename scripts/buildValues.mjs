const ADDRESSES = [
  'ORVANE_OPENAI_BASE_URL',
  'OPENAI_BASE_URL',
  'ORVANE_TRANSCRIPTION_BASE_URL',
  'WHISPER_BASE_URL',
];

/** Both bundles get the same ones, or the service would refuse the origin that the windows ask for. */
export const buildValues = {
  BUILD_ADDRESSES: JSON.stringify(Object.fromEntries(ADDRESSES.map((name) => [name, process.env[name]]))),
};
