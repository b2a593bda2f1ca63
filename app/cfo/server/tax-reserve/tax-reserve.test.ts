/*
 * Checks the tax estimate through the real routes, with entries posted to a new company and the
 * figures worked out by hand. The first test builds on itself: each reading depends on the entries
 * and settings before it, so its steps can't be reordered. Along the way it moves the as-of date
 * past the year's end and then changes the fiscal year. The second test takes a company that owes
 * no income tax.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import type { TaxEstimate } from '../../common/tax-reserve/tax-reserve.ts';

const server = await startTestServer();
/**
 * Both tests share the owner, but each creates its own company, so their books stay apart.
 */
const owner = await server.register();

/**
 * For calls that must succeed. Calls that should be refused skip it and look at the status
 * themselves.
 */
const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

test('the estimate says what to pay by when, and how far the payments keep up', async () => {
  const books = await owner.createCompany();
  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const create = async (accountName: string, accountType: string) =>
    (await done(books.post('/api/accounts', { accountName, accountType }))).id;
  const [savings, estimated] = [await create('Tax savings', 'Bank'), await create('Income taxes paid', 'Expense')];
  const book = async (transaction_date: string, debit: number, credit: number, amount: number) =>
    done(
      books.post('/api/transactions', {
        transaction_date,
        lines: [
          { account_id: debit, debit: amount },
          { account_id: credit, credit: amount },
        ],
      }),
    );
  await book('2025-01-10', account('Bank'), account('Income'), 50_000);
  await book('2025-04-15', estimated, account('Bank'), 3000);
  // Posted and then voided, so these 3000 must show up neither among the payments nor in the
  // profit.
  const twice = await book('2025-04-16', estimated, account('Bank'), 3000);
  await done(books.post(`/api/transactions/${twice.id}/void`, {}));
  // Moving money into savings is no expense. It becomes the reserve balance of 4000, which
  // together with the 3000 paid covers 7000.
  await book('2025-05-01', savings, account('Bank'), 4000);

  const read = (asOf: string): Promise<TaxEstimate> => done(books.get(`/api/cfo/tax-reserve?asOf=${asOf}`));
  // Read before any settings are saved: the entity type is a default, and with no accounts chosen
  // nothing counts as covered.
  const guessed = await read('2025-07-01');
  assert.deepEqual([guessed.settings.saved, guessed.entity_type, guessed.covered], [false, 'llc', 0]);
  const settings = {
    ...{ entity_type: 'llc', federal_rate: 20, state_rate: '', effective_rate_override: '' },
    ...{ reserve_account_id: savings, estimated_payments_account_id: estimated, safe_harbor_prior_year_tax: 12_000 },
  };
  // Returns the bare answer because the loop at the end expects refusals. Each change is laid over
  // settings that are valid, so only the change can cause the refusal.
  const save = (changes: object) => books.put('/api/cfo/tax-reserve/settings', { ...settings, ...changes });
  await done(save({}));
  // Net income is 47,000 and the 3000 of tax is added back. 20% of 50,000 is 10,000 to date, and
  // 10,000 × 365 / 182 gives 20,054.95 for the year.
  const estimate = await read('2025-07-01');
  // 182 of 365 days have passed. What was paid in tax lowers no profit.
  assert.deepEqual(
    [estimate.pre_tax_profit, estimate.tax_to_date, estimate.tax_full_year, estimate.covered, estimate.gap],
    [50_000, 10_000, 20_054.95, 7000, -3000],
  );
  assert.equal(estimate.required_annual_payment, 13_200, '110% of last year is less than 90% of this one');
  // A quarter of 13,200 is 3300. The second date is the 16th because 15 June 2025 is a Sunday. On
  // 1 July it has passed with 3000 paid of 6600, so it is short as well.
  assert.deepEqual(
    estimate.installments.map(({ due_date, suggested, paid, status }) => [due_date, suggested, paid, status]),
    [
      ['2025-04-15', 3300, 3000, 'short'],
      ['2025-06-16', 3300, 0, 'short'],
      ['2025-09-15', 3300, 0, 'upcoming'],
      ['2026-01-15', 3300, 0, 'upcoming'],
    ],
  );
  // From 20 August to 15 September is 26 days, within the 30 that count as soon.
  assert.equal((await read('2025-08-20')).installments[2]!.status, 'due_soon');
  // The two payments lie on either side of the boundary: the one on 15 January still belongs to
  // 2025, the one a day later is the first for 2026.
  await book('2026-01-15', estimated, account('Bank'), 3300);
  await book('2026-01-16', estimated, account('Bank'), 100);
  const nextYear = await read('2026-02-01');
  assert.deepEqual(
    [nextYear.payments_total, nextYear.paid_for_year_before, nextYear.installments[0]!.paid],
    [100, 3300, 100],
    'The last instalment pays none of the new year’s tax',
  );

  // The fiscal year now starts on 1 July 2025. A payment that September lies inside it, yet still
  // belongs to the owners' calendar year 2025, so it goes to the year before.
  await query("UPDATE companies SET fiscal_year_end = '06-30' WHERE id = $1", [books.companyId]);
  await book('2025-09-15', estimated, account('Bank'), 500);
  const autumn = await read('2025-10-01');
  assert.deepEqual(
    [autumn.fiscal_year.start, autumn.payments_total, autumn.paid_for_year_before],
    ['2025-07-01', 0, 500],
    'Owners pay by the calendar, whatever year the company has',
  );

  for (const [changes, sentence] of [
    [{ federal_rate: 100.5 }, 'Federal rate must be a percentage from 0 to 100.'],
    [{ reserve_account_id: estimated }, 'Choose different accounts for the reserve and for estimated payments.'],
    [{ reserve_account_id: account('Accounts Payable') }, /is a Accounts Payable account and cannot be used/],
    [{ entity_type: 'club' }, /^entity_type must be one of/],
  ] as const) {
    const { status, body } = await save(changes);
    assert.equal(status, 400);
    if (typeof sentence === 'string') assert.equal(body.error, sentence);
    else assert.match(body.error, sentence);
  }
});

test('who owes no income tax is told so', async () => {
  const books = await owner.createCompany();
  // No settings are saved here, so the reporting standard alone has to lead to the tax-exempt
  // type.
  await query("UPDATE companies SET reporting_standard = 'fasb_958' WHERE id = $1", [books.companyId]);
  const { applicable, entity_label, explanation } = await done(books.get('/api/cfo/tax-reserve'));
  assert.deepEqual([applicable, entity_label], [false, 'Tax-exempt organisation']);
  assert.match(explanation, /990-T/);
});
