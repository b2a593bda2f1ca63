/*
 * Checks that income on the cash basis appears in the month in which invoices from Clio and Jobber
 * count as paid. Each test makes a company, connects it to an account at the test relay, adds
 * bills and payments there, and has runSyncPass bring them into the books. The months are then
 * read back through the reports. Both tests share one server, owner and relay, but no company.
 * Within a test the steps build on each other, so a changed amount or date shifts the later
 * expectations as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectClio } from '../../../tools/testing/clio-records.ts';
import { startIntegrationRelay } from '../../../tools/testing/integration-relay.ts';
import { chooseJobberAccounts, connectJobber } from '../../../tools/testing/jobber-records.ts';
import { readStatement, runReport } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { CompanySession } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';
import { clio } from './clio/clio.ts';
import { jobber } from './jobber/jobber.ts';
import { integrationSchema } from './records/integration-schema.ts';
import { runSyncPass } from './runtime/passes.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * Unwraps the body of an answer, and fails with that body as the message if the status is 300 or
 * more.
 */
const done = async (answer: Promise<{ status: number; body: any }>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

/** The net income of each month on the cash basis, which the lines behind its accounts and the balance sheet have to agree with. */
async function readMonths({ companyId }: CompanySession, months: readonly string[]): Promise<number[]> {
  const incomes: number[] = [];
  for (const month of months) {
    // Each month has a 28th, so one ending does for all. What a test enters must be dated no later
    // than that, or it is missed.
    const [dateFrom, dateTo] = [`${month}-01`, `${month}-28`];
    const cash = { accountingMethod: 'cash' };
    const statement = await runReport(companyId, 'income-statement', { dateFrom, dateTo, ...cash });
    for (const { id, accountName, periodActivity } of [...statement.income, ...statement.expenses]) {
      if (periodActivity === 0) continue;
      const { lines } = await runReport(companyId, 'general-ledger/cash-lines', {
        dateFrom,
        dateTo,
        accountId: `${id}`,
      });
      // Each line is rounded to cents before it is added, so that fractions can't pile up. Credit
      // less debit is positive for income and negative for expenses, which is why only the sizes
      // are compared.
      const sum = lines.reduce((cents: number, line: any) => cents + Math.round((line.credit - line.debit) * 100), 0);
      assert.equal(Math.abs(sum), Math.round(Math.abs(periodActivity) * 100), `${accountName} in ${month}`);
    }
    await readStatement(companyId, 'balance-sheet', { asOfDate: dateTo, ...cash });
    incomes.push(statement.totals.netIncome);
  }
  return incomes;
}

test('a law firm earns what clients have paid, on the day, from whichever account it came', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  const firm = await connectClio(books, relay);
  const { suggested } = (await books.get('/api/integrations/clio/mapping')).body;
  await done(books.put('/api/integrations/clio/mapping', { mapping: suggested }));
  const months = ['2025-01', '2025-02', '2025-03', '2025-04', '2025-05'];
  const holt = firm.client('Vera Holt', 'vera@holt.example');
  const first = firm.bill('2025-01-10', holt, [], 900_00, 100_00);
  const second = firm.bill('2025-01-20', holt, [], 333_33);
  // This bill is never paid, so its 70.00 must not show up in any month.
  firm.bill('2025-01-20', firm.client('Ben Reed'), [], 70_00);
  await runSyncPass(clio, 'auto');
  assert.deepEqual(await readMonths(books, months), [0, 0, 0, 0, 0], 'nobody has paid');

  firm.pay('2025-02-05', second, 111_11);
  firm.pay('2025-02-06', first, 300_00);
  // The sync refuses what came from trust, so March stays at 0 below, while February has 111.11 +
  // 300.00 = 411.11.
  firm.pay('2025-03-07', first, 400_00, 'Trust');
  await runSyncPass(clio, 'auto');
  assert.deepEqual(await readMonths(books, months), [0, 411.11, 0, 0, 0]);

  // What came from trust is entered by people, who name no bill: as a payment of the client, or on receivables.
  const { rows } = await query<{ id: number }>('SELECT id FROM customers WHERE company_id = $1 ORDER BY id', [
    companyId,
  ]);
  // The first customer is taken to be Vera Holt, whose bills come before the one of Ben Reed.
  const customer_id = rows[0]!.id;
  const fromTrust = await done(
    books.post(`/api/customers/${customer_id}/payments`, {
      payment_date: '2025-03-07',
      payment_amount: 400,
      deposit_to_account_id: suggested.deposit_account_id,
    }),
  );
  const party = { entity_type: 'customer', entity_id: customer_id };
  // Her two bills make 1,333.33. Less 411.11 from the firm's account and 400.00 from trust, 522.22
  // is left, and this entry settles it on receivables.
  const { id: entry } = await done(
    books.post('/api/transactions', {
      transaction_date: '2025-04-01',
      description: 'The rest',
      entries: [
        { account_id: suggested.deposit_account_id, debit: 522.22, credit: 0 },
        { account_id: suggested.ar_account_id, debit: 0, credit: 522.22, ...party },
      ],
    }),
  );
  assert.deepEqual(await readMonths(books, months), [0, 411.11, 400, 522.22, 0]);

  // The left join keeps an invoice without payments as a row with no amount. That makes three
  // rows: two paid bills of Vera Holt and the unpaid one.
  const noted = async () =>
    (
      await query(
        `SELECT name, payment.amount FROM outside_invoices LEFT JOIN outside_invoice_payments payment ON invoice_name = name
         WHERE outside_invoices.company_id = $1 ORDER BY name, amount`,
        [companyId],
      )
    ).rows;
  const before = await noted();
  assert.equal(before.length, 3);
  // Both tables are emptied for all companies, and the schema section has to fill them again from
  // the books alone.
  await query('DELETE FROM outside_invoices');
  await query('DELETE FROM outside_invoice_payments');
  const earlier = integrationSchema.find((section) => section.name === 'paid invoices of connected services');
  await query(earlier!.run as string);
  assert.deepEqual(await noted(), before, 'found again for what was recorded before');

  // With both manual entries undone, their months fall back to 0 and only the synced payments
  // count.
  await done(books.post(`/api/transactions/${entry}/void`, {}));
  await done(books.delete(`/api/customer-payments/${fromTrust.id}`));
  assert.deepEqual(await readMonths(books, months), [0, 411.11, 0, 0, 0]);
});

test('a payment in Jobber pays the invoices that it names, whichever is reported first', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  await chooseJobberAccounts(books);
  const months = ['2025-01', '2025-02', '2025-03'];
  const client = account.addClient({ name: 'Nora Tamm', email: 'nora@example.com' });
  // Stays open until the last step, where it is the only invoice left to take a payment that names
  // none.
  const old = account.bill('2025-01-05', client, [], 500_00);
  const [one, other] = [
    account.bill('2025-01-10', client, [], 100_00, { tax: 8_00 }),
    account.bill('2025-03-02', client, [], 200_00),
  ];
  // Tips that came with the payment are no income, and pay no other invoice.
  const shares = [
    { amount: 118, invoice: { id: one.id } },
    { amount: 200, invoice: { id: other.id } },
  ];
  // The first share is 118 for an invoice of 108 with tax, so 10 of it is the tip. February earns
  // 100, without tax and tip. The 200 waits for March, when its invoice is dated.
  account.pay('2025-02-10', one, 318_00, 'CheckPaymentRecord', { allocations: { nodes: shares } });
  // Turns the events round, so that the payment isn't helped by coming after its invoices.
  relay.order = (events) => events.toReversed();
  await runSyncPass(jobber, 'auto');
  assert.deepEqual(
    await readMonths(books, months),
    [0, 100, 200],
    'money that came early pays on the day of the invoice',
  );
  // It names no invoice, yet its 250 counts in March: 200 + 250 = 450.
  account.pay('2025-03-05', old, 250_00, 'CheckPaymentRecord', { invoice: null, allocations: { nodes: [] } });
  await runSyncPass(jobber, 'auto');
  assert.deepEqual(await readMonths(books, months), [0, 100, 450]);
});
