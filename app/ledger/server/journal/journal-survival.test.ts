// Many people change the same books at once, in every way there is, while the database is killed. Whatever they were
// told must hold afterwards. SURVIVAL_ROUNDS lets it go on for longer.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type Answer, type CompanySession, register } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';

/**
 * Each worker adds its round, company and client to this, so no two start alike: round 2, company
 * 1, client 3 begins at seed + 2013.
 */
const seed = 20_250_304;
const rounds = Number(process.env.SURVIVAL_ROUNDS ?? 1);
const stepsInRound = 60;
const clients = 4;

const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

/** What is known of an entry: 'unsure' when the answer that would tell was lost. */
type Fate = 'there' | 'gone' | 'unsure';

test('books stay right through simultaneous changes and lost databases', async () => {
  const user = await register(server.url);
  const companies = [await Books.open(await user.createCompany()), await Books.open(await user.createCompany())];
  for (let round = 0; round < rounds; round++) {
    let steps = 0;
    const workers = companies.flatMap((books, company) =>
      Array.from({ length: clients }, async (_, client) => {
        const random = randomFrom(seed + 1000 * round + 10 * company + client);
        // Steps that a lost database refuses don't count: people go on when it is back.
        for (let step = 0, tries = 0; step < stepsInRound; tries++)
          if (await books.change(`${round}-${client}-${tries}`, random)) {
            // A refused try raises `tries` alone, so the next one goes out under a new reference
            // number and can't be mistaken for the one whose answer was lost.
            step++;
            steps++;
          }
      }),
    );
    // Half of all steps is 2 × 4 × 60 / 2 = 240. The workers are still busy then, so the database
    // dies in the middle of their changes.
    while (steps < (companies.length * clients * stepsInRound) / 2) await delay(5);
    await postgres.crash();
    await postgres.start();
    // Workers end only after 60 answered steps each, which need the database back. A check before
    // that would compare the books with answers still to come.
    await Promise.all(workers);
    for (const books of companies) await books.check();
  }
});

class Books {
  /** By reference number, which no two postings share. */
  private readonly fates = new Map<string, Fate>();
  /**
   * Ids of entries whose posting was confirmed. Deleted ones stay in, so later steps also aim at
   * entries that are gone. A posting whose answer was lost never gets in and stays 'unsure' to the
   * end.
   */
  private readonly references = new Map<number, string>();
  private readonly session: CompanySession;
  private readonly accountIds: number[];

  private constructor(session: CompanySession, accounts: Record<AccountName, number>) {
    this.session = session;
    this.accountIds = Object.values(accounts);
  }

  static async open(session: CompanySession): Promise<Books> {
    return new Books(session, (await openBooks(session.companyId)).accounts);
  }

  /** Answers whether the database was there. */
  async change(reference: string, random: () => number): Promise<boolean> {
    const { session } = this;
    const pick = <T>(choices: readonly T[]): T => choices[Math.floor(random() * choices.length)]!;
    const entry = () => {
      const amount = Math.ceil(random() * 10_000) / 100;
      const [debit, credit] = [pick(this.accountIds), pick(this.accountIds)];
      return {
        transactionDate: `${pick([2021, 2022, 2023, 2024])}-0${pick([1, 2, 3])}-15`,
        entries: [
          { accountId: debit, debitAmount: amount },
          { accountId: credit, creditAmount: amount },
        ],
      };
    };
    // Before the first confirmed posting there is nothing to pick and the id is undefined. Such a
    // request must be refused like other bad ones, without a 500.
    const id = pick([...this.references.keys()]);
    const yearEnd = `${pick([2021, 2022, 2023])}-12-31`;
    // The limits add up: a chance of 0.7 is past 0.5 and 0.65 and voids, so a tenth of the steps
    // are voids. The last limit is 1, which `random` stays below, so a step is always found.
    const steps: [below: number, take: () => Promise<Answer>][] = [
      [0.5, () => this.post({ ...entry(), reference })],
      [0.65, () => session.put(`/api/transactions/${id}`, entry())],
      [0.75, () => session.post(`/api/transactions/${id}/void`)],
      [0.85, () => this.delete(id)],
      [0.9, () => session.put('/api/settings/lock-date', { lock_date: pick(['', '2021-01-31', '2021-02-28']) })],
      [0.96, () => session.post('/api/accounting/close-year', { fiscalYearEnd: yearEnd })],
      [1, () => session.delete(`/api/accounting/close-year/${yearEnd}`)],
    ];
    const chance = random();
    const { status, body } = await steps.find(([below]) => chance < below)![1]();
    assert.notEqual(status, 500, body.error);
    if (status === 503) await delay(20);
    return status !== 503;
  }

  /** Everything adds up, and each entry is there exactly as often as its last answer said. */
  async check(): Promise<void> {
    await readBalances(this.session.companyId);
    const { rows } = await query<{ reference_number: string; count: number }>(
      `SELECT reference_number, count(*) FROM transactions
       WHERE company_id = $1 AND owner_type IS NULL GROUP BY reference_number`,
      [this.session.companyId],
    );
    const counts = new Map(rows.map((entry) => [entry.reference_number, entry.count]));
    const wrong = [...this.fates].filter(([reference, fate]) => {
      const count = counts.get(reference) ?? 0;
      // A lost answer allows 0 or 1 rows, as the posting may or may not have been written; 2 would
      // mean it was written twice.
      return fate === 'unsure' ? count > 1 : count !== (fate === 'there' ? 1 : 0);
    });
    assert.deepEqual(wrong, []);
    // Without this, a run in which every posting was refused would pass too.
    assert.ok([...this.fates.values()].filter((fate) => fate === 'there').length > 20, 'entries were posted');
  }

  private async post(entry: { reference: string }): Promise<Answer> {
    const answer = await this.session.post('/api/transactions', entry);
    if (answer.status === 201) this.references.set(answer.body.id, entry.reference);
    // No await stands between this and the line before, so no other worker can delete the entry by
    // its id before its fate is noted.
    this.fates.set(entry.reference, answer.status === 201 ? 'there' : answer.status === 503 ? 'unsure' : 'gone');
    return answer;
  }

  private async delete(id: number): Promise<Answer> {
    const answer = await this.session.delete(`/api/transactions/${id}`);
    const reference = this.references.get(id);
    // Other answers leave the fate alone. So do voiding and changing, after which the entry must
    // still be found under its reference number.
    if (reference && answer.status === 200) this.fates.set(reference, 'gone');
    if (reference && answer.status === 503) this.fates.set(reference, 'unsure');
    return answer;
  }
}

/** The same numbers from 0 to 1 at every run. */
function randomFrom(start: number): () => number {
  let state = start;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` takes the sign away, so the highest result is (2 ** 32 - 1) / 2 ** 32. Staying below
    // 1 keeps `pick` within its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
