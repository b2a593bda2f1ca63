/*
 * Runs the trust routes against a test server, with one company whose books are filled before the
 * first test starts. Two clients' deposits, one voided deposit and one transfer that pays an
 * invoice are the shared data, and the tests check balances, ledgers, reports, the notice and the
 * three-way reconciliation against it. The order of the tests matters: the last one adds an
 * adjustment for the second client, which would upset the balances that the earlier ones expect.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { drawNotice } from './notice.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Hale & Partners');

/**
 * Stops the setup at the first request that fails and shows the answer's body. Calls that are
 * meant to be refused go through books.post or books.get instead.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, JSON.stringify(answer.body));
  return answer.body;
};
const bank = async (accountName: string) =>
  (await send('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true })).id;
const [iolta, operating] = [await bank('IOLTA'), await bank('Operating')];
// Deposits are refused until the account is flagged as a trust account. The operating account must
// stay unflagged, or the transfer below couldn't pay into it.
await send('/api/trust/accounts', { account_id: iolta, trust_regulatory_state: 'NY' });
const ann = (await send('/api/customers', { customerName: 'Ann Smith' })).id;
const bob = (await send('/api/customers', { customerName: 'Bob Jones' })).id;
const matter = await send('/api/matters', { customer_id: ann, matter_name: 'Will', opened_date: '2027-01-01' });
/**
 * The transfer takes its client and matter from this invoice, so the request further down names
 * neither.
 */
const invoice = await send('/api/invoices', {
  ...{ customer_id: ann, invoice_date: '2027-02-01', matter_id: matter.id },
  items: [{ unit_price: 400 }],
});
const deposit = (customer_id: number, amount: number, entry_date: string, matter_id: number | null = null) =>
  send('/api/trust/deposit', { trust_account_id: iolta, customer_id, amount, entry_date, matter_id });
// January ends with 75 + 300 + 200 = 575 in trust. The later dates in February let the tests tell
// one period from the other.
await deposit(bob, 75, '2027-01-05');
await deposit(ann, 300, '2027-01-10');
await deposit(ann, 200, '2027-01-11', matter.id);
const bounced = await deposit(ann, 50, '2027-02-10');
await send('/api/trust/void', { entry_id: bounced.entry.id, reason: 'Bounced' });
/**
 * The 400 empties the matter's 200 and takes the other 200 from the 300 held for no matter, so one
 * transfer makes two ledger entries.
 */
const transfer = await send('/api/trust/transfer-to-operating', {
  ...{ trust_account_id: iolta, operating_account_id: operating, invoice_id: invoice.id, amount: 400 },
  entry_date: '2027-02-15',
});
const get = async (path: string) => (await books.get(path)).body;

test('ledgers tell where money lies, and keep what was voided', async () => {
  const balances = await get(`/api/trust/balances?trust_account_id=${iolta}`);
  assert.deepEqual(
    balances.map((row: any) => [row.customer_name, row.matter_number, row.balance]),
    [
      ['Ann Smith', null, '100.00'],
      ['Ann Smith', '2027-0001', '0.00'],
      ['Bob Jones', null, '75.00'],
    ],
  );
  // The running balance starts from zero at the first row shown, not from what was held before.
  // The 300 of January 10 lies outside the range, which is why the last row reads -200.00. The
  // voided deposit keeps its amount but counts as 0.00.
  const ledger = await get(`/api/trust/subledger?customer_id=${ann}&from=2027-01-11&include_voided=true`);
  assert.deepEqual(
    ledger.map((row: any) => [row.entry_type, row.amount, row.signed_amount, row.running_balance, row.invoice_number]),
    [
      ['deposit', '200.00', '200.00', '200.00', null],
      ['deposit', '50.00', '0.00', '200.00', null],
      ['transfer_to_operating', '200.00', '-200.00', '0.00', invoice.invoice_number],
      ['transfer_to_operating', '200.00', '-200.00', '-200.00', invoice.invoice_number],
    ],
  );
});

test('the ledgers of a period agree with the books, with clients who moved nothing in it', async () => {
  const report = await get(
    `/api/reports/trust-ledger-by-client?trust_account_id=${iolta}&from=2027-02-01&to=2027-02-28`,
  );
  assert.deepEqual(
    report.clients.map((client: any) => [client.customer_name, client.opening_balance, client.closing_balance]),
    [
      ['Ann Smith', 500, 100],
      ['Bob Jones', 75, 75],
    ],
  );
  // From the opening 500, the two halves of the transfer lead to 300 and then 100.
  assert.deepEqual(
    report.clients[0].entries.map((entry: any) => entry.running_balance),
    [300, 100],
  );
  const { total_closing_balance, book_balance, reconciles } = report;
  // The clients' 100 + 75 and the books' 575 - 400 both come to 175.
  assert.deepEqual([total_closing_balance, book_balance, reconciles], [175, 175, true]);
});

test('one notice tells the client of all that a transfer took', async () => {
  assert.equal((await books.get(transfer.notice_pdf_url)).headers.get('content-type'), 'application/pdf');
  // The route is checked for its content type only; the wording is read from a notice drawn
  // directly. Line breaks become spaces, so that a phrase is found wherever the page wraps it.
  const [text] = await readPdf(await drawNotice(books.companyId, transfer.entry.id));
  const page = text!.replaceAll('\n', ' ');
  for (const part of [
    'Hale & Partners NOTICE OF WITHDRAWAL FROM CLIENT TRUST ACCOUNT',
    'Client: Ann Smith Matter: 2027-0001 — Will',
    `on 2/15/2027, funds were withdrawn from the client trust account "IOLTA"`,
    'Amount withdrawn: $400.00',
    'conduct of the state of NY.',
  ])
    assert.ok(page.includes(part), `${part} in ${page}`);
  // A deposit has no notice, voided or not: drawNotice looks for transfers alone.
  await expectRefusal(
    books.get(`/api/trust/entries/${bounced.entry.id}/notice.pdf`),
    404,
    'Trust transfer entry not found',
  );
});

test('bank, books and clients’ ledgers are proved to agree, and signed off once', async () => {
  const preview = await get(`/api/trust/three-way-rec/preview?trust_account_id=${iolta}&as_of=2027-01-31`);
  assert.deepEqual(preview, {
    ...{ as_of: '2027-01-31', book_balance: 575, subledger_sum: 575 },
    client_balances: [
      { customer_id: ann, customer_name: 'Ann Smith', balance: 500 },
      { customer_id: bob, customer_name: 'Bob Jones', balance: 75 },
    ],
  });
  const run = (bank_statement_balance: unknown, more: object = {}) =>
    books.post('/api/trust/three-way-rec/run', {
      ...{ trust_account_id: iolta, rec_as_of_date: '2027-01-31', bank_statement_balance, outstanding_deposits: 200 },
      ...more,
    });
  await expectRefusal(run(''), 400, 'Enter the bank statement balance');
  // The bank side is 475 + 200 outstanding deposits - 100 outstanding checks = 575, the same as
  // books and ledgers.
  const balanced = (await run(475, { outstanding_checks: 100 })).body;
  assert.deepEqual([balanced.is_balanced, balanced.variance], [true, '0.00']);
  // An adjustment moves the ledgers, not the books: the differences don't cancel each other out.
  const adjustment = { trust_account_id: iolta, customer_id: bob, amount: 50, entry_date: '2027-01-31', memo: 'Found' };
  await send('/api/trust/adjustment', adjustment);
  // Here the bank side is 395 + 200 = 595, the books say 575 and the ledgers 625. The variance of
  // 50.00 is the gap between the lowest and the highest of the three.
  const apart = (await run(395, { variance_explanation: 'Under review' })).body;
  assert.deepEqual([apart.is_balanced, apart.variance, apart.subledger_sum], [false, '50.00', '625.00']);
  const signOff = () => books.post(`/api/trust/three-way-rec/${balanced.id}/signoff`, { notes: 'Seen' });
  // Both sign-offs are sent at once and either may win, so the statuses are sorted before they are
  // compared. The loser gets 404.
  const answers = await Promise.all([signOff(), signOff()]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 404]);
  const history = await get(`/api/trust/three-way-rec?trust_account_id=${iolta}`);
  assert.deepEqual(
    history.map((each: any) => [each.id, each.signoff_notes]),
    [
      [apart.id, null],
      [balanced.id, 'Seen'],
    ],
  );
});
