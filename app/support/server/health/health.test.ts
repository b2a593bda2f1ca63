/*
 * Runs the integrity checks and the health routes against a test server with one company. The
 * books are damaged on purpose by direct SQL, since that gets past the application's own
 * bookkeeping, and the tests then look at what is found, mended or left alone. The tests share
 * this company and build on each other: the later ones count and change the invoices and payments
 * that the first one made, so their order matters.
 */
import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { getIntegrityCheckHistory, runIntegrityChecks } from './data-integrity.ts';

const folder = makeTestFolder();
// Set before the server starts. The integrity results are read from this folder, as the broken
// file written there further down relies on.
process.env.LOG_FOLDER = folder;
releaseAfterTests(() => rmSync(folder, { recursive: true, force: true }));
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const viewer = await books.addMember('viewer');

/** The kinds of faults that are found, with the number of records. */
async function faults(): Promise<Record<string, number>> {
  // Turns a run into an object from fault type to count, so an empty object means sound books.
  const { checks } = await runIntegrityChecks();
  const groups = Object.values(checks!).flatMap((check) => {
    // A check that failed to run has found nothing either; without this line it would pass for
    // sound books.
    assert.notEqual(check.status, 'error', check.error);
    return check.issues ?? [];
  });
  return Object.fromEntries(groups.map(({ type, count }) => [type, count]));
}

test('sound books pass; wrong balances and paid amounts are found and mended, and nothing else is touched', async () => {
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  // Makes an invoice over 100 unless the given fields say otherwise, and answers its id.
  const bill = async (fields: object = {}): Promise<number> => {
    const invoice = { customer_id: customer.id, invoice_date: '2026-12-01', items: [{ unit_price: 100 }], ...fields };
    return (await books.post('/api/invoices', invoice)).body.id;
  };
  // The invoices are made one after another, so their ids rise in this order. The comparison of
  // rows sorted by id below depends on it.
  const [paid, open, draft] = [await bill(), await bill(), await bill({ status: 'draft' })];
  const accounts: { id: number; account_name: string }[] = (await books.get('/api/accounts')).body;
  const payment = await books.post(`/api/customers/${customer.id}/payments`, {
    payment_date: '2026-12-05',
    payment_amount: 100,
    deposit_to_account_id: accounts.find((account) => account.account_name === 'Business Checking')!.id,
    applications: [{ invoice_id: paid, amount_applied: 100 }],
  });
  assert.equal(payment.status, 201);
  // The gateway has paid back what the books then refused: the invoice is owed again all the same.
  await query(
    `INSERT INTO payment_refunds (company_id, invoice_id, gateway_provider, gateway_payment_id, refund_amount, gateway_status)
     VALUES ($1, $2, 'stripe', 'pi_1', 40, 'succeeded'), ($1, $2, 'stripe', 'pi_1', 7, 'requested')`,
    [books.companyId, paid],
  );
  // 100 was paid and 40 went back, which leaves 60. The refund of 7 is only requested and must not
  // count, or 53 would be expected.
  await query('UPDATE invoices SET amount_paid = 60 WHERE id = $1', [paid]);
  assert.deepEqual(await faults(), {});
  // Back to the plain state, with 100 paid and nothing refunded, before the real damage is done.
  await query('DELETE FROM payment_refunds');
  await query('UPDATE invoices SET amount_paid = 100 WHERE id = $1', [paid]);

  // Only this invoice is truly wrong: a payment of 100 is applied to it, yet it says 0. The next
  // two must not be reported: one is off by a single cent, the other is a draft. Hence the count
  // of 1 below.
  await query("UPDATE invoices SET amount_paid = 0, status = 'sent' WHERE id = $1", [paid]);
  await query('UPDATE invoices SET amount_paid = 0.01 WHERE id = $1', [open]);
  await query('UPDATE invoices SET amount_paid = 5 WHERE id = $1', [draft]);
  await query("UPDATE accounts SET balance = balance + 5 WHERE company_id = $1 AND account_type = 'Bank'", [
    books.companyId,
  ]);
  // How many accounts the update hit depends on the chart a new company gets, so the number is
  // taken from the first run and compared with later ones.
  const wrongAccounts = (await faults()).inaccurate_account_balances;
  assert.ok(wrongAccounts);
  assert.deepEqual(await faults(), { inaccurate_account_balances: wrongAccounts, inaccurate_invoice_payments: 1 });

  // The viewer is refused before anything is mended, so the owner's repair afterwards still finds
  // its one invoice.
  assert.equal((await viewer.post('/api/data-integrity/repair-invoice-payments')).status, 403);
  const repair = async (what: string) => (await owner.post(`/api/data-integrity/repair-${what}`)).body;
  assert.deepEqual(await repair('invoice-payments'), { success: true, repaired: 1 });
  assert.deepEqual(await repair('account-balances'), { success: true, repaired: wrongAccounts });
  assert.deepEqual(await faults(), {});
  // The repair has restored both amount and status of the paid invoice, while the cent and the
  // draft's 5 stand as they were.
  const { rows } = await query('SELECT amount_paid::float, status FROM invoices ORDER BY id');
  assert.deepEqual(rows, [
    { amount_paid: 100, status: 'paid' },
    { amount_paid: 0.01, status: 'sent' },
    { amount_paid: 5, status: 'draft' },
  ]);
  // Clears the two amounts that no payment stands behind, before the receivables are checked as a
  // whole.
  await query('UPDATE invoices SET amount_paid = 0 WHERE id <> $1', [paid]);
  await checkReceivables(books.companyId);

  // Two cents on a single debit line put exactly one transaction out of balance.
  await query(
    `UPDATE transaction_entries SET debit = debit + 0.02 WHERE id = (SELECT min(id) FROM transaction_entries WHERE debit > 0)`,
  );
  assert.equal((await faults()).unbalanced_transactions, 1);
  // A result file cut off in the middle must neither break the history nor appear in it.
  writeFileSync(join(folder, 'integrity-check-2020-01-01.json'), '{"timestamp":');
  assert.equal(getIntegrityCheckHistory().length, 1, 'a day has one result, its latest');
  assert.equal(getIntegrityCheckHistory()[0]!.criticalIssues, 1);

  // Through the route the count is still there, but the list of records arrives empty.
  const [shown] = (await owner.get('/api/data-integrity')).body.runs;
  const { issues } = shown.checks.transactionBalance;
  assert.deepEqual([issues[0].count, issues[0].records], [1, []], 'Nobody reads the books of others this way');
});

test('the health of a file names what takes longest; its short form only counts', async () => {
  const light = (await viewer.get('/api/file-health?light=1')).body;
  // The three invoices come from the test before. The short form has no overall level, because
  // nothing was timed.
  assert.deepEqual([light.counts.invoices, light.totals.companies, 'overall' in light], [3, 1, false]);
  // The contractor is a member of the shared company and owns another, yet only the latter is
  // counted.
  const contractor = await (await books.addMember('contractor')).createCompany();
  assert.equal((await contractor.get('/api/file-health?light=1')).body.totals.companies, 1, 'only their own books');
  const { overall, probes } = (await viewer.get('/api/file-health')).body;
  assert.equal(overall, probes[0].level);
  assert.deepEqual(
    probes.map((probe: { ms: number }) => probe.ms),
    probes.map((probe: { ms: number }) => probe.ms).sort((a: number, b: number) => b - a),
  );
  // Two probes run for every company; the two on the largest register need transaction lines,
  // which the first test has left here.
  assert.equal(probes.length, 4);
});

test('what an older version has recorded as paid is not taken off an invoice that was paid on since', async () => {
  // The applied payment shrinks to 40 and the older table gets the other 60. Together they make
  // the 100 that the invoice still shows as paid.
  await query('UPDATE customer_payment_applications SET amount_applied = 40');
  await query(
    `INSERT INTO invoice_payments (company_id, invoice_id, amount, payment_date)
     SELECT company_id, invoice_id, 60, '2026-12-02' FROM customer_payment_applications`,
  );
  // Only this fault is looked at, since the transaction put out of balance earlier is still in the
  // books.
  assert.equal((await faults()).inaccurate_invoice_payments, undefined);
});
