/*
 * Turns a crash report into a new one that holds only listed fields with scrubbed texts.
 * scrubEvent hands each part of the report to a small method, which picks fields by name and runs
 * their texts through scrubString with the options for that place. Helpers answer undefined for
 * what is absent or of the wrong shape, and present drops it, so malformed input shrinks the
 * report instead of throwing. The home directory and user name are fixed at construction, and no
 * state changes between calls.
 */
import { isNumber, isRecord, isText } from '../../../shared/looseJson.ts';
import { createTextScrubber, isTrustedMessage, MAX_MESSAGE, type ScrubText } from './scrubText.ts';

type Fields = Record<string, unknown>;
type ScrubField = (text: string) => string;

const MAX_TAG = 200;
/** The innermost come last, so the last ones are kept. */
const MAX_FRAMES = 250;

/**
 * Fields that are copied by name alone. The name of the machine, the user, the request and the
 * extra data aren't listed and so stay behind; a field added here starts to be sent.
 */
const EVENT_KEYS = ['event_id', 'timestamp', 'level', 'platform', 'release', 'environment', 'dist'];
const FRAME_KEYS = [
  'filename',
  'abs_path',
  'module',
  'function',
  'lineno',
  'colno',
  'in_app',
  'platform',
  'instruction_addr',
  'addr_mode',
  'package',
  'symbol',
  'symbol_addr',
  'image_addr',
  'trust',
];
const MECHANISM_KEYS = [
  'type',
  'handled',
  'synthetic',
  'is_exception_group',
  'exception_id',
  'parent_id',
  'source',
];
const IMAGE_KEYS = [
  'type',
  'code_file',
  'debug_file',
  'debug_id',
  'code_id',
  'image_addr',
  'image_size',
  'image_vmaddr',
  'arch',
];
/**
 * The name of a thread is left out on purpose of the list: {id: 1, name: 'x', crashed: true}
 * leaves as {id: 1, crashed: true}.
 */
const THREAD_KEYS = ['id', 'crashed', 'current', 'main'];
/**
 * A context whose kind has no entry here is dropped whole, as culture with its time zone is. The
 * entry gpu also serves numbered names such as gpu_2.
 */
const CONTEXT_KEYS: Readonly<Record<string, readonly string[]>> = {
  os: ['name', 'version', 'build', 'kernel_version', 'type'],
  app: ['app_name', 'app_version', 'app_build', 'build_type', 'app_start_time', 'app_memory', 'type'],
  device: [
    'arch',
    'family',
    'model',
    'model_id',
    'memory_size',
    'free_memory',
    'processor_count',
    'processor_frequency',
    'cpu_description',
    'screen_density',
    'screen_resolution',
    'type',
  ],
  runtime: ['name', 'version', 'type'],
  gpu: [
    'name',
    'id',
    'vendor_id',
    'vendor_name',
    'driver_version',
    'memory_size',
    'api_type',
    'version',
    'active',
    'type',
  ],
};

/**
 * 'helper.signal' passes; 'user.name' doesn't, for its prefix.
 */
const TAG_KEY = /^(?:event|exit|helper|shell)\.[A-Za-z0-9_.-]{1,48}$/;
/**
 * Has no space, tilde or square bracket, so placeholders such as '[user]' and paths that begin
 * with '~/' fail it. The tags rely on that.
 */
const TAG_VALUE = /^[A-Za-z0-9_.:@+/-]{1,100}$/;
/**
 * Admits a single word such as 'window.opened'. 'opened Bob' fails at the space.
 */
const BREADCRUMB_MESSAGE = /^[A-Za-z][A-Za-z0-9_.-]{0,63}$/;
const BREADCRUMB_LEVELS = new Set<unknown>(['fatal', 'error', 'warning', 'log', 'info', 'debug']);

const isPlain = (value: unknown) => isNumber(value) || typeof value === 'boolean';

/** Leaves out what is absent, and is itself absent when nothing is left. */
function present(fields: Fields): Fields | undefined {
  // Tests for undefined alone, so that false and 0 survive.
  const kept = Object.entries(fields).filter(([, value]) => value !== undefined);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

/**
 * Here the names come from the source, unlike in pick, so the map function has to answer undefined
 * for a name that isn't allowed.
 */
const mapFields = (source: unknown, map: (name: string, value: unknown) => unknown): Fields | undefined =>
  isRecord(source)
    ? present(Object.fromEntries(Object.entries(source).map(([name, value]) => [name, map(name, value)])))
    : undefined;

/**
 * Goes through the allowed names and not through those of the source, so an unlisted field isn't
 * even read. A listed field that holds an object or a list is dropped as well, which keeps nested
 * data from slipping through.
 */
function pick(source: unknown, fields: readonly string[], scrub: ScrubField): Fields | undefined {
  if (!isRecord(source)) return undefined;
  const taken = fields.map((field) => {
    const value = source[field];
    return [field, isText(value) ? scrub(value) : isPlain(value) ? value : undefined];
  });
  return present(Object.fromEntries(taken));
}

type ScrubEntry = (source: Fields) => Fields | undefined;

/** The entries that are records and have something left; absent without any. */
function entriesOf(list: unknown, scrub: ScrubEntry): Fields[] | undefined {
  if (!Array.isArray(list)) return undefined;
  const entries = list
    .filter(isRecord)
    .map(scrub)
    .filter((entry) => entry !== undefined);
  return entries.length > 0 ? entries : undefined;
}

function listOf(source: unknown, name: string, scrub: ScrubEntry): Fields | undefined {
  const entries = isRecord(source) ? entriesOf(source[name], scrub) : undefined;
  // Builds the wrapper anew, so whatever stood beside the list is lost.
  return entries && { [name]: entries };
}

/**
 * Takes everything out of crash reports that may be the user's. Errors of this application cite titles, names and
 * transcripts, so a report is built anew from what is allowed, and whatever is not known stays here.
 */
export class TelemetryScrubber {
  readonly scrubString: ScrubText;

  /**
   * An unknown home directory or user name is passed on as empty text.
   */
  constructor({ homeDir = '', username = '' } = {}) {
    this.scrubString = createTextScrubber(homeDir, username);
  }

  /** A new event that holds only what is known to be harmless; null when it must never be sent. */
  scrubEvent(event: unknown): Fields | null {
    // Only errors have no type: measurements, feedback and recordings of the screen are never sent.
    if (!isRecord(event) || event.type !== undefined) return null;
    const { logger, sdk, fingerprint, exception, threads, logentry, debug_meta, breadcrumbs } = event;
    const entry = isRecord(logentry) ? this.#messageOf(logentry) : undefined;
    // Spreading undefined adds nothing, so a record without any known field gives an empty event,
    // not null. Null is kept for input that is no error event.
    return {
      ...pick(event, EVENT_KEYS, this.#upTo(MAX_TAG)),
      ...present({
        logger: isText(logger) ? this.#upTo(100)(logger) : undefined,
        sdk: pick(sdk, ['name', 'version'], this.#upTo(100)),
        fingerprint: Array.isArray(fingerprint)
          ? fingerprint.filter(isText).map(this.#fingerprint)
          : undefined,
        exception: listOf(exception, 'values', (source) => this.#exception(source)),
        threads: listOf(threads, 'values', (source) => this.#thread(source)),
        message: this.#messageOf(event.message),
        logentry: entry === undefined ? undefined : { message: entry },
        tags: this.#tags(event.tags),
        contexts: this.#contexts(event.contexts),
        debug_meta: listOf(debug_meta, 'images', (image) => pick(image, IMAGE_KEYS, this.#path)),
        breadcrumbs: entriesOf(breadcrumbs, (breadcrumb) => this.scrubBreadcrumb(breadcrumb) ?? undefined),
      }),
    };
  }

  /**
   * The message is tested and then passes as it stands or takes the breadcrumb down with it;
   * nothing is replaced inside. A wrong timestamp or level costs just that field, and data is
   * never copied.
   */
  scrubBreadcrumb(breadcrumb: unknown): Fields | null {
    if (!isRecord(breadcrumb)) return null;
    const { category, message, timestamp, level } = breadcrumb;
    if (!isText(message)) return null;
    const isHarmless =
      (category === 'shell' && BREADCRUMB_MESSAGE.test(message)) ||
      (category === 'child-process' && isTrustedMessage(message));
    if (!isHarmless) return null;
    return {
      category,
      message,
      ...(typeof timestamp === 'number' && { timestamp }),
      ...(BREADCRUMB_LEVELS.has(level) && { level }),
    };
  }

  /**
   * These are arrow functions because pick and map call them detached from the object; ordinary
   * methods would lose this.
   */
  readonly #path: ScrubField = (text) => this.scrubString(text);
  /**
   * Unlike #path and #upTo, this also empties quoted passages, since messages cite titles and
   * names in quotation marks.
   */
  readonly #message: ScrubField = (text) => this.scrubString(text, { quotes: true, max: MAX_MESSAGE });
  /**
   * Takes one parameter, so the index that map passes along is ignored.
   */
  readonly #fingerprint: ScrubField = (text) => this.scrubString(text, { quotes: true, max: MAX_TAG });
  readonly #upTo =
    (max: number): ScrubField =>
    (text) =>
      this.scrubString(text, { max });

  /** An event's message is a text, or a record with the values that went into the text beside it. */
  #messageOf(source: unknown): string | undefined {
    // For a record just the text is read; the values in params beside it stay behind.
    const text = isRecord(source) ? source.message : source;
    return isText(text) ? this.#message(text) : undefined;
  }

  #frames(trace: unknown): Fields | undefined {
    if (!isRecord(trace) || !Array.isArray(trace.frames)) return undefined;
    const frames = trace.frames.slice(-MAX_FRAMES);
    // A frame without known fields becomes an empty object instead of being dropped, so the depth
    // of the trace and the places of the other frames stay right.
    return { frames: frames.map((frame) => pick(frame, FRAME_KEYS, this.#path) ?? {}) };
  }

  /**
   * Answers an empty object when nothing is left. entriesOf drops only undefined, so the exception
   * keeps its place in the list.
   */
  #exception({ type, value, module, thread_id, mechanism, stacktrace }: Fields): Fields {
    return (
      present({
        type: isText(type) ? this.#upTo(100)(type) : undefined,
        value: isText(value) ? this.#message(value) : undefined,
        module: isText(module) ? this.#path(module) : undefined,
        thread_id: isText(thread_id) || isPlain(thread_id) ? thread_id : undefined,
        mechanism: pick(mechanism, MECHANISM_KEYS, this.#path),
        stacktrace: this.#frames(stacktrace),
      }) ?? {}
    );
  }

  #thread(source: Fields): Fields {
    return {
      ...pick(source, THREAD_KEYS, this.#path),
      ...present({ stacktrace: this.#frames(source.stacktrace) }),
    };
  }

  #contexts(source: unknown): Fields | undefined {
    return mapFields(source, (name, context) => {
      // Used for the lookup alone: gpu_2 is treated as gpu but keeps its name in the report.
      // gpu_123 has three digits, stays as it is and finds no entry.
      const kind = name.replace(/^gpu_\d{1,2}$/, 'gpu');
      // Context names come from the report, so an inherited name such as 'constructor' must not
      // count as an entry.
      const fields = Object.hasOwn(CONTEXT_KEYS, kind) ? CONTEXT_KEYS[kind] : undefined;
      return fields && pick(context, fields, this.#upTo(MAX_TAG));
    });
  }

  /** A value that held a name or a path now holds its placeholder, and goes whole. */
  #tags(source: unknown): Fields | undefined {
    return mapFields(source, (key, value) => {
      if (!TAG_KEY.test(key)) return undefined;
      if (!isText(value)) return isPlain(value) ? value : undefined;
      // Scrubbing must come before the test: '/Users/ab/x' would pass TAG_VALUE, but as '~/x' it
      // fails and is dropped.
      const clean = this.#upTo(MAX_TAG)(value);
      return TAG_VALUE.test(clean) ? clean : undefined;
    });
  }
}
