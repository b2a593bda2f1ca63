/*
 * Checks the way of a Clio bill into the books, from the mapping to the posted entries. The first
 * two tests set up records at a simulated firm, let `runSyncPass` fetch them through a test relay,
 * and then read the database and the integration's own pages. They share one server, owner and
 * relay but make a company each, so their books stay apart. The last test needs none of these: it
 * hands bills straight to `normalizeBill` and `buildBillEntries` and compares the sums by account.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { connectClio } from '../../../../tools/testing/clio-records.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { checkTrust } from '../../../../tools/testing/trust.ts';
import { query } from '../../../frame/server/database.ts';
import { runSyncPass } from '../runtime/passes.ts';
import { clio } from './clio.ts';
import { buildBillEntries, normalizeBill } from './clio-bills.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

test('a bill that is paid in part from trust leaves that part open and names it; its matter exists once', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  const addBank = async (accountName: string) =>
    (await books.post('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true })).body.id as number;
  // The awaits in the list run one after the other, so the operating account is created first.
  // Both names contain "Operating", so that word alone cannot decide which one is suggested.
  const [operating, trust] = [await addBank('Reed Operating'), await addBank('Operating Trust')];
  const flagged = await books.post('/api/trust/accounts', { account_id: trust });
  assert.ok(flagged.status < 300, JSON.stringify(flagged.body));
  const firm = await connectClio(books, relay);
  const path = '/api/integrations/clio/mapping';
  const { suggested } = (await books.get(path)).body;
  assert.equal(suggested.deposit_account_id, operating);
  // The trust account is tried before the good mapping is saved, so the pass below runs with the
  // operating account.
  const refused = await books.put(path, { mapping: { ...suggested, deposit_account_id: trust } });
  assert.match(refused.body.error, /^"Operating Trust" is a client trust account\./);
  assert.equal((await books.put(path, { mapping: suggested })).status, 200);

  const client = firm.client('Vera Holt', 'vera@holt.example');
  const matter = firm.matter('00012-Holt', 'Estate of Holt');
  // Amounts are in cents: 900.00 in fees and 100.00 in expenses make a bill of 1000.00. Of its
  // three payments, only the 300.00 may reach the books, because 400.00 comes from trust and 50.00
  // names no source.
  const bill = firm.bill('2026-12-20', client, [matter], 900_00, 100_00);
  firm.pay('2026-12-21', bill, 300_00);
  firm.pay('2026-12-22', bill, 400_00, 'Trust');
  firm.pay('2026-12-23', bill, 50_00, null);
  const draft = firm.bill('2026-12-24', client, [matter], 70_00, 0, { state: 'draft' });
  await runSyncPass(clio, 'auto');
  // The first bill is reported again unchanged, which must not post it twice. The draft is
  // reported with its new state and must now stand in the books once.
  firm.report('bill.updated', bill);
  draft.state = 'awaiting_payment';
  firm.report('bill.updated', draft);
  await runSyncPass(clio, 'auto');

  // Taking debit lines only gives one row for each entry here: the receivable for a bill, the bank
  // for a payment. The inner joins drop an entry without a customer or matter, so a missing tag
  // shows up as a missing row.
  const { rows } = await query(
    `SELECT entry.transaction_date AS date, debit AS amount, customer_name, matter_number, matter_name
     FROM transactions entry JOIN transaction_entries line ON transaction_id = entry.id AND debit > 0
     JOIN customers ON customers.id = entry.entity_id JOIN matters ON matters.id = entry.matter_id
     WHERE entry.company_id = $1 ORDER BY entry.id`,
    [companyId],
  );
  const named = { customer_name: 'Vera Holt', matter_number: '00012-Holt', matter_name: 'Estate of Holt' };
  assert.deepEqual(rows, [
    { date: '2026-12-20', amount: '1000.00', ...named },
    { date: '2026-12-21', amount: '300.00', ...named },
    { date: '2026-12-24', amount: '70.00', ...named },
  ]);
  // Two bills and a payment name the same matter over two passes, and all of them must end at one
  // row.
  assert.equal((await query('SELECT FROM matters WHERE company_id = $1', [companyId])).rowCount, 1);
  const balances = await readBalances(companyId);
  // Receivables are 1000 + 70 - 300 = 770. The 400 and the 50 are not taken off, so that part of
  // the bill stays open.
  assert.deepEqual([balances['Accounts Receivable'], balances['Reed Operating']], [770, 300]);
  const { issues } = (await books.get('/api/integrations/clio/issues')).body;
  // Both payments that were left out share one issue, and the second report of the bill must not
  // add another.
  assert.equal(issues.length, 1);
  assert.match(
    issues[0].error_message,
    /^\$400\.00 of bill B\d+ was paid from the client's trust account "Trust account"\./,
  );
  assert.match(issues[0].error_message, /does not say from which account \$50\.00/);

  await checkReview(companyId);

  // The operating account becomes a trust account after it was chosen.
  const late = firm.bill('2026-12-27', client, [matter], 10_00);
  firm.pay('2026-12-27', late, 10_00);
  // The flag is set directly in the database, past the check that guards the mapping. The saved
  // mapping still names this account, so the refusal has to come when the payment is about to be
  // posted.
  await query('UPDATE accounts SET is_trust_account = TRUE WHERE id = $1', [operating]);
  await runSyncPass(clio, 'auto');
  const { rows: held } = await query(
    'SELECT sum(debit - credit) AS balance FROM transaction_entries WHERE account_id = $1',
    [operating],
  );
  // The account still holds the 300.00 of the first pass, and the new 10.00 has not been added.
  // The sum is compared as text because the database driver gives numerics as strings.
  assert.equal(held[0].balance, '300.00');
  // The 300.00 came from an ordinary payment, so the account becomes an ordinary one again before
  // `checkTrust` looks at the company.
  await query('UPDATE accounts SET is_trust_account = FALSE WHERE id = $1', [operating]);
  await checkTrust(companyId);
});

test('a bill whose client had to be confirmed gets its customer and its matter with the answer', async () => {
  const books = await owner.createCompany();
  const customer_id = (await books.post('/api/customers', { customer_name: 'Vera Holt' })).body.id;
  const firm = await connectClio(books, relay);
  const { suggested } = (await books.get('/api/integrations/clio/mapping')).body;
  await books.put('/api/integrations/clio/mapping', { mapping: suggested });
  // This client has no email address, so only the name agrees with the customer entered above, and
  // the match waits for an answer.
  const bill = firm.bill('2026-12-20', firm.client('Vera Holt'), [firm.matter('00013-Holt', 'Estate')], 900_00);
  firm.pay('2026-12-21', bill, 300_00);
  await runSyncPass(clio, 'auto');
  const { matches } = (await books.get('/api/integrations/clio/client-matches')).body;
  // The bill and its payment have the same client, and the user is asked about that client once.
  assert.equal(matches.length, 1);
  await books.post(`/api/integrations/client-matches/${matches[0].id}/link`, { customer_id });
  // The left join keeps an entry without a matter and shows its number as null, so a missing tag
  // fails the comparison below instead of hiding the row.
  const { rows } = await query(
    `SELECT entity_id, matter_number FROM transactions LEFT JOIN matters ON matters.id = matter_id
     WHERE transactions.company_id = $1`,
    [books.companyId],
  );
  // One row is the bill and the other its payment. No second pass is run, so answering the match
  // must itself bring about the customer and the matter on both.
  const named = { entity_id: customer_id, matter_number: '00013-Holt' };
  assert.deepEqual(rows, [named, named]);
});

test('a bill is read as it is, and never made to balance', () => {
  // Accounts for tax, interest and discounts are left out on purpose, so the cases show what
  // happens without them.
  const mapping = { fee_income_account_id: 1, ar_account_id: 2, deposit_account_id: 3, expense_recovery_account_id: 4 };
  const options = { base_currency: 'USD', answers: {} };
  const base = { id: 7, number: '7', state: 'PAID', sub_total: 100, total: 100 };
  // Each case changes the base bill of 100 and expects sums by account, debits positive and
  // credits negative, or the reason for a refusal. With an unknown activity the split comes from
  // the subtotal instead: 90 are services and the other 10 go to account 4. Interest of 5 joins
  // the fees as 105. A total of 101 over parts of 100 is refused, with no line added for the odd
  // 1.
  const cases: [string, object, Record<number, number> | string][] = [
    [
      'by activities',
      {
        activities: [
          { type: 'TimeEntry', total: 60 },
          { type: 'ExpenseEntry', total: 40 },
        ],
      },
      { 1: -60, 2: 100, 4: -40 },
    ],
    [
      'an unknown activity',
      { activities: [{ type: 'Gift', total: 100 }], services_sub_total: 90 },
      { 1: -90, 2: 100, 4: -10 },
    ],
    ['a discount in percent', { discount: { type: 'PERCENTAGE', rate: 10 }, total: 90 }, { 1: -90, 2: 90 }],
    ['interest in the total', { interest: '5.00', total: 105 }, { 1: -105, 2: 105 }],
    ['tax without an account', { tax_sum: 8, total: 108 }, 'mapping_incomplete'],
    ['parts that do not add up', { total: 101 }, 'unreconciled_bill'],
    ['another currency', { currency: { code: 'cad' } }, 'currency_mismatch'],
    ['no id', { id: null }, 'malformed_bill'],
  ];
  for (const [name, fields, expected] of cases) {
    const built = buildBillEntries(normalizeBill({ ...base, ...fields })!, mapping, options);
    const sums: Record<number, number> = {};
    // Only the first entry is looked at, which is the bill itself. Lines on the same account are
    // added up, so a case does not depend on how many lines there are or on their order.
    if (built.ok)
      for (const { account_id, cents } of built.entries[0]!.lines)
        sums[account_id] = (sums[account_id] ?? 0) + cents / 100;
    assert.deepEqual(built.ok ? sums : built.reason, expected, name);
  }
});
