/*
 * Drives the bank import through its HTTP routes on a test server: it uploads statements built in
 * memory, asks which lines the books already know, imports lines and takes imports back. The tests
 * share the server and one user, but each opens companies of its own through openBooks, whose
 * helpers work on that company's checking account. What is known depends on what was imported
 * before, so the steps within a test must keep their order. Balances are read directly from the
 * database, to show what was really booked and not only what a route reports.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { utils, write } from '@e965/xlsx';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { statementPdf } from '../../../../tools/testing/statement-pdf.ts';
import { query } from '../../../frame/server/database.ts';
import type { ChosenLine, FileLine } from '../../common/files/statements.ts';

const server = await startTestServer();
const owner = await server.register();

type Content = string | Buffer<ArrayBuffer>;

/**
 * Relies on a new company starting with an account named Business Checking and at least one
 * expense account. The helpers it returns are bound to this company, so two calls give two sets of
 * books that can be played against each other.
 */
async function openBooks() {
  const books = await owner.createCompany();
  const accounts = (await books.get('/api/accounts')).body;
  const checking: number = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  const supplies: number = accounts.find((each: any) => each.account_type === 'Expense').id;
  // Plain fields are put into the form before the files, and FormData keeps that order when it is
  // sent. Files are appended, not set, so several can share one field name.
  const send = (path: string, files: [string, string, Content][], fields: Record<string, unknown> = {}) => {
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.set(name, String(value));
    for (const [field, name, content] of files) form.append(field, new Blob([content]), name);
    return books.post(path, form);
  };
  const upload = async (name: string, content: Content) => {
    const { status, body } = await send('/api/bank-import/upload', [['file', name, content]], {
      bankAccount: checking,
    });
    // The server's own error is the assertion's message, so a failed upload says why it was
    // refused.
    assert.equal(status, 200, body.error);
    return body.transactions as FileLine[];
  };
  // Shortens the answer to one word per line, in the order of the lines asked about: 'waits' for a
  // match that is still staged, 'booked' for one already in the ledger, null for a line that is
  // new.
  const knownOf = async (transactions: object[], source?: string) => {
    const statement = { bankAccountId: checking, transactions, source };
    const { body } = await books.post('/api/bank-import/known-lines', statement);
    return body.known.map((known: any) => (known ? (known.isStaged ? 'waits' : 'booked') : null));
  };
  // A line with an offset account is posted at once, and one without it waits for review. `more`
  // carries the extras of a request, such as its source, key or batch name.
  const take = (transactions: object[], more: object = {}) =>
    books.post('/api/bank-import/import-transactions', { bankAccountId: checking, transactions, ...more });
  const balance = async () => {
    const { rows } = await query<{ balance: string }>('SELECT balance FROM accounts WHERE id = $1', [checking]);
    return Number(rows[0]!.balance);
  };
  return { books, checking, supplies, send, upload, knownOf, take, balance };
}

/**
 * Holds two identical coffees on purpose: the same day, amount and name twice in one file are two
 * purchases and must both come in.
 */
const qif = '!Type:Bank\nD1/4/27\nT-4.50\nPCoffee\n^\nD1/4/27\nT-4.50\nPCoffee\n^\nD1/15/27\nT500.00\nPPay\n^';
/**
 * The FITID comes from the position in the list, so it starts at f0 in each file and is unique
 * only within that file.
 */
const ofx = (lines: [string, number, string][]) =>
  `<OFX>${lines.map(([day, amount, name], index) => `<STMTTRN><DTPOSTED>${day}<TRNAMT>${amount}<FITID>f${index}<NAME>${name}</STMTTRN>`).join('')}</OFX>`;

test('the same month as QIF, QBO, XLS and PDF comes in once', async () => {
  const { books, checking, supplies, send, upload, knownOf, take, balance } = await openBooks();
  const [first, second, pay] = (await upload('january.QIF', qif)) as [FileLine, FileLine, FileLine];
  assert.deepEqual(await knownOf([first, second, pay]), [null, null, null]);
  // The upload alone keeps its three lines as an open session, which the import further down
  // closes.
  assert.equal((await books.get('/api/bank-import/session')).body.session.transactions.length, 3);

  // Sent twice, since the first answer was lost. Two are posted, one waits.
  const chosen: ChosenLine[] = [{ ...first, offsetAccountId: supplies }, { ...second, offsetAccountId: supplies }, pay];
  const request = { request_key: 'sent-twice', source: 'qif', batch_name: 'january.QIF' };
  const { body: imported } = await take(chosen, request);
  assert.deepEqual([imported.imported, imported.staged, imported.errors], [2, 1, []]);
  // The repeated request key brings back the first answer instead of a second import. The balance
  // proves it: two coffees of -4.50 make -9, four would make -18, and the pay of 500 is still
  // waiting.
  assert.deepEqual((await take(chosen, request)).body, imported);
  assert.equal(await balance(), -9);
  assert.equal((await books.get('/api/bank-import/session')).body.session, null);

  const qbo = await upload(
    'january.qbo',
    ofx([
      ['20270105', -4.5, 'CAFE 17'],
      ['20270105', -4.5, 'CAFE 17'],
      ['20270105', -4.5, 'CAFE 17'],
      ['20270115', 500, 'PAYROLL'],
    ]),
  );
  // The bank dates the coffees a day later here and names them differently, yet they match. Each
  // known line serves only one match, so with two coffees in the books the third is new.
  assert.deepEqual(await knownOf(qbo), ['booked', 'booked', null, 'waits']);
  const sheet = utils.aoa_to_sheet([
    ['Date', 'Description', 'Amount'],
    [new Date(Date.UTC(2027, 0, 4)), 'Coffee', -4.5],
    [new Date(Date.UTC(2027, 0, 15)), 'Pay', 500],
  ]);
  const xls = write({ Sheets: { January: sheet }, SheetNames: ['January'] }, { type: 'buffer', bookType: 'biff8' });
  // The sheet has a single coffee, which finds one of the two booked ones; the other staying
  // unmatched does no harm.
  assert.deepEqual(await knownOf(await upload('january.xls', xls)), ['booked', 'waits']);
  const pdf = await statementPdf([
    ['01/01/2027 through 01/31/2027'],
    ['WITHDRAWALS'],
    ['01/04', 60, 'Coffee', 200, '4.50'],
  ]);
  // The PDF prints 4.50 without a sign, and the heading WITHDRAWALS makes it money out, as the
  // match with -4.50 shows. The day 01/04 has no year of its own. The second file is no PDF at all
  // and must fail alone, without spoiling the first one's result.
  const { body: read } = await send(
    '/api/bank-import/parse-pdf',
    [
      ['pdfFiles', 'january.pdf', Buffer.from(pdf)],
      ['pdfFiles', 'letter.pdf', 'Dear bank'],
    ],
    { bankAccount: checking },
  );
  assert.deepEqual(await knownOf(read.results[0].transactions), ['booked']);
  assert.match(read.results[1].error, /^Could not read the PDF/);
});

/** The March of a card as its bank offers it: on paper, for spreadsheets, and for accounting programs. */
const march = {
  'march.pdf': () =>
    statementPdf([
      ['Statement closing date 03/28/2027'],
      ['Minimum Payment Due', 300, '$25.00'],
      ['Previous Balance', 300, '$500.00'],
      ['New Balance', 300, '$215.00'],
      ['03/05', 60, 'AUTOPAY PAYMENT', 300, '-$500.00'],
      ['03/07', 60, 'TOTAL WINE & MORE', 300, '$80.00'],
      ['03/08', 60, 'NEW BALANCE PORTLAND', 300, '$120.00'],
      ['03/09', 60, 'COFFEE', 300, '$12.50'],
      ['03/09', 60, 'COFFEE', 300, '$12.50'],
      ['03/12', 60, 'TOTAL WINE & MORE REFUND', 300, '-$10.00'],
    ]),
  'march.csv': async () =>
    `Date,Description,Amount
3/5/27,Autopay payment,-500.00
3/7/27,Total Wine & More,80.00
3/8/27,New Balance Portland,120.00
3/9/27,Coffee,12.50
3/9/27,Coffee,12.50
3/12/27,Total Wine refund,-10.00`,
  'march.qfx': async () =>
    ofx([
      ['20270305', 500, 'AUTOPAY PAYMENT'],
      ['20270307', -80, 'TOTAL WINE'],
      ['20270308', -120, 'NEW BALANCE'],
      ['20270309', -12.5, 'COFFEE 17'],
      ['20270309', -12.5, 'COFFEE 17'],
      ['20270312', 10, 'TOTAL WINE'],
    ]),
};

test('the same card as PDF, CSV and QFX is there once, with the signs of its lines', async () => {
  const names = Object.keys(march) as (keyof typeof march)[];
  // Every format takes a turn at being first, each time in new books, because a match must hold in
  // both directions.
  for (const first of names) {
    const { books, send } = await openBooks();
    const card = (await books.post('/api/accounts', { accountName: 'Harbour Card', accountType: 'Credit Card' })).body
      .id;
    for (const name of [first, ...names.filter((other) => other !== first)]) {
      const isPdf = name === 'march.pdf';
      const file: [string, string, Content] = [isPdf ? 'pdfFiles' : 'file', name, (await march[name]()) as Content];
      const { body } = await send(`/api/bank-import/${isPdf ? 'parse-pdf' : 'upload'}`, [file], { bankAccount: card });
      const transactions: FileLine[] = isPdf ? body.results[0].transactions : body.transactions;
      const source = { 'march.pdf': 'pdf', 'march.csv': 'csv', 'march.qfx': 'ofx' }[name];
      const statement = { bankAccountId: card, transactions, source };
      const { known } = (await books.post('/api/bank-import/known-lines', statement)).body;
      const fresh = transactions.filter((_, index) => !known[index]);
      // The first file must bring in all six lines, and the other two none. A line that was
      // misread or had its sign turned would show up here as fresh.
      assert.equal(fresh.length, name === first ? 6 : 0, `${name} after ${first}`);
      // Only the first file is imported, so both others are compared with its lines alone.
      if (name === first)
        await books.post('/api/bank-import/import-transactions', { ...statement, transactions: fresh });
    }
    const { transactions: waiting } = (await books.get('/api/transaction-matching/pending')).body;
    // Sorting the texts makes the check independent of the order in which the route lists the
    // lines. Whichever file came first, purchases end up negative and the payment and the refund
    // positive.
    const amounts = waiting.map((line: any) => `${line.source_date} ${line.source_amount}`).sort();
    assert.deepEqual(amounts, [
      '2027-03-05 500.00',
      '2027-03-07 -80.00',
      '2027-03-08 -120.00',
      '2027-03-09 -12.50',
      '2027-03-09 -12.50',
      '2027-03-12 10.00',
    ]);
  }
});

// Lines from the same kind of source must agree on the day, or a daily fee would hide the next
// day's. Between different kinds the day may shift, since banks date the same line differently.
test('a fee of each day is new on the next statement, and known on one that overlaps', async () => {
  const { supplies, knownOf, take } = await openBooks();
  const fee = (date: string) => ({ date, description: 'Card fee', amount: -2.5 });
  const january = [{ ...fee('2027-01-30'), offsetAccountId: supplies }, fee('2027-01-31')];
  await take(january, { source: 'csv' });
  const february = [fee('2027-02-01'), fee('2027-02-02')];
  assert.deepEqual(await knownOf(february, 'csv'), [null, null]);
  assert.deepEqual(await knownOf([...january, ...february], 'csv'), ['booked', 'waits', null, null]);
  // Asked as a PDF, the fee of 01-31 takes the waiting line of its own day. The fee of 02-01 then
  // takes the one that is left, booked on 01-30, two days away.
  assert.deepEqual(await knownOf([fee('2027-01-31'), fee('2027-02-01')], 'pdf'), ['waits', 'booked']);
});

test('a line that the books refuse is named, and the others are taken', async () => {
  const { books, supplies, take, balance } = await openBooks();
  const stranger = await openBooks();
  const line = { date: '2027-01-04', description: 'Coffee', amount: -4.5, offsetAccountId: supplies };
  // The first and the last line are good, the last with its amount as text. Between them stand a
  // date without a year, an offset account of another company and a vendor that does not exist,
  // and each error carries the index of its line.
  const { body } = await take([
    line,
    { ...line, date: '1/5' },
    { ...line, offsetAccountId: stranger.supplies },
    { ...line, vendorId: 999_999 },
    { ...line, amount: '250.00' },
  ]);
  assert.equal(body.imported, 2);
  assert.deepEqual(
    body.errors.map((error: any) => error.index),
    [1, 2, 3],
  );
  // The two accepted lines give -4.50 + 250.00 = 245.50, so the refused ones have left nothing
  // behind in the balance.
  assert.equal(await balance(), 245.5);
  // A foreign offset account costs only its own line, but a foreign bank account refuses the whole
  // request.
  const foreign = { bankAccountId: stranger.checking, transactions: [line] };
  assert.equal((await books.post('/api/bank-import/import-transactions', foreign)).status, 404);
});

test('an import is taken back as a whole, unless a part of it is reconciled', async () => {
  const { books, supplies, take, balance } = await openBooks();
  const line = { date: '2027-01-04', description: 'Coffee', amount: -4.5 };
  // One line is booked and the other waits, so the history must list them as 1 and 1 and taking
  // the import back has to reach both.
  const { batchId } = (await take([{ ...line, offsetAccountId: supplies }, line], { batch_name: 'january.csv' })).body;
  const history = async () => (await books.get('/api/bank-import/history')).body.history;
  const [listed] = await history();
  assert.deepEqual(
    [listed.id, listed.batch_name, listed.transactions_count, listed.waiting_count],
    [batchId, 'january.csv', 1, 1],
  );
  const stranger = await openBooks();
  assert.equal((await stranger.books.post(`/api/rollback-import/${batchId}`, {})).status, 404);

  // Writes the state directly into the company's entries. With 2 the rollback is refused, and with
  // 0 it goes through.
  const mark = (state: number) =>
    query('UPDATE transaction_entries SET is_reconciled = $1 WHERE company_id = $2', [state, books.companyId]);
  await mark(2);
  const refused = await books.post(`/api/rollback-import/${batchId}`, {});
  assert.equal(refused.status, 400);
  assert.match(refused.body.message, /^1 of its 1 transactions is reconciled/);
  await mark(0);
  const { body } = await books.post(`/api/rollback-import/${batchId}`, {});
  // The 2 counts the booked line and the waiting one together. The refusal before must have
  // changed nothing, or fewer would be left to delete.
  assert.deepEqual([body.success, body.results.transactions.deleted], [true, 2]);
  assert.equal(await balance(), 0);
  assert.deepEqual(await history(), []);
});

test('an import whose lines were accepted says that they stay, and stays itself', async () => {
  const { books, supplies, take, balance } = await openBooks();
  // Neither line has an offset account, so both wait, one of -4.50 and one of -9.
  const lines = [4.5, 9].map((amount) => ({ date: '2027-01-04', description: 'Coffee', amount: -amount }));
  const { batchId } = (await take(lines, { batch_name: 'january.csv' })).body;
  // Whichever line the route lists first is accepted, which is why the balance at the end is
  // compared with that line's amount and not with a fixed number.
  const [accepted] = (await books.get('/api/transaction-matching/pending')).body.transactions;
  await books.patch(`/api/transaction-matching/pending/${accepted.id}`, { assigned_account_id: supplies });
  const confirmed = { pending_transaction_ids: [accepted.id], action: 'accept' };
  assert.equal((await books.post('/api/transaction-matching/confirm', confirmed)).status, 200);
  const rollBack = async () => {
    const { success, results, kept } = (await books.post(`/api/rollback-import/${batchId}`, {})).body;
    return [success, results.transactions.deleted, kept];
  };
  // The first rollback deletes the line still waiting and keeps the accepted one. The second finds
  // nothing more to delete but still succeeds and reports the same one as kept.
  assert.deepEqual(
    [await rollBack(), await rollBack()],
    [
      [true, 1, 1],
      [true, 0, 1],
    ],
  );
  const [listed] = (await books.get('/api/bank-import/history')).body.history;
  assert.deepEqual([listed.id, listed.transactions_count, listed.waiting_count], [batchId, 1, 0]);
  assert.equal(await balance(), Number(accepted.source_amount));
});

test('files that a route does not take are refused in its own words', async () => {
  const { send } = await openBooks();
  // Joins status and message into one text, so that each check covers both.
  const refusal = async (path: string, files: [string, string, Content][]) => {
    const { status, body } = await send(`/api/bank-import/${path}`, files);
    return `${status} ${body.error}`;
  };
  // The name decides here: .ofx is refused although the same kind of content is taken under .qbo
  // and .qfx.
  assert.match(await refusal('upload', [['file', 'january.ofx', ofx([])]]), /^400 Invalid file type\. Supported: CSV/);
  assert.equal(
    await refusal('upload', [['file', 'january.qfx', ' ']]),
    '400 Failed to parse QFX file: Failed to parse QBO file: Invalid QBO file: File is empty',
  );
  assert.equal(
    await refusal('parse-pdf', [['statement', 'a.pdf', '']]),
    "400 Unexpected field name. Expected 'pdfFiles', got 'statement'",
  );
  // Eleven files are one more than the limit. They are not readable PDFs either, so the answer
  // shows that the number is checked before the contents, and that the request fails as a whole.
  const eleven = Array.from(
    { length: 11 },
    (_, index) => ['pdfFiles', `${index}.pdf`, ' '] as [string, string, string],
  );
  assert.equal(await refusal('parse-pdf', eleven), '400 Too many files. Maximum is 10 files at once.');
  // One byte over 50 MB, the smallest size that must be refused; the content is nothing but zeros.
  assert.equal(
    await refusal('parse-pdf', [['pdfFiles', 'a.pdf', Buffer.alloc(50 * 1024 ** 2 + 1)]]),
    '400 File too large. Maximum size is 50MB per file.',
  );
});
