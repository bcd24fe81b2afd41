/*
 * Plays the server's side of several providers' live transcription, each in its own wire format.
 * The table at the end picks a serve function by host and path; that function hands incoming
 * traffic to listen, which parts text from binary frames. Sound goes on to the turn made by
 * turnOf, which stores it in session.audio and calls back with a partial and later the final text,
 * always world.heard or its first word. The stored sound doubles as the clock from which times are
 * worked out. Misuse that would pass unnoticed lands in world.complaints.
 */
import { randomUUID } from 'node:crypto';
import { CORTI_TOKEN, KEYS } from './accounts.ts';
import type { SeenRequest, Session, SocketRoute, World } from './routes.ts';

type Message = ReturnType<typeof JSON.parse>;

/** Seconds of the session's sound. */
interface Stretch {
  start: number;
  end: number;
}

/**
 * Two bytes a sample on one channel: 4800 bytes at sample_rate=16000 are 4800 / 32000 = 0.15 s.
 * Without sample_rate in the address the divisor is 0 and the result is no finite number, so
 * servers that tell times depend on it.
 */
const secondsOf = ({ audio, url }: Session): number =>
  audio.reduce((sum, { length }) => sum + length, 0) / (Number(url.searchParams.get('sample_rate')) * 2);

/** When each word was said. */
function timedWords(text: string, { start, end }: Stretch): Array<Stretch & { word: string }> {
  // Dropping empty pieces makes an empty text give no words at all, and the division by zero below
  // is then never used.
  const words = text.split(' ').filter(Boolean);
  // Each word gets an equal share, however long it is: two words spoken from 1 s to 2 s lie at 1
  // to 1.5 and 1.5 to 2.
  const length = (end - start) / words.length;
  return words.map((word, at) => ({ word, start: start + at * length, end: start + (at + 1) * length }));
}

/** One turn of speech: its first word is a partial as soon as there is sound, the whole comes when it is ended. */
function turnOf(
  session: Session,
  world: World,
  tell: { partial(text: string): void; final(text: string, spoken: Stretch): void },
) {
  let isOpen = false;
  let start = 0;
  return {
    take(frame: Buffer) {
      // Measured before the frame is stored, so that a turn starts where its first sounding frame
      // begins and not where it ends.
      const before = secondsOf(session);
      session.audio.push(frame);
      // Silence is stored and moves the clock, but opens no turn. Within an open turn any frame,
      // silent or not, only lengthens it. An empty frame counts as silence.
      if (isOpen || frame.every((byte) => byte === 0)) return;
      isOpen = true;
      start = before;
      // With nothing to be heard the turn opens all the same, and its end brings an empty final
      // text.
      if (world.heard) tell.partial(world.heard.split(' ')[0] ?? '');
    },
    /** Answers whether there was a turn. */
    end(): boolean {
      if (!isOpen) return false;
      isOpen = false;
      // The stretch runs up to the last stored frame, trailing silence included. The sound is
      // never cleared, so times count from the start of the session and not of the turn.
      tell.final(world.heard, { start, end: secondsOf(session) });
      return true;
    },
  };
}

function listen(session: Session, onMessage: (message: Message) => void, onFrame?: (frame: Buffer) => void) {
  session.socket.on('message', (data: Buffer, isBinary) => {
    // A server that passes no onFrame takes its sound as base64 within JSON, and a binary frame
    // ends its session.
    if (isBinary) return onFrame ? onFrame(data) : session.socket.close(1003, 'Text frames only');
    const message = JSON.parse(data.toString());
    // Messages that carry sound stay out of session.messages, since take stores their bytes in
    // session.audio. onMessage gets them nonetheless.
    const isAudio = message.type === 'input_audio_buffer.append' || message.realtimeInput?.audio;
    if (!isAudio) session.messages.push(message);
    onMessage(message);
  });
}

function serveRealtime(session: Session, world: World): void {
  const { send, url } = session;
  const TURN = 'conversation.item.input_audio_transcription';
  // The delta, the commit and the completed text of one turn share this id. It is renewed only
  // after the final text is sent.
  let item_id = randomUUID();
  const turn = turnOf(session, world, {
    partial: (delta) => send({ type: `${TURN}.delta`, item_id, delta }),
    final: (transcript) => {
      send({ type: 'input_audio_buffer.committed', item_id });
      send({ type: `${TURN}.completed`, item_id, transcript });
      item_id = randomUUID();
    },
  });
  const refuse = (code: string, message: string) => send({ type: 'error', error: { code, message } });
  listen(session, (message) => {
    if (message.type === 'input_audio_buffer.append') turn.take(Buffer.from(message.audio, 'base64'));
    // The condition does the work too: end() closes the turn and sends its text. It is false when
    // nothing but silence, or nothing, came since the last commit, and only then is the commit
    // refused.
    if (message.type === 'input_audio_buffer.commit' && !turn.end()) {
      refuse('input_audio_buffer_commit_empty', 'Error committing input audio buffer: buffer too small.');
    }
    if (message.type !== 'session.update') return;
    // The first rule that is broken gives the only answer. The rate matters on api.openai.com
    // alone. A model such as gpt-live-transcribe passes with turn_detection null, but is refused
    // once a single language is named.
    const { format, transcription, turn_detection } = message.session.audio.input;
    if (url.hostname === 'api.openai.com' && format.rate !== 24_000)
      refuse('invalid_value', 'The rate must be 24000');
    else if (/^gpt-4o|^whisper/.test(transcription.model))
      refuse('model_not_found', `The model ${transcription.model} does not exist`);
    else if (transcription.model.startsWith('gpt-live') && (turn_detection || transcription.language))
      refuse('invalid_value', 'Takes languages, and no turn detection');
    else send({ type: 'session.updated', session: message.session });
  });
  send({ type: 'session.created', session: { type: 'transcription' } });
}

function serveAssemblyAi(session: Session, world: World): void {
  const { send, socket, url } = session;
  // At 16000 samples a second this is 32 bytes.
  const bytesPerMs = (Number(url.searchParams.get('sample_rate')) * 2) / 1000;
  // The partial and both final messages of a turn carry the same number, so it goes up only after
  // the second final.
  let order = 0;
  // A partial has no stretch and therefore an empty list of words. Times are sent in whole
  // milliseconds.
  const tell = (transcript: string, end_of_turn: boolean, turn_is_formatted: boolean, spoken?: Stretch) => {
    const words = (spoken ? timedWords(transcript, spoken) : []).map(({ word, start, end }) => ({
      text: word,
      start: Math.round(start * 1000),
      end: Math.round(end * 1000),
    }));
    send({ type: 'Turn', turn_order: order, transcript, end_of_turn, turn_is_formatted, words });
  };
  const turn = turnOf(session, world, {
    partial: (text) => tell(text, false, false),
    final: (text, spoken) => {
      // "Hello, world." is first told as "hello world" and then as it stands, both times as the
      // end of the turn. A reader has to tell them apart by turn_is_formatted.
      tell(text.toLowerCase().replace(/[.,!?]/g, ''), true, false, spoken);
      tell(text, true, true, spoken);
      order += 1;
    },
  });
  listen(
    session,
    ({ type }) => {
      // An open turn is ended before Termination is sent, so its text is not lost when the socket
      // closes. ForceEndpoint ends the turn and leaves the session running.
      if (type === 'ForceEndpoint' || type === 'Terminate') turn.end();
      if (type !== 'Terminate') return;
      const seconds = Buffer.concat(session.audio).length / bytesPerMs / 1000;
      send({ type: 'Termination', audio_duration_seconds: seconds, session_duration_seconds: seconds });
      socket.close(1000);
    },
    (frame) => {
      const milliseconds = frame.length / bytesPerMs;
      // At 16 kHz this admits 1600 to 32000 bytes, both bounds included. A frame outside them is
      // not stored and ends the session.
      if (milliseconds >= 50 && milliseconds <= 1000) turn.take(frame);
      else socket.close(3007, 'Input duration violation');
    },
  );
  send({ type: 'Begin', id: randomUUID(), expires_at: Math.floor(Date.now() / 1000) + 3600 });
}

const MOST_KEYTERM_TOKENS = 500;

/** A word that can be spoken takes a few tokens, any other one for each of its characters. */
const tokensOf = (term: string): number =>
  term
    .split(' ')
    .reduce(
      (sum, word) => sum + (/^[A-Z]?[a-z]*[aeiou]/.test(word) ? Math.ceil(word.length / 4) : word.length),
      0,
    );

/**
 * Sums over all keyterm parameters: "Kubernetes" costs 10 / 4 rounded up, so 3, and "XKCD" costs
 * 4, as no vowel follows its first capital. Exactly 500 still passes; undefined means no fault.
 */
function deepgramFault({ url }: SeenRequest): string | undefined {
  const tokens = url.searchParams.getAll('keyterm').reduce((sum, term) => sum + tokensOf(term), 0);
  return tokens > MOST_KEYTERM_TOKENS
    ? 'Keyterm limit exceeded. The maximum number of tokens across all keyterms is 500'
    : undefined;
}

/** Says nothing until there is audio. */
function serveDeepgram(session: Session, world: World): void {
  const { send, socket, url } = session;
  /** Until here it has told all. A result begins there, whatever silence lies before its first word. */
  let told = 0;
  // The stretch is given for a final text only, and is_final follows from that. This is why the
  // same function can serve both callbacks of the turn.
  const tell = (transcript: string, spoken?: Stretch) => {
    const [start, end] = [told, secondsOf(session)];
    const words = spoken ? timedWords(transcript, spoken) : [];
    // Only a final result moves the mark, so all partials since then begin at the same point.
    // After 1 s of silence and 1 s of speech the final has start 0 and duration 2, while its words
    // lie between 1 and 2.
    if (spoken) told = end;
    const channel = { alternatives: [{ transcript, words }] };
    send({ type: 'Results', is_final: spoken !== undefined, start, duration: end - start, channel });
  };
  const turn = turnOf(session, world, { partial: tell, final: tell });
  // The parameter that does not belong to the chosen model. It is noted as a complaint and the
  // session goes on.
  const foreignTerms = url.searchParams.get('model') === 'nova-3' ? 'keywords' : 'keyterm';
  if (url.searchParams.has(foreignTerms)) world.complaints.push(`Deepgram got ${foreignTerms}`);
  if (!url.searchParams.has('language')) world.complaints.push('Deepgram hears English, whatever is spoken');
  listen(
    session,
    ({ type }) => {
      if (type === 'Finalize' || type === 'CloseStream') turn.end();
      if (type !== 'CloseStream') return;
      send({ type: 'Metadata', request_id: randomUUID() });
      socket.close(1000);
    },
    (frame) => {
      // Counted before take stores the frame, so the first two frames each bring an empty partial,
      // even when they are silent.
      if (session.audio.length < 2) tell('');
      turn.take(frame);
    },
  );
}

function serveGemini(session: Session, world: World): void {
  const { socket, url } = session;
  // Replaces session.send here: a Buffer leaves the socket as a binary frame, though it holds
  // JSON.
  const send = (message: object) => socket.send(Buffer.from(JSON.stringify(message)));
  const turn = turnOf(session, world, {
    partial: (text) => send({ serverContent: { interimInputTranscription: { text } } }),
    final: (text) => send({ serverContent: { inputTranscription: { text }, generationComplete: true } }),
  });
  let isReady = false;
  listen(session, ({ setup, realtimeInput }) => {
    // The handshake is admitted with any key, so a wrong one shows only now, as a close after the
    // first message.
    if (url.searchParams.get('key') !== KEYS.gemini) return socket.close(1007, 'API key not valid');
    if (setup) {
      // Readiness comes a moment after the setup message, so that a client which sends sound
      // without waiting for setupComplete is caught below.
      return setImmediate(() => {
        isReady = true;
        send({ setupComplete: {} });
      });
    }
    if (!isReady) world.complaints.push('Gemini got audio before its setup was complete');
    else if (realtimeInput.audio) turn.take(Buffer.from(realtimeInput.audio.data, 'base64'));
    else if (realtimeInput.audioStreamEnd) turn.end();
  });
}

/** It leaves the line open when it refuses another one. */
const LANGUAGES = new Set(['en', 'da', 'de', 'fr', 'sv', 'no', 'nl', 'es', 'it', 'pt']);

function serveCorti(session: Session, world: World): void {
  const { send, socket } = session;
  // The times are fixed and say nothing about the sound.
  const tell = (text: string, isFinal: boolean) =>
    send({
      type: 'transcript',
      data: { id: randomUUID(), text, rawTranscriptText: text, isFinal, start: 0.25, end: 1 },
    });
  const turn = turnOf(session, world, {
    partial: (text) => tell(text, false),
    final: (text) => tell(text, true),
  });
  let isAccepted = false;
  const accept = () => {
    isAccepted = true;
    send({ type: 'CONFIG_ACCEPTED', sessionId: randomUUID() });
  };
  // Does not set isAccepted, so sound sent after a denial is neither stored nor heard, but becomes
  // a complaint.
  const deny = () => send({ type: 'CONFIG_DENIED', reason: 'language unavailable', sessionId: '' });
  listen(
    session,
    ({ type, configuration }) => {
      // The answer is put off, which exposes a client that sends sound right behind its
      // configuration. Returning here also keeps the configuration from ending a turn.
      if (type === 'config')
        return void setImmediate(LANGUAGES.has(configuration.primaryLanguage) ? accept : deny);
      // The final text, if a turn was open, goes out before the confirmation. A flush can be
      // repeated, as only "end" closes the socket.
      turn.end();
      send({ type: type === 'flush' ? 'flushed' : 'ended' });
      if (type === 'end') socket.close(1000);
    },
    (frame) =>
      isAccepted ? turn.take(frame) : world.complaints.push('Corti got audio before it had accepted'),
  );
}

/**
 * The realtime and Deepgram routes have no admits, so the host's key decides there. Gemini's
 * admits everyone because serveGemini checks the key itself.
 */
export const streamingSpeechRoutes: SocketRoute[] = [
  { host: /^(api\.openai\.com|inference\.tinfoil\.sh)$/, path: '/v1/realtime', serve: serveRealtime },
  {
    host: 'streaming.assemblyai.com',
    path: '/v3/ws',
    admits: ({ url }) => url.searchParams.get('token')?.startsWith('temporary-') === true,
    serve: serveAssemblyAi,
  },
  { host: 'api.deepgram.com', path: '/v1/listen', faultOf: deepgramFault, serve: serveDeepgram },
  { host: /googleapis/, path: /BidiGenerateContent$/, admits: () => true, serve: serveGemini },
  {
    host: /^api\.(eu|us)\.corti\.app$/,
    path: '/audio-bridge/v2/transcribe',
    // The word "Bearer" is part of the parameter's value here. The tenant's name must be present,
    // but its value is not compared.
    admits: ({ url }) =>
      url.searchParams.get('token') === `Bearer ${CORTI_TOKEN}` && url.searchParams.has('tenant-name'),
    serve: serveCorti,
  },
];
