// Many people close, receive and reopen deals, let flats, take deposits and settle them at once. A deal has one closing and one
// receipt, a flat one tenant, and each client's money is there.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';
import { checkTrust } from '../../../tools/testing/trust.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Each worker takes 25 steps unless SURVIVAL_ROUNDS multiplies them: a value of 4 gives 100.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 25;
const server = await startTestServer();
/**
 * One session and one company serve all workers, so they compete for the same rows. The company's
 * id also narrows the direct queries below to what this test has made.
 */
const books = await (await server.register()).createCompany();
const { companyId } = books;

// Prepares a small world by hand, lets the crowd loose on it, and then looks for contradictions in
// the tables. Single requests may be refused at any time; what counts is the state they leave
// behind together.
test('one closing and receipt for each deal, one tenant for each flat, and no deposit paid out twice', async () => {
  // Reads the id without looking at the status, so a refused request gives undefined here and
  // shows up later, where the id is used.
  const idOf = async (path: string, body: object) => (await books.post(path, body)).body.id as number;
  const bank = (accountName: string) =>
    idOf('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true });
  const [operating_account_id, trust_account_id] = [await bank('Operating'), await bank('Escrow')];
  await books.post('/api/trust/accounts', { account_id: trust_account_id });
  const tenants = [
    await idOf('/api/customers', { customerName: 'Ann' }),
    await idOf('/api/customers', { customerName: 'Bob' }),
  ];
  // Three flats and two tenants are few on purpose of the test: with eight workers, the same flat
  // and the same tenant's money are soon wanted by several at once.
  await books.post('/api/pm/properties', { name: 'House', units: ['1', '2', '3'] });
  const units = (await books.get('/api/pm/units')).body.map((unit: any) => unit.id);

  const succeeded = new Set<string>();
  // Picks one of the three newest rows, so that workers often meet on the same one. With two rows,
  // 2 % 2 picks the newest again. With none, the remainder is NaN, no row is found and the id
  // becomes 0, which a SERIAL column does not hand out by itself. Table and condition go into the
  // text unescaped, so they must stay literals of this test.
  const latest = async (table: string, among: number, condition = 'TRUE') => {
    const text = `SELECT id FROM ${table} WHERE company_id = $1 AND ${condition} ORDER BY id DESC LIMIT 3`;
    const { rows } = await query<{ id: number }>(text, [companyId]);
    return rows[among % rows.length]?.id ?? 0;
  };
  // The numbers come from the seed. Between reading an id and posting to it another worker may
  // change that row, which is part of what is tried here.
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    const deal = async (step: string, body: object = {}) =>
      books.post(`/api/realestate/deals/${await latest('re_deals', below(3))}/${step}`, body);
    const lease = async (step: string, body: object) =>
      books.post(`/api/pm/leases/${await latest('pm_leases', below(3), "status = 'active'")}/${step}`, body);
    // The keys are also the names that the crowd's last argument waits for; a step renamed in one
    // place must be renamed in the other.
    const steps: Record<string, () => Promise<Answer>> = {
      'new deal': () =>
        books.post('/api/realestate/deals', {
          ...{
            property_address: 'Main St',
            gross_commission: 100 + below(900),
            agent_split_percent: 60,
            referral_fee: 10,
          },
        }),
      close: () => deal('close'),
      receive: () => deal('receive-commission', { deposit_account_id: operating_account_id }),
      reopen: () => deal('reopen'),
      // A flat that already has an active lease cannot get a second, so with three flats most of
      // the pressure falls on the unique index when two requests arrive together.
      let: () =>
        books.post('/api/pm/leases', {
          ...{
            unit_id: units[below(3)],
            tenant_customer_id: tenants[below(2)],
            rent_amount: 10,
            lease_start: '2026-01-01',
          },
        }),
      // Picks 2026-01, 2026-02 or 2026-03, so the same lease is soon asked to bill a month twice.
      rent: () => lease('rent-invoice', { month: `2026-0${1 + below(3)}` }),
      collect: () => lease('collect-deposit', { trust_account_id, amount: 50 + below(100) }),
      // Names a tenant but no lease, and draws on the same trust account as the settling of
      // deposits, so both can reach for one client's money.
      refund: () =>
        books.post('/api/trust/refund', { trust_account_id, customer_id: tenants[below(2)], amount: 1 + below(20) }),
      // About half of the settlements keep nothing back; the others deduct a single amount from 1
      // to 30.
      settle: () =>
        lease('refund-deposit', {
          ...{ trust_account_id, operating_account_id, deductions: below(2) ? [{ amount: 1 + below(30) }] : [] },
        }),
    };
    const names = Object.keys(steps);
    for (let step = 0; step < stepsEach; step += 1) {
      const name = names[below(names.length)]!;
      const { status, body } = await steps[name]!();
      // A refusal is a fair answer to a step that came too late or found no row. A 500 is not: it
      // means that a conflict got through to the server as an unexpected error.
      assert.notEqual(status, 500, `${name}: ${body.error}`);
      if (status < 300) succeeded.add(name);
    }
  };
  // Eight workers run, and the last function names the steps that have not succeeded yet. Without
  // it the checks below could pass because, say, no deal was ever closed.
  await letCrowdWork(8, work, () =>
    ['new deal', 'close', 'receive', 'reopen', 'let', 'rent', 'collect', 'refund', 'settle'].filter(
      (name) => !succeeded.has(name),
    ),
  );

  // Compares the postings in force with what each deal says of itself. A true condition cast to
  // integer is 1, so a closed deal with two closings gives 2 <> 1 and is listed, as is a pending
  // deal that still has one. The aggregate returns a row even where nothing is posted, so deals
  // without transactions are checked with 0 and 0.
  const { rows: wrong } = await query(
    `SELECT deal_number, status, posted.* FROM re_deals deal CROSS JOIN LATERAL (
       SELECT count(*) FILTER (WHERE transaction_type = 'Commission Closing')::integer AS closings,
         count(*) FILTER (WHERE transaction_type = 'Commission Receipt')::integer AS receipts
       FROM transactions WHERE owner_type = 'deal' AND owner_id = deal.id AND NOT is_voided
     ) posted
     WHERE company_id = $1 AND (closings <> (status = 'closed')::integer
       OR receipts <> (commission_received_transaction_id IS NOT NULL)::integer)`,
    [companyId],
  );
  assert.deepEqual(wrong, []);
  // Lists flats with more than one active lease, whatever the index should have prevented.
  const { rows: crowded } = await query(
    `SELECT unit_id FROM pm_leases WHERE company_id = $1 AND status = 'active' GROUP BY unit_id HAVING count(*) > 1`,
    [companyId],
  );
  assert.deepEqual(crowded, []);
  await checkTrust(companyId);
  await checkReceivables(companyId);
});
