// What an open database transaction offers to the operations that join it.

/** A statement that connections keep prepared: for the few that run at nearly every request. */
export interface Statement {
  readonly name: string;
  readonly text: string;
}

export interface Result<Row> {
  rows: Row[];
  rowCount: number;
}

/** Whatever runs statements: the pool, a transaction, a snapshot. */
export interface Runner {
  query<Row = any>(text: string | Statement, params?: readonly unknown[]): Promise<Result<Row>>;
}

/**
 * Something that is gathered while a transaction runs and written once, just before COMMIT. Rows that every
 * transaction of a company touches are locked this late and always in the same order, so that nobody waits for
 * them longer than a commit takes and no two transactions wait for each other.
 */
export interface EndStep<State> {
  /** Steps are applied by rising order. */
  readonly order: number;
  create(): State;
  copy(state: State): State;
  apply(client: Runner, state: State): Promise<void>;
}

export interface Transaction extends Runner {
  /** A failure undoes what the work did, its notes for the end included, and is thrown on; the rest stays. */
  savepoint<T>(work: () => Promise<T>): Promise<T>;
  /** For webhooks and notices: a failure there is logged and changes nothing. */
  afterCommit(work: () => unknown): void;
  /** The transaction's one state of this step. */
  atEnd<State>(step: EndStep<State>): State;
}

type Run = (text: string | Statement, params: readonly unknown[]) => Promise<Result<unknown>>;

export class OpenTransaction implements Transaction {
  private readonly run: Run;
  private states = new Map<EndStep<unknown>, unknown>();
  private announcements: Array<() => unknown> = [];
  private depth = 0;

  constructor(run: Run) {
    this.run = run;
  }

  query<Row>(text: string | Statement, params: readonly unknown[] = []): Promise<Result<Row>> {
    return this.run(text, params) as Promise<Result<Row>>;
  }

  async savepoint<T>(work: () => Promise<T>): Promise<T> {
    this.depth += 1;
    const name = `savepoint_${this.depth}`;
    const states = new Map([...this.states].map(([step, state]) => [step, step.copy(state)]));
    const announced = this.announcements.length;
    await this.query(`SAVEPOINT ${name}`);
    try {
      const result = await work();
      await this.query(`RELEASE SAVEPOINT ${name}`);
      return result;
    } catch (error) {
      this.states = states;
      this.announcements.length = announced;
      await this.query(`ROLLBACK TO SAVEPOINT ${name}`);
      throw error;
    } finally {
      this.depth -= 1;
    }
  }

  afterCommit(work: () => unknown): void {
    this.announcements.push(work);
  }

  atEnd<State>(step: EndStep<State>): State {
    const known = step as EndStep<unknown>;
    if (!this.states.has(known)) this.states.set(known, step.create());
    return this.states.get(known) as State;
  }

  async finish(): Promise<void> {
    const steps = [...this.states].sort(([a], [b]) => a.order - b.order);
    for (const [step, state] of steps) await step.apply(this, state);
  }

  async announce(): Promise<void> {
    for (const work of this.announcements) {
      try {
        await work();
      } catch (error) {
        console.error('A notice after a commit failed:', error);
      }
    }
  }
}
