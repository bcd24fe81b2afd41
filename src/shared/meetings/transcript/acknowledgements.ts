/** Tried first, so that a phrase wins over its first word. */
const ACK_PHRASES = [
  "that's right",
  'thats right',
  'fair enough',
  'makes sense',
  'sounds good',
  'for sure',
  'of course',
  'all right',
  'very good',
  'got it',
  'i see',
  'thank you',
];

const ACK_WORDS = `yeah yea yes yep yup right okay ok alright mhm mm-hmm mmhmm mhmm uh-huh sure exactly
  absolutely definitely totally true cool great good nice gotcha thanks indeed oh ah wow hmm mm`.split(/\s+/);

const ACKNOWLEDGEMENTS = [...ACK_PHRASES, ...ACK_WORDS].map((words) => `${words} `);

/** Whether a text says nothing but "I am listening". */
export function isAcknowledgementOnly(text: string): boolean {
  const words = text
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[^\p{L}\p{N}'-]+/gu, ' ')
    .trim();
  let rest = `${words} `;
  while (rest) {
    const found = ACKNOWLEDGEMENTS.find((acknowledgement) => rest.startsWith(acknowledgement));
    if (!found) return false;
    rest = rest.slice(found.length);
  }
  return true;
}
