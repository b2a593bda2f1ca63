/*
 * Checks through the database that bank lines staged repeatedly, by several sources or at the same
 * moment, are kept once per source, and that a second source's copy is marked as duplicate. Most
 * tests call the staging functions directly, each call in its own transaction, then read the table
 * back as short strings and compare these in order. The last one goes through the HTTP route for
 * statements instead. Server and user are shared, while each test creates a company of its own, so
 * their lists don't mix.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import type { BankLine } from '../../common/bank-lines.ts';
import { giveLedgerAccount } from './ledger-accounts.ts';
import { removeWaitingLines, withdrawLines } from './remove-lines.ts';
import { type LineSource, stageBankLines } from './stage-lines.ts';

const server = await startTestServer();
const owner = await server.register();

/** A company with a checking account and what it has staged, as 'day amount text (stage)'. */
async function openAccount() {
  const { companyId, get } = await owner.createCompany();
  const accounts = (await get('/api/accounts')).body;
  const ledgerAccountId: number = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  // The caller's fields are spread last and win over the defaults, so a ledgerAccountId of null
  // stays null, as for an account that isn't mapped yet. Each call commits before it resolves, so
  // the next one finds its lines.
  const stage = (source: Partial<LineSource>, lines: BankLine[]) =>
    transaction((client) => stageBankLines(client, companyId, { type: 'csv', ledgerAccountId, ...source }, lines));
  const staged = async () => {
    const { rows } = await query<{ line: string }>(
      `SELECT concat_ws(' ', to_char(source_date, 'MM-DD'), source_amount, source_description) ||
         CASE match_stage WHEN 'needs_review' THEN '' ELSE ' (' || match_stage || ')' END AS line
       FROM pending_transactions WHERE company_id = $1 ORDER BY source_date, id`,
      [companyId],
    );
    return rows.map((row) => row.line);
  };
  return { companyId, ledgerAccountId, stage, staged };
}

const line = (date: string, cents: number, description: string, lineId?: string): BankLine => ({
  date: `2027-${date}`,
  cents,
  description,
  lineId,
});
/**
 * Has no id, so two calls for one day give lines with the same key, like two equal purchases in a
 * statement.
 */
const coffee = (date: string) => line(date, -450, 'Coffee');

test('statements that overlap bring each line once, and equal lines as often as they happened', async () => {
  const { stage, staged } = await openAccount();
  const { stagedCount, duplicateCount } = await stage({}, [
    coffee('01-04'),
    coffee('01-04'),
    line('01-05', 90_000, 'Rent'),
  ]);
  assert.deepEqual([stagedCount, duplicateCount], [3, 0]);
  // Two coffees are staged, so of these three the first two count as known and the third is new.
  // With the fee that makes 2 new and 4 - 2 = 2 duplicates. The fee's zero byte and half character
  // must not break the insert: below, one is gone and the other replaced.
  const again = await stage({}, [coffee('01-04'), coffee('01-04'), coffee('01-04'), line('01-06', -1, 'Fee \0\ud800')]);
  assert.deepEqual([again.stagedCount, again.duplicateCount], [2, 2]);
  // A careless bank gives all lines the same number.
  await stage({ type: 'ofx' }, [
    line('02-01', -100, 'Bus', '0'),
    line('02-01', -100, 'Bus', '0'),
    line('02-02', -100, 'Bus', '0'),
  ]);
  // Without an accountId the number '0' is only part of the key, beside date and amount, so all
  // three bus lines stay. Read as a feed's unique id it would have left one.
  assert.deepEqual(await staged(), [
    '01-04 -4.50 Coffee',
    '01-04 -4.50 Coffee',
    '01-04 -4.50 Coffee',
    '01-05 900.00 Rent',
    '01-06 -0.01 Fee \ufffd',
    '02-01 -1.00 Bus',
    '02-01 -1.00 Bus',
    '02-02 -1.00 Bus',
  ]);
});

test('what a second source of the account brings again is marked, one for one', async () => {
  const { companyId, ledgerAccountId, stage, staged } = await openAccount();
  const feed = { type: 'stripe', accountId: 'fca_1' } as const;
  await stage(feed, [line('01-04', -450, 'CAFE 17', 'a'), line('01-20', -450, 'CAFE 17', 'b')]);
  const { rows } = await query<{ id: number }>(
    'INSERT INTO qb_import_batches (company_id, bank_account_id) VALUES ($1, $2) RETURNING id',
    [companyId, ledgerAccountId],
  );
  const fileBatchId = rows[0]!.id;
  // The coffee of 01-03 takes the feed's line of 01-04. That leaves 01-20 for the other two, 15
  // and 8 days away and so beyond the 3 allowed: they are new.
  await stage({ fileBatchId }, [coffee('01-03'), coffee('01-05'), coffee('01-12')]);
  const marked = [
    '01-03 -4.50 Coffee (duplicate)',
    '01-04 -4.50 CAFE 17',
    '01-05 -4.50 Coffee',
    '01-12 -4.50 Coffee',
    '01-20 -4.50 CAFE 17',
  ];
  assert.deepEqual(await staged(), marked);
  // The feed follows with the two others, and a third source knows the first one.
  await stage(feed, [line('01-05', -450, 'CAFE 17', 'c'), line('01-11', -450, 'CAFE 17', 'd')]);
  // The feed's line of 01-04 can be answered again although the csv line points at it, because
  // only answers from the same source use a line up.
  await stage({ type: 'qif' }, [line('01-04', -450, 'Cafe')]);
  assert.deepEqual(await staged(), [
    '01-03 -4.50 Coffee (duplicate)',
    '01-04 -4.50 CAFE 17',
    '01-04 -4.50 Cafe (duplicate)',
    '01-05 -4.50 Coffee',
    '01-05 -4.50 CAFE 17 (duplicate)',
    '01-11 -4.50 CAFE 17 (duplicate)',
    '01-12 -4.50 Coffee',
    '01-20 -4.50 CAFE 17',
  ]);
  // Whatever goes leaves its place to one of those that said the same.
  assert.equal(await transaction((client) => removeWaitingLines(client, companyId, fileBatchId)), 3);
  // With the batch gone, c and d have lost the lines they pointed at and are back in review.
  // Withdrawing a does the same for the qif line; nothing answers b, so it just disappears.
  await transaction((client) => withdrawLines(client, companyId, 'fca_1', ['a', 'b']));
  assert.deepEqual(await staged(), ['01-04 -4.50 Cafe', '01-05 -4.50 CAFE 17', '01-11 -4.50 CAFE 17']);
});

test('lines whose account is mapped later are compared with what it has', async () => {
  const { companyId, ledgerAccountId, stage, staged } = await openAccount();
  const feed = { type: 'teller', accountId: 'acc_9', ledgerAccountId: null } as const;
  await stage(feed, [line('01-05', -450, 'CAFE 17', 'a'), line('01-06', -450, 'CAFE 17', 'b')]);
  // The feed's lines have no ledger account yet, so the search by ledger account misses them and
  // the coffee is staged as new.
  await stage({}, [coffee('01-04')]);
  // A line that is already imported must still count as a partner when the feed's account is
  // mapped.
  await query("UPDATE pending_transactions SET status = 'imported' WHERE company_id = $1 AND source_type = 'csv'", [
    companyId,
  ]);
  // Two feed lines lie within 3 days of the one coffee. Only the earlier, 01-05, is marked, and
  // 01-06 stays in review.
  await transaction((client) => giveLedgerAccount(client, companyId, 'acc_9', ledgerAccountId));
  assert.deepEqual(await staged(), ['01-04 -4.50 Coffee', '01-05 -4.50 CAFE 17 (duplicate)', '01-06 -4.50 CAFE 17']);
});

test('corrections of the bank follow until somebody has worked on the line', async () => {
  const { companyId, stage, staged } = await openAccount();
  const feed = { type: 'plaid', accountId: 'acc_1' } as const;
  await stage(feed, [
    line('01-04', -2000, 'HOTEL', 'a'),
    line('01-04', -2000, 'HOTEL', 'b'),
    line('01-05', -300, 'BUS', 'c'),
  ]);
  // This counts as work by a person, so neither the correction nor the withdrawal below may delete
  // b.
  await query(`UPDATE pending_transactions SET is_assigned_by_hand = TRUE WHERE source_line_id = 'b'`);
  const corrected = [
    line('01-05', -2500, 'HOTEL', 'a'),
    line('01-05', -2500, 'HOTEL', 'b'),
    line('01-05', -300, 'BUS', 'c'),
  ];
  // Only a is removed and staged anew. b keeps its old values and is known by its id, and c hasn't
  // changed.
  const { stagedCount } = await stage(feed, corrected);
  assert.equal(stagedCount, 1);
  // c is untouched and goes. b stays in the table as withdrawn, which is what lets a later line of
  // the same feed pair with it.
  await transaction((client) => withdrawLines(client, companyId, 'acc_1', ['b', 'c']));
  assert.deepEqual(await staged(), ['01-04 -20.00 HOTEL', '01-05 -25.00 HOTEL']);
  // It comes again under another id.
  await stage(feed, [line('01-06', -2000, 'HOTEL', 'd'), line('01-06', -2000, 'HOTEL', 'e')]);
  // d takes the withdrawn b, two days earlier with the same amount. e finds no partner left, since
  // a now stands at -25.00.
  assert.deepEqual((await staged()).slice(2), ['01-06 -20.00 HOTEL (duplicate)', '01-06 -20.00 HOTEL']);
});

test('windows that stage the same lines at once leave each of them once', async () => {
  const { stage, staged } = await openAccount();
  // Each day has its own amount, so a line can pair only with the same day's line from the other
  // source.
  const month = Array.from({ length: 28 }, (_, day) =>
    line(`01-${String(day + 1).padStart(2, '0')}`, -100 * day, 'Shop', `s${day}`),
  );
  const feeds = Array.from({ length: 6 }, () => stage({ type: 'teller', accountId: 'acc' }, month));
  const files = Array.from({ length: 6 }, () => stage({ type: 'csv' }, month));
  // Either source may get the first turn. The first call of each stages 28 lines, 56 together, and
  // the ten others find theirs known. Whichever source comes second has its 28 marked.
  const results = await Promise.all([...feeds, ...files]);
  assert.equal(
    results.reduce((sum, each) => sum + each.stagedCount, 0),
    56,
  );
  assert.equal((await staged()).filter((each) => each.endsWith('(duplicate)')).length, 28);
});

test('rows of a statement that wait for matching are a batch of their own', async () => {
  const books = await owner.createCompany();
  const [{ id: bank_account_id }] = (await books.get('/api/accounts')).body;
  const rows = [
    { import_date: '2027-01-04', description: 'RENT', amount: '-900.10', reference: '1042', source: 'pdf' },
  ];
  const send = (transactions: object[], id = bank_account_id) =>
    books.post('/api/bank-import/stage-teller', { bank_account_id: id, transactions });
  const { stagedCount, batchId } = (await send(rows)).body;
  assert.equal(stagedCount, 1);
  const again = (await send(rows)).body;
  // The row has no external_id, so date, amount and text show that it is known. A batch that
  // brought nothing is deleted, hence the null.
  assert.deepEqual([again.stagedCount, again.duplicateCount, again.batchId], [0, 1, null]);
  const { rows: staged } = await query(
    `SELECT source_type, source_amount, source_reference, bank_account_id, file_batch_id FROM pending_transactions
     WHERE company_id = $1`,
    [books.companyId],
  );
  const line = { source_type: 'pdf', source_amount: '-900.10', source_reference: '1042' };
  assert.deepEqual(staged, [{ ...line, bank_account_id, file_batch_id: batchId }]);
  assert.equal((await send([{ ...rows[0], amount: 'much' }])).status, 400);
  assert.equal((await send(rows, 999_999)).status, 404);
});
