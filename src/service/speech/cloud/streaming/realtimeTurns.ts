/** A stretch of speech between two cuts. */
interface Turn {
  /** Absent where the service names none; its turns then end in their order. */
  id: string | undefined;
  /** All that was heard of it so far. */
  text: string;
  startedAt: number;
  isCut: boolean;
  isOver: boolean;
}

/** A service may finish a short turn before the long one ahead of it; their texts are told as they were spoken. */
export class RealtimeTurns {
  #untold: Turn[] = [];

  get isEmpty(): boolean {
    return this.#untold.length === 0;
  }

  /** Of all turns that were not told yet. */
  get text(): string {
    return this.#untold
      .map(({ text }) => text.trim())
      .filter(Boolean)
      .join(' ');
  }

  cut(id: string | undefined, startedAt: number): void {
    const turn = this.#untold.find((known) => known.id === id && !known.isCut);
    (turn ?? this.#begin(id, startedAt)).isCut = true;
  }

  grow(id: string | undefined, delta: string, startedAt: number): void {
    (this.#running(id) ?? this.#begin(id, startedAt)).text += delta;
  }

  /** Without its text, what was heard of it stands. Answers whether the service had announced it. */
  end(id: string | undefined, text: string | undefined, startedAt: number): boolean {
    const turn = this.#running(id) ?? this.#begin(id, startedAt);
    Object.assign(turn, { isOver: true, text: text ?? turn.text });
    return turn.isCut;
  }

  /** Those that no earlier one holds up. */
  takeFinished(): Turn[] {
    const firstRunning = this.#untold.findIndex(({ isOver }) => !isOver);
    return this.#untold.splice(0, firstRunning < 0 ? this.#untold.length : firstRunning);
  }

  takeAll(): Turn[] {
    return this.#untold.splice(0);
  }

  #running(id: string | undefined): Turn | undefined {
    return this.#untold.find((turn) => turn.id === id && !turn.isOver);
  }

  #begin(id: string | undefined, startedAt: number): Turn {
    const turn = { id, text: '', startedAt, isCut: false, isOver: false };
    this.#untold.push(turn);
    return turn;
  }
}
