/**
 * Writes the multipart/form-data request for a clip: the text fields, then the audio as the part
 * `file`, then the closing boundary. Headers and body belong together, since the Content-Type
 * names the boundary that the body is divided by.
 */
export interface WhisperForm {
  headers: Record<string, string>;
  body: Uint8Array;
}

/** What a Whisper server is sent to hear a clip. */
export function whisperForm(wav: Uint8Array, fields: Readonly<Record<string, string>>): WhisperForm {
  const boundary = `----Whisper${Date.now().toString(16)}`;
  const part = (headers: string) => `--${boundary}\r\nContent-Disposition: form-data; ${headers}\r\n\r\n`;
  const said = Object.entries(fields).map(([name, value]) => `${part(`name="${name}"`)}${value}\r\n`);
  const encoder = new TextEncoder();
  const pieces = [
    encoder.encode(said.join('') + part('name="file"; filename="audio.wav"\r\nContent-Type: audio/wav')),
    wav,
    encoder.encode(`\r\n--${boundary}--\r\n`),
  ];
  // The length is summed in encoded bytes, which Content-Length needs; letters beyond ASCII take
  // more than one.
  const body = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    body.set(piece, at);
    at += piece.length;
  }
  const type = `multipart/form-data; boundary=${boundary}`;
  return { headers: { 'Content-Type': type, 'Content-Length': String(body.length) }, body };
}
