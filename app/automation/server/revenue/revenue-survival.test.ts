// Two servers, all buttons, and a database that is killed in between: revenue is posted once, whatever happens.
// SURVIVAL_ROUNDS lets it go on for longer.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type Answer, type CompanySession, register } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';
import { type ContractDetail, obligationMethods } from '../../common/revenue/contracts.ts';
import { modificationTypes, treatments } from '../../common/revenue/modifications.ts';
import { revenueJob } from './posting.ts';

const rounds = Number(process.env.SURVIVAL_ROUNDS ?? 1);
/**
 * This counts for one worker: six of them make 240 steps in a round.
 */
const stepsInRound = 40;
const workers = 6;

const postgres = await useOwnPostgres();
/**
 * Port 0 lets the system choose a free one, so the tests take the address from server.url.
 */
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

test("each contract's recognized amount is the sum of its live entries", async () => {
  const books = await (await register(server.url)).createCompany();
  const { accounts } = await openBooks(books.companyId);
  const contractIds: number[] = [];
  // Few contracts for many workers, so that they often change the same one at once. Two years by
  // weeks give each about a hundred entries to begin with.
  for (const contract_name of ['A', 'B', 'C'])
    contractIds.push(
      (
        await books.post('/api/revenue-recognition/contracts', {
          contract_name,
          contract_value: 10_000,
          recognition_method: 'straight_line',
          frequency: 'weekly',
          start_date: '2026-01-01',
          end_date: '2027-12-31',
          deferred_revenue_account_id: accounts.Card,
          revenue_account_id: accounts.Sales,
        })
      ).body.id,
    );
  for (let round = 0; round < rounds; round++) {
    let steps = 0;
    const work = Array.from({ length: workers }, async (_, worker) => {
      // Each worker has its own seed in each round: 1 to 6 in the first, 1001 to 1006 in the
      // second. The choices follow from the seed, but how the workers interleave does not.
      const next = randomNumbers(1000 * round + worker + 1);
      // The step is counted in the body, because an answer of 503 does not use one up: the worker
      // waits and tries another change. Refusals do count, since random input often earns them. A
      // 500 fails the test.
      for (let step = 0; step < stepsInRound; ) {
        const { status, body } = await changeSomething(books, contractIds, next);
        assert.notEqual(status, 500, JSON.stringify(body));
        if (status === 503) await delay(20);
        else {
          step += 1;
          steps += 1;
        }
      }
    });
    // The database goes down when half of the steps are done, 120 of 240, while the workers are
    // still sending requests.
    while (steps < (workers * stepsInRound) / 2) await delay(5);
    await postgres.crash();
    // It has to be back before the workers are awaited: as long as they get 503, they go on trying
    // and do not finish.
    await postgres.start();
    await Promise.all(work);
    // Posts what is still due, so that the check also covers entries which the crash left pending.
    await books.post('/api/revenue-recognition/post', { post_all: true });
    await checkContracts(books.companyId);
  }
});

async function changeSomething(
  books: CompanySession,
  contractIds: readonly number[],
  next: (limit: number) => number,
): Promise<Answer> {
  // Picks by index, so next has to answer a whole number from 0 to just below its limit. An empty
  // list would give undefined.
  const pick = <T>(choices: readonly T[]): T => choices[next(choices.length)]!;
  const path = `/api/revenue-recognition/contracts/${pick(contractIds)}`;
  // The middle of a month in 2026: a 2 from next gives 2026-03-15.
  const date = `2026-${String(next(12) + 1).padStart(2, '0')}-15`;
  // Falls back to the id 1 when the list cannot be read or is empty, so that a request goes out
  // all the same. Another worker may delete the chosen obligation before it is used.
  const obligation = async (): Promise<number> => {
    const { status, body } = await books.get(`${path}/obligations`);
    return status === 200 && body.length > 0 ? pick(body as { id: number }[]).id : 1;
  };
  // A function, so that each use draws new values. The amount has cents, such as 1234 + 56 / 100 =
  // 1234.56, to bring rounding into play.
  const fields = () => ({
    name: `Part ${next(1000)}`,
    recognition_method: pick(obligationMethods),
    allocated_amount: next(2000) + next(100) / 100,
    ssp_amount: next(2000),
    delivery_date: date,
  });
  const steps: (() => Promise<Answer>)[] = [
    () => books.post('/api/revenue-recognition/post', { post_all: true }),
    () => books.post('/api/revenue-recognition/post', { contract_ids: contractIds }),
    // What the other server does every hour.
    async () => {
      // The crash may hit the job halfway, so its error is swallowed. The request after it
      // supplies an answer that the worker can judge.
      await revenueJob.run().catch(() => {});
      return books.get('/api/revenue-recognition/dashboard');
    },
    () => books.post(`${path}/obligations`, fields()),
    async () => books.put(`${path}/obligations/${await obligation()}`, fields()),
    async () => books.delete(`${path}/obligations/${await obligation()}`),
    () => books.post(`${path}/allocate`, { transaction_price: 5000 + next(9000), allocation_method: 'relative_ssp' }),
    async () => books.post(`${path}/progress`, { obligation_id: await obligation(), percent: next(100), date }),
    async () => {
      const answer = await books.get(path);
      const { milestones } = answer.body as ContractDetail;
      // The status is tested first, since an answer that failed need not have milestones to count.
      if (answer.status !== 200 || milestones.length === 0) return answer;
      const { id, is_completed } = pick(milestones);
      const completion = `/api/revenue-recognition/milestones/${id}/complete`;
      // Completed milestones are opened again and open ones completed, so entries are planned in
      // both directions.
      return is_completed ? books.delete(completion) : books.post(completion, { completed_date: date });
    },
    async () => {
      // Taken from the keys of the shared list, so a type that is added there is tried here as
      // well.
      const type = pick(Object.keys(modificationTypes).filter((each) => each !== 'cancel'));
      // One set of parameters serves all types; the type that was drawn decides which of them
      // matter.
      const params = {
        ...fields(),
        obligation_id: await obligation(),
        new_allocated_amount: next(3000),
        new_end_date: '2028-06-30',
      };
      const modification = { modification_type: type, treatment: pick(treatments), modification_date: date, params };
      const { status, body } = await books.post(`${path}/modifications`, modification);
      // Without a new modification there is no id to approve or apply. Handing on the status lets
      // the worker wait after a 503.
      if (status !== 201) return { status, body, headers: new Headers() };
      await books.patch(`${path}/modifications/${body.id}`, { is_approved: true });
      return books.post(`${path}/modifications/${body.id}/apply`);
    },
  ];
  // The list holds functions, so nothing is sent until the one that was picked is called.
  return pick(steps)();
}

/** Contract, obligations, entries and journal tell the same, and the allocated amounts come to the price. */
async function checkContracts(companyId: number): Promise<void> {
  await readBalances(companyId);
  // Selects the contracts whose figures disagree. The sums have no GROUP BY, so a contract without
  // entries still gets a row with zeros. Comparing the number of postings with that of the entries
  // finds one that was posted twice or is missing in the journal, even where the amounts happen to
  // agree.
  const { rows } = await query(
    `SELECT contract.id, recognized_amount, periods_recognized, entries.amount, entries.count, posted, obligations.recognized,
       COALESCE(NULLIF(transaction_price, 0), contract_value) AS price, obligations.allocated
     FROM revenue_contracts contract, LATERAL (
       SELECT COALESCE(sum(recognition_amount), 0) AS amount, count(*) FROM revenue_recognition_entries entry
       WHERE contract_id = contract.id AND status = 'recognized'
     ) entries, LATERAL (
       SELECT COALESCE(sum(credit - debit), 0) AS posted, count(DISTINCT transaction_id) AS postings
       FROM transactions posting JOIN transaction_entries line ON line.transaction_id = posting.id
         JOIN accounts account ON account.id = account_id
       WHERE owner_type = 'revenue contract' AND owner_id = contract.id AND account_name = 'Sales'
     ) journal, LATERAL (
       SELECT sum(recognized_amount) AS recognized, sum(allocated_amount) AS allocated FROM performance_obligations
       WHERE contract_id = contract.id
     ) obligations
     WHERE contract.company_id = $1 AND (
       recognized_amount <> amount OR periods_recognized <> entries.count OR recognized_amount <> posted
       OR postings <> entries.count OR recognized_amount <> recognized
       OR allocated <> COALESCE(NULLIF(transaction_price, 0), contract_value)
     )`,
    [companyId],
  );
  // Compared with an empty list rather than by count, so a failure prints the contract and its
  // figures.
  assert.deepEqual(rows, []);
  // Planned obligations come to what they are allocated, posted or not.
  const { rows: unplanned } = await query(
    `SELECT obligation.id, recognition_method, allocated_amount, sum(recognition_amount) AS planned
     FROM performance_obligations obligation
       LEFT JOIN revenue_recognition_entries entry ON obligation_id = obligation.id AND entry.status <> 'cancelled'
     WHERE obligation.company_id = $1 AND recognition_method NOT IN ('percent_complete', 'usage_based')
     GROUP BY obligation.id HAVING allocated_amount <> COALESCE(sum(recognition_amount), 0)`,
    [companyId],
  );
  // The two methods left out get their entries from reported progress, so theirs may come to less
  // than the allocated amount. An obligation without entries counts as 0 and has to be allocated
  // 0.
  assert.deepEqual(unplanned, []);
}
