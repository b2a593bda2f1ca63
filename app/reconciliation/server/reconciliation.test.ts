/*
 * Plays whole reconciliations through the routes of a running test server: entries are posted, a
 * session is started, lines are ticked, and the session is completed or taken back. Each test
 * opens a company of its own, so that they can share the server and still expect exact balances.
 * The helpers hand on what the next step needs: the lines just read supply the ids to tick, and
 * the session number goes into the batch id. After a step the tests mostly compare the account
 * summary or the state of the lines, and in places the journal's balances, which reconciling must
 * not move.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';
import { statementPdf } from '../../../tools/testing/statement-pdf.ts';
import { exportCompanyData } from '../../backup/server/company/company-export.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import type { OpenLine } from '../common/sessions.ts';

const server = await startTestServer();

/**
 * The entries are posted directly through the ledger and not by a route, so a failure in these
 * tests points at reconciliation sooner than at the entry form.
 */
async function openCompany() {
  const session = await (await server.register()).createCompany();
  const { companyId, accounts } = await openBooks(session.companyId);
  /** Money into the account, or out of it. */
  const post = async (account: number, day: string, amount: number, other = accounts.Sales) => {
    // Both columns take amounts without sign, so the sign picks the sides: -40.4 on Checking
    // debits Sales and credits Checking with 40.4 each.
    const [debited, credited] = amount > 0 ? [account, other] : [other, account];
    const lines = [
      { account_id: debited, debit: Math.abs(amount) },
      { account_id: credited, credit: Math.abs(amount) },
    ];
    // This is the id of the entry, as voiding needs it. The ids for ticking belong to its lines
    // and come from the route for open lines.
    return (await createTransaction(companyId, null, { transaction_date: day }, lines)).id;
  };
  return { session, companyId, accounts, post };
}

/**
 * Newest first, and among lines of one day the last posted first. The tests rely on this order
 * when they pick lines by position.
 */
const linesOf = async (session: CompanySession, accountId: number): Promise<OpenLine[]> =>
  (await session.get(`/api/bank-accounts/${accountId}/unreconciled-transactions`)).body;
/**
 * Shortens a line to its signed amount and its state: 0 open, 1 ticked, 2 reconciled.
 */
const states = (lines: OpenLine[]) => lines.map((line) => [Number(line.net_amount), line.is_reconciled]);

async function start(session: CompanySession, accountId: number, statementDate: string, statementBalance: number) {
  const { status, body } = await session.post('/api/reconciliation/start', {
    accountId,
    statementDate,
    statementBalance,
  });
  // Checked here so that a refused start fails with the server's answer and not later on an
  // undefined session number.
  assert.equal(status, 200, JSON.stringify(body));
  return body.sessionId as number;
}

/**
 * The session is named only inside the batch id. The answer is returned unchecked, because some
 * tests expect a refusal.
 */
const tick = (session: CompanySession, sessionId: number, lines: OpenLine[], isReconciled = true) =>
  session.post('/api/reconciliation/mark-transactions', {
    transactionEntryIds: lines.map((line) => line.id),
    isReconciled,
    reconciliationBatchId: `session_${sessionId}_${Date.now()}`,
  });

/**
 * In this order: balance in the books, reconciled balance, number of open lines, date of the last
 * statement. The amounts stay decimal text, as the server sends them.
 */
const summary = async (session: CompanySession, accountId: number) => {
  const { body } = await session.get('/api/bank-accounts');
  const account = body.find((each: any) => each.id === accountId);
  return [account.balance, account.reconciled_balance, account.unreconciled_count, account.last_reconciled_date];
};

test('two statements are proved, and taken back from the newest to the first', async () => {
  const { session, accounts, post, companyId } = await openCompany();
  const { Checking } = accounts;
  await post(Checking, '2027-01-10', 500);
  await post(Checking, '2027-01-20', -40.4);
  await post(Checking, '2027-02-03', 100);

  const first = await start(session, Checking, '2027-01-31', 459.6);
  // Leaves out the first line, the 100 of February, and keeps -40.4 and 500, which come to the
  // 459.6 of the statement.
  const january = (await linesOf(session, Checking)).slice(1);
  assert.equal((await tick(session, first, january)).body.updated, 2);
  const complete = (sessionId: number, more = {}) =>
    session.post('/api/reconciliation/complete', { sessionId, accountId: Checking, ...more });
  const { body: proved } = await complete(first, { notes: 'January', mustBalance: true });
  assert.deepEqual(proved, {
    sessionId: first,
    accountId: Checking,
    statementDate: '2027-01-31',
    transactionsReconciled: 2,
    clearedBalance: 459.6,
    difference: 0,
    isBalanced: true,
  });
  // The books hold 559.60, but the 100 of February is still open, which leaves 459.60 as
  // reconciled.
  assert.deepEqual(await summary(session, Checking), ['559.60', '459.60', 1, '2027-01-31']);
  // A completed session is no longer open, so completing it again finds nothing.
  assert.equal((await complete(first)).status, 404);

  const second = await start(session, Checking, '2027-02-28', 560);
  await tick(session, second, await linesOf(session, Checking));
  const refused = await complete(second, { mustBalance: true });
  // The lines come to 559.6 against a statement of 560. With mustBalance the missing 0.4 is a
  // conflict, and the answer names it.
  assert.deepEqual([refused.status, refused.body.difference], [409, 0.4]);
  // The refusal has undone no work: the line is still ticked, and the session can be completed
  // without mustBalance next.
  assert.deepEqual(states(await linesOf(session, Checking)), [[100, 1]]);
  assert.deepEqual((await complete(second)).body.isBalanced, false);

  // What the first statement has proved is changed after the second one.
  const changes = async () => {
    const { changed } = (await session.get(`/api/bank-accounts/${Checking}/changed-lines`)).body;
    return changed && [changed.statement_date, changed.amount, changed.lines.map((line: OpenLine) => line.id)];
  };
  // The statement that was off by 0.4 doesn't count as a change, because the comparison is with
  // what the lines came to at completion, 559.60, and not with the 560 on paper.
  assert.equal(await changes(), null);
  // The newer of the two January lines, the payment of 40.4.
  const spent = january[0]!;
  const change = async (amount: number) => {
    const path = `/api/transactions/${spent.transaction_id}`;
    const { entries } = (await session.get(path)).body;
    // Sending the line ids back makes this a change of the same lines, so the reconciled one keeps
    // its mark. A side that is 0 stays 0, and only the filled side gets the new amount.
    const changed = entries.map((line: any) => ({
      id: line.id,
      accountId: line.account_id,
      debitAmount: Number(line.debit) && amount,
      creditAmount: Number(line.credit) && amount,
    }));
    const answer = await session.put(path, { transactionDate: spent.transaction_date, entries: changed });
    assert.equal(answer.status, 200, answer.body.error);
  };
  await change(41.4);
  // A payment of 41.4 instead of 40.4 brings the books to 558.60, 1.00 below what was proved. The
  // date is that of the latest statement, although the line belongs to the one before.
  assert.deepEqual(await changes(), ['2027-02-28', '-1.00', [spent.id]]);
  await change(40.4);
  // The entry has been touched since, but the sum is right again, and the sum decides.
  assert.equal(await changes(), null);

  const { body: history } = await session.get('/api/reconciliation-history');
  // Reconciled amounts are signed sums: 500 less 40.4 gives 459.60.
  assert.deepEqual(
    history.map((row: any) => [
      row.id,
      row.account_name,
      row.transactions_reconciled,
      row.reconciled_amount,
      row.notes,
    ]),
    [
      [second, 'Checking', 1, '100.00', null],
      [first, 'Checking', 2, '459.60', 'January'],
    ],
  );

  // An open session has proved nothing, so it doesn't date the account when the others go.
  const open = await start(session, Checking, '2027-03-31', 1);
  const { body: undone } = await session.post('/api/reconciliation/rollback', { sessionId: second });
  assert.equal(undone.affectedTransactions, 1);
  // The date falls back to January and not to the open session of March. The balance in the books
  // hasn't moved, and the 100 is open again.
  assert.deepEqual(await summary(session, Checking), ['559.60', '459.60', 1, '2027-01-31']);
  // The route for the account takes back its latest session, open or not. Without this step it
  // would pick the one of March and leave January reconciled.
  await session.delete(`/api/reconciliation/sessions/${open}`);
  const { body: last } = await session.post(`/api/bank-accounts/${Checking}/rollback-reconciliation`);
  assert.deepEqual([last.sessionId, last.transactionsUnreconciled], [first, 2]);
  // With no completed session left, all three lines are open and the account has no date.
  assert.deepEqual(await summary(session, Checking), ['559.60', '0.00', 3, null]);
  assert.equal((await session.post(`/api/bank-accounts/${Checking}/rollback-reconciliation`)).status, 404);
  // After two completions and two rollbacks the journal has the balances it would have had without
  // them.
  assert.deepEqual(await readBalances(companyId), { Checking: 559.6, Sales: 559.6 });
});

test('a session marks only its own open lines, and none once it is closed', async () => {
  const { session, accounts, post } = await openCompany();
  for (const amount of [10, 20, 30]) await post(accounts.Checking, '2027-01-05', amount);
  await post(accounts.Savings, '2027-01-05', 40);
  // All three share a date, so the one posted last comes first.
  const [thirty, twenty, ten] = (await linesOf(session, accounts.Checking)) as [OpenLine, OpenLine, OpenLine];
  const savings = await linesOf(session, accounts.Savings);

  const sessionId = await start(session, accounts.Checking, '2027-01-31', 10);
  await session.post(`/api/transaction-entries/${ten.id}/reconciliation-status`, { status: 2 });
  // Four lines are sent and one is ticked: ten is already reconciled, and the line of Savings
  // isn't on the session's account.
  assert.equal((await tick(session, sessionId, [ten, twenty, ...savings])).body.updated, 1);
  assert.deepEqual(states(await linesOf(session, accounts.Savings)), [[40, 0]]);

  // Whoever starts again begins with nothing ticked.
  const other = await start(session, accounts.Checking, '2027-01-31', 30);
  // The tick on twenty was set in the first session and is gone. Ten doesn't show because
  // reconciled lines are left out.
  assert.deepEqual(states(await linesOf(session, accounts.Checking)), [
    [30, 0],
    [20, 0],
  ]);
  assert.equal((await session.get(`/api/reconciliation/incomplete/${accounts.Checking}`)).body.id, other);
  await tick(session, other, [twenty]);
  // The number of a session may begin with that of another.
  await query('UPDATE transaction_entries SET reconciliation_batch_id = $1 WHERE id = $2', [
    `session_${other}7_1`,
    thirty.id,
  ]);
  await session.delete(`/api/reconciliation/sessions/${other}`);
  const { rows } = await query(
    'SELECT reconciliation_batch_id AS batch FROM transaction_entries WHERE id = ANY ($1) ORDER BY id',
    [[twenty.id, thirty.id]],
  );
  // Only the line of the deleted session has lost its batch. The rows come by id, so twenty is
  // first.
  assert.deepEqual(rows, [{ batch: null }, { batch: `session_${other}7_1` }]);
  // Once its session is deleted, a batch id with that number is refused, and the line stays open.
  assert.equal((await tick(session, other, [twenty])).status, 409);
  assert.deepEqual(states(await linesOf(session, accounts.Checking)).at(-1), [20, 0]);
});

test('a charge and interest count in the session at once, on a bank account and on a card', async () => {
  const { session, accounts, post, companyId } = await openCompany();
  // A purchase credits the card. What is owed is below zero here, hence the statement of -525: 500
  // spent and a fee of 25.
  await post(accounts.Card, '2027-01-15', -500, accounts.Travel);
  const sessionId = await start(session, accounts.Card, '2027-01-31', -525);
  await tick(session, sessionId, await linesOf(session, accounts.Card));
  const adjustment = {
    sessionId,
    bankAccountId: accounts.Card,
    adjustmentType: 'fee',
    transactionDate: '2027-01-31',
    amount: 25,
    description: 'Annual fee',
    offsetAccountId: String(accounts.Rent),
    request_key: 'annual-fee-2027',
  };
  const record = (changes = {}) => session.post('/api/reconciliation/adjustment', { ...adjustment, ...changes });
  // A second click, or a lost answer.
  for (const _ of [1, 2]) assert.equal((await record()).status, 200);
  assert.deepEqual(states(await linesOf(session, accounts.Card)), [
    [-25, 1],
    [-500, 1],
  ]);

  // Each entry spoils one field of a valid request. The first five fail on the body alone and give
  // 400; the last two name an account that isn't the session's and one that doesn't exist, and
  // give 404.
  const refusals = [
    { amount: 0 },
    { amount: -3 },
    { adjustmentType: 'toString' },
    { transactionDate: '' },
    { offsetAccountId: accounts.Card },
    { bankAccountId: accounts.Checking },
    { offsetAccountId: 999_999 },
  ];
  // Without the key every request is judged by its own content and can't be taken for a repeat of
  // the fee that went through.
  const answers = await Promise.all(refusals.map((change) => record({ ...change, request_key: undefined })));
  assert.deepEqual(
    answers.map((answer) => answer.status),
    [400, 400, 400, 400, 400, 404, 404],
  );
  // The lock date is the very day of the adjustment, which shows that the day itself is closed and
  // not only those before it.
  await query("UPDATE companies SET lock_date = '2027-01-31' WHERE id = $1", [companyId]);
  const locked = await record({ request_key: undefined });
  assert.deepEqual([locked.status, /lock date/.test(locked.body.error)], [403, true]);

  const body = { sessionId, accountId: accounts.Card, mustBalance: true };
  // -500 and -25 make the -525 of the statement. A fee posted twice would give -550 and be refused
  // as unbalanced.
  assert.deepEqual((await session.post('/api/reconciliation/complete', body)).body.clearedBalance, -525);
  assert.deepEqual(await readBalances(companyId), { Card: 525, Rent: 25, Travel: 500 });
});

test('a voided entry waits for no statement, unless one of its lines was ticked', async () => {
  const { session, accounts, post } = await openCompany();
  const { Checking } = accounts;
  const wrong = await post(Checking, '2027-01-05', 70);
  await post(Checking, '2027-01-06', 30);
  await session.post(`/api/transactions/${wrong}/void`);
  // The entry of 70 and its reversal of -70 cancel out while neither is ticked, so just the 30
  // waits.
  assert.deepEqual(states(await linesOf(session, Checking)), [[30, 0]]);
  assert.deepEqual(await summary(session, Checking), ['30.00', '0.00', 1, null]);
  // Reconciles the voided entry but not its reversal. From then on the pair no longer counts as
  // cancelled, and the reversal has to be shown.
  await session.post(`/api/transactions/${wrong}/reconciliation-status`, { status: 2 });
  assert.deepEqual(states(await linesOf(session, Checking)), [
    [30, 0],
    [-70, 0],
  ]);
  // The open lines are 30 and -70, together -40. The balance of 30 less -40 leaves 70 as
  // reconciled, which is the voided line.
  assert.deepEqual(await summary(session, Checking), ['30.00', '70.00', 2, null]);
});

test('an account is reset with its sessions; another company reaches nothing', async () => {
  const { session, accounts, post } = await openCompany();
  const { Checking } = accounts;
  await post(Checking, '2027-01-05', 70);
  await post(Checking, '2027-01-06', 30);
  const sessionId = await start(session, Checking, '2027-01-31', 70);
  const [, seventy] = await linesOf(session, Checking);
  await tick(session, sessionId, [seventy!]);
  await session.post('/api/reconciliation/complete', { sessionId, accountId: Checking });
  // Left open on purpose, so that the full reset below has one completed and one open session to
  // delete.
  await start(session, Checking, '2027-02-28', 100);

  const stranger = await (await server.register()).createCompany();
  const path = `/api/bank-accounts/${Checking}`;
  // A stranger gets an ordinary answer with zeros and no error, so the counts and the owner's
  // summary further down are what prove that nothing was touched.
  assert.deepEqual((await stranger.post(`${path}/reset-reconciliation-full`)).body, {
    message: 'All reconciliation data reset successfully',
    accountId: Checking,
    transactionsReset: 0,
    sessionsDeleted: 0,
  });
  const foreign = { accountId: Checking, statementDate: '2027-01-31', statementBalance: 0 };
  assert.equal((await stranger.post('/api/reconciliation/start', foreign)).status, 404);
  assert.deepEqual((await stranger.get(`${path}/unreconciled-transactions`)).body, []);
  assert.deepEqual(await summary(session, Checking), ['100.00', '70.00', 1, '2027-01-31']);

  // Both lines of the account are counted, although only the 70 was reconciled.
  assert.equal((await session.post(`${path}/reset-reconciliation`)).body.entriesUpdated, 2);
  // The marks are gone but the sessions aren't, so the account keeps its date. The reconciled
  // balance is worked out from the lines and drops to 0.00 at once.
  assert.deepEqual(await summary(session, Checking), ['100.00', '0.00', 2, '2027-01-31']);
  const { body } = await session.post(`${path}/reset-reconciliation-full`);
  assert.deepEqual([body.transactionsReset, body.sessionsDeleted], [2, 2]);
  // The full reset differs from the one before in that the date is gone too.
  assert.deepEqual(await summary(session, Checking), ['100.00', '0.00', 2, null]);
  assert.equal((await session.get(`/api/reconciliation/incomplete/${Checking}`)).body, null);
});

test('the notes of the start stay; a start that comes twice begins one session', async () => {
  const { session, accounts } = await openCompany();
  const body = {
    accountId: accounts.Checking,
    statementDate: '2027-01-31',
    statementBalance: 0,
    notes: 'Paper statement',
    request_key: 'start-of-january',
  };
  // Sent side by side, so the second may arrive before the first has been answered. Both must
  // still get the same session.
  const answers = await Promise.all([1, 2].map(() => session.post('/api/reconciliation/start', body)));
  assert.equal(answers[0]!.body.sessionId, answers[1]!.body.sessionId);
  const { sessionId } = answers[0]!.body;
  const path = `/api/reconciliation/sessions/${sessionId}`;
  assert.equal((await session.put(path, { statementDate: '2027-02-01', statementBalance: '0.00' })).status, 200);
  await session.post('/api/reconciliation/complete', { sessionId, accountId: accounts.Checking });
  const { body: stored } = await session.get(`/api/reconciliation-sessions/${sessionId}`);
  // The completion sent no notes and must not blank those of the start. The statement date is the
  // one from the change in between.
  assert.deepEqual(
    [stored.notes, stored.statement_date, stored.session_date, stored.account_name],
    ['Paper statement', '2027-02-01', todayLocal(), 'Checking'],
  );
  // The same path worked while the session was open. After completion it can't be changed any
  // more.
  assert.equal((await session.put(path, { statementDate: '2027-02-01', statementBalance: 5 })).status, 404);
  const { status } = await session.post('/api/reconciliation/start', {
    ...body,
    statementDate: '',
    request_key: undefined,
  });
  assert.equal(status, 400);
});

test('in books that have moved a session still knows its lines', async () => {
  const folder = makeTestFolder();
  releaseAfterTests(() => rmSync(folder, { recursive: true }));
  const { session, companyId, accounts, post } = await openCompany();
  const { Checking } = accounts;
  await post(Checking, '2027-01-05', 70);
  const sessionId = await start(session, Checking, '2027-01-31', 70);
  await tick(session, sessionId, await linesOf(session, Checking));
  await session.post('/api/reconciliation/complete', { sessionId, accountId: Checking });

  // The books leave through an export file and enter a second company of the same user, so
  // original and copy stand side by side in one database.
  const { file_path } = await exportCompanyData(companyId, session.userId, join(folder, 'books.json'));
  const copy = await session.createCompany();
  const backupData = JSON.parse(readFileSync(file_path, 'utf8'));
  const { status } = await copy.post(`/api/companies/${copy.companyId}/backup/import-data`, { backupData });
  assert.equal(status, 200);
  const [moved] = (await copy.get('/api/reconciliation-history')).body;
  // The session has a new number in the copy, and its line is found by that number. A line that
  // still carried the old one would make this count 0.
  assert.deepEqual([moved.transactions_reconciled, moved.id === sessionId], [1, false]);
  const { body } = await copy.post('/api/reconciliation/rollback', { sessionId: moved.id });
  assert.equal(body.affectedTransactions, 1);
  // The rollback in the copy has opened the copy's line alone; the original session still has its
  // own.
  assert.equal((await session.get('/api/reconciliation-history')).body[0].transactions_reconciled, 1);
});

test('a statement of two accounts proposes the balance of the one that goes on from what is reconciled', async () => {
  const { session, accounts, post } = await openCompany();
  const { Savings, Checking } = accounts;
  await post(Savings, '2026-11-30', 50);
  const sessionId = await start(session, Savings, '2026-11-30', 50);
  await tick(session, sessionId, await linesOf(session, Savings));
  await session.post('/api/reconciliation/complete', { sessionId, accountId: Savings });
  // The document holds two accounts with different beginning balances, 1,000 for checking and 50
  // for savings, and one transfer that appears in both with opposite signs.
  const pdf = await statementPdf([
    ['December 1, 2026 through December 31, 2026'],
    ['CHECKING', 200, 'Account Number: 000123451111'],
    ['Beginning Balance', 300, '$1,000.00'],
    ['Ending Balance', 300, '$700.00'],
    ['12/20', 60, 'Transfer to savings', 300, '-300.00', 400, '700.00'],
    ['SAVINGS', 200, 'Account Number: 000123452222'],
    ['Beginning Balance', 300, '$50.00'],
    ['Ending Balance', 300, '$350.00'],
    ['12/20', 60, 'Transfer from checking', 300, '300.00', 400, '350.00'],
  ]);
  const read = async (accountId: number) => {
    const form = new FormData();
    form.set('accountId', String(accountId));
    form.set('pdfFiles', new Blob([new Uint8Array(pdf)]), 'december.pdf');
    const { body } = await session.post('/api/reconciliation/parse-statement', form);
    return [body.statementDate, body.endingBalance, body.transactions.map((line: any) => line.amount)];
  };
  // Savings has 50 reconciled, which is the beginning balance of the second account, so its ending
  // balance and its lines alone are proposed.
  assert.deepEqual(await read(Savings), ['2026-12-31', 350, [300]]);
  // Nothing is reconciled on Checking, and 0 fits neither beginning balance. No ending balance is
  // proposed then, and the lines of both accounts are returned.
  assert.deepEqual(await read(Checking), ['2026-12-31', null, [-300, 300]]);
});
