interface Source<State> {
  /** What holds until the service has answered, where it cannot, and for every field that it leaves out. */
  initial: Readonly<State>;
  ask(): Promise<State>;
  follow(hear: (state: State) => void): unknown;
}

/** This window's copy of a record that the service owns, one for all views. */
export class ServiceMirror<State extends object> {
  readonly #source: Source<State>;
  readonly #listeners = new Set<() => void>();
  #state: State;
  #started: Promise<State> | undefined;

  constructor(source: Source<State>) {
    this.#source = source;
    this.#state = source.initial;
  }

  readonly get = (): State => this.#state;

  /** Starts the mirror, if nothing has yet, and answers the subscription's end. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    void this.start();
    return () => void this.#listeners.delete(listener);
  };

  /** Only the first call does anything. */
  readonly start = (): Promise<State> => {
    this.#started ??= this.#start();
    return this.#started;
  };

  /** Also for the answer to an action. */
  readonly adopt = (state: Partial<State>): State => {
    this.#state = { ...this.#source.initial, ...state };
    for (const listener of [...this.#listeners]) listener();
    return this.#state;
  };

  /** It listens before it asks, so that no change falls in between. */
  async #start(): Promise<State> {
    const { initial, ask, follow } = this.#source;
    follow(this.adopt);
    return this.adopt(await ask().catch(() => initial));
  }
}
