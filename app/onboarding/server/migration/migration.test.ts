// A shop with years of history hands its books over. An operator on another installation moves them in and proves the result.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { startMigrationDesk } from '../../../../tools/testing/migration-desk.ts';
import {
  journalExport,
  type OtherEntry,
  trialBalance,
  trialBalanceExport,
} from '../../../../tools/testing/other-product.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import type { ReportAccount } from '../../../reports/server/engine/report-accounts.ts';
import { whiteGloveCutoverOptions } from '../../common/migration/cutover.ts';
import { completedYears, whiteGloveBaselineKinds } from '../../common/migration/file-kinds.ts';
import { cutToSize } from './operator-routes.ts';
import { AccountNames } from './tieout-accounts.ts';

/**
 * The tests share this desk and server. Those that need a job of their own create another company,
 * since a second job for the same one is impossible.
 */
const desk = await startMigrationDesk();
const server = await startTestServer();
const owner = await server.register('tina');
const shop = await owner.createCompany('Tile Shop');
/**
 * The bookkeeper may fill in the intake and bring files, but is refused whatever gives access or
 * hands the books over.
 */
const clerk = await shop.addMember('bookkeeper');
const job = '/api/white-glove/job';

/**
 * Debits are positive and credits negative, so the lines of an entry add up to zero.
 */
const sale = (date: string, num: number, amount: number): OtherEntry => {
  return { type: 'Sales Receipt', date, num: String(num), lines: { 'First Bank': amount, 'Tile Sales': -amount } };
};
const rent = (date: string, amount: number): OtherEntry => {
  return { type: 'Check', date, lines: { 'Premises:Shop Rent': amount, 'First Bank': -amount } };
};
/**
 * The first four entries lie before the cutover and leave 5000 - 1200 + 7000 - 1300 = 9500 in the
 * bank. After it come 300 sales of 10.25, together 3075, and one rent of 1400: the 301
 * transactions that the import must report.
 */
const entries = [
  sale('2023-05-01', 1, 5000),
  rent('2024-02-01', 1200),
  sale('2025-03-01', 2, 7000),
  rent('2025-04-01', 1300),
  ...Array.from({ length: 300 }, (_, day) =>
    sale(new Date(Date.UTC(2026, 0, 1 + day)).toISOString().slice(0, 10), 100 + day, 10.25),
  ),
  rent('2026-06-01', 1400),
];

/** As the old program prints it: what was earned before this year stands in retained earnings. */
function printed(day: string): Record<string, number> {
  // For 2025-12-31, sales of -12000 less the -5000 of earlier years leave -7000, and rent of 2500
  // less 1200 leaves 1300. Retained earnings take up -5000 + 1200 = -3800. With 9500 in the bank
  // the sum is still zero.
  const balances = trialBalance(entries, day);
  const earlier = trialBalance(entries, `${Number(day.slice(0, 4)) - 1}-12-31`);
  let retained = 0;
  // Only income and expense start afresh each year; the bank balance runs on.
  for (const account of ['Tile Sales', 'Premises:Shop Rent']) {
    retained += earlier[account] ?? 0;
    balances[account] = (balances[account] ?? 0) - (earlier[account] ?? 0);
  }
  return { ...balances, 'Retained Earnings': retained };
}

/**
 * The parent `Premises` is a line of its own, so the import creates four accounts although the
 * entries use only three.
 */
const chart = [
  '!ACCNT\tNAME\tREFNUM\tTIMESTAMP\tACCNTTYPE',
  ...['First Bank\t1\t0\tBANK', 'Tile Sales\t2\t0\tINC', 'Premises\t3\t0\tEXP', 'Premises:Shop Rent\t4\t0\tEXP'].map(
    (account) => `ACCNT\t${account}`,
  ),
].join('\r\n');

const bring = (fileKind: string, name: string, content: string, caller = shop) => {
  const form = new FormData();
  form.set('fileKind', fileKind);
  form.set('file', new Blob([content]), name);
  return caller.post(`${job}/files`, form);
};
/**
 * `before` puts the year's end in front of the account, as profit and loss lines need it:
 * "2026-12-31 Tile Sales".
 */
const toLines = (checkKind: string, balances: Record<string, number>, before = '') =>
  Object.entries(balances).map(([account, amount]) => ({ checkKind, lineKey: before + account, amount }));

// The steps build on each other: intake, files, access, submission, the operator's imports,
// comparison and delivery. Several requests are sent too early or by the wrong person on purpose,
// to see them refused before the right one follows.
test('a shop hands its books over, and gets them back with a proof', async () => {
  assert.equal((await bring('transactions', 'all.csv', 'x')).body.error, 'Start the migration before uploading files');
  const intake = { platform: 'quickbooks-desktop', cutoverDate: '2025-12-31', recordDetail: 'full' };
  assert.equal((await clerk.post(job, { ...intake, platform: 'stone' })).status, 400);
  assert.equal((await clerk.post(job, { ...intake, customerNotes: 'The van is leased.' })).status, 200);
  const opening = trialBalanceExport(printed('2025-12-31'));
  assert.equal((await bring('trial-balance', 'opening.csv', opening, clerk)).status, 200);
  assert.equal((await bring('transactions', 'history.csv', journalExport(entries))).status, 200);
  assert.equal((await bring('chart-of-accounts', 'accounts.IIF', chart)).status, 200);
  assert.equal((await bring('spells', 'x.csv', 'x')).body.error, 'Unknown file kind');

  // Books can't be submitted before somebody has granted access to them.
  assert.equal((await shop.post(`${job}/submit`)).body.code, 'WG-SUB-001');
  for (const path of ['grant', 'grant/extend', 'grant/revoke', 'job/submit'])
    assert.equal((await clerk.post(`/api/white-glove/${path}`)).status, 403, path);
  const granted = await shop.post('/api/white-glove/grant', { reason: 'QuickBooks white-glove import' });
  // Asking again while access is open gives the same code, not a second one. The bookkeeper sees
  // the grant without its code, and the ordinary way in for accountants doesn't accept it.
  assert.equal((await shop.post('/api/white-glove/grant')).body.invitationCode, granted.body.invitationCode);
  assert.equal((await clerk.get('/api/white-glove/grant')).body.invitationCode, undefined);
  const ordinaryWay = { invitationCode: granted.body.invitationCode, accountantCredential: 'stranger' };
  assert.equal((await shop.post('/api/accountant-access/accept-from-accountant', ordinaryWay)).status, 404);

  // Submission succeeds while the desk is closed, only without a ticket number. The next read of
  // the job makes up for it, and two reads at once must still end with one ticket.
  desk.isClosed = true;
  const handedOver = await shop.post(`${job}/submit`);
  assert.deepEqual([handedOver.status, handedOver.body.job.ticket_id, handedOver.body.queuedAhead], [200, null, 0]);
  desk.isClosed = false;
  const reads = await Promise.all([shop.get(job), clerk.get(job)]);
  assert.deepEqual(
    reads.map(({ body }) => body.job.ticket_id),
    ['1', '1'],
  );
  assert.equal(desk.tickets.length, 1);
  // The ticket's text must not carry the code that opens the books.
  assert.doesNotMatch(desk.tickets[0]!.report.description, new RegExp(granted.body.invitationCode));
  assert.equal((await shop.post(`${job}/submit`)).body.error, 'Already submitted');

  // The same for access renewed while the desk is closed: the next read passes on the new code,
  // and two reads at once send one message.
  await shop.post('/api/white-glove/grant/revoke');
  desk.isClosed = true;
  const renewed = await shop.post('/api/white-glove/grant');
  desk.isClosed = false;
  await Promise.all([shop.get(job), clerk.get(job)]);
  assert.equal(desk.pass().invitation_code, renewed.body.invitationCode, 'The team hears of new access in any case');
  assert.equal(desk.tickets[0]!.messages.length, 1);

  const { ask } = desk;
  assert.equal((await desk.knock()).status, 200);
  const overview = (await ask('GET', '/api/white-glove/operator/job')).body;
  // Taken apart in the order of upload, so the three `bring` calls above must keep theirs.
  const [openingFile, historyFile, chartFile] = overview.files;
  // `whiteGloveStartBy` puts the latest start at least two days ahead, so beginning now is early.
  assert.match((await ask('POST', `${job}/start`)).body.customerMessage, /ahead of the date/);
  assert.equal((await ask('POST', '/api/white-glove/grant/extend')).status, 403, 'Only the customer gives access');
  const file = (id: number, step: string) => `/api/white-glove/operator/files/${id}/${step}`;
  assert.equal((await ask('GET', file(openingFile.id, 'content'))).body.content, opening);
  const parsed = (await ask('POST', file(openingFile.id, 'parse'), { parser: 'trial-balance' })).body;
  // Bank, sales, rent and the retained earnings that `printed` adds.
  assert.equal(parsed.records.length, 4);
  const accounts = { parser: 'master-data', fields: { dataType: 'accounts' } };
  assert.equal((await ask('POST', file(chartFile.id, 'import'), accounts)).body.created.accounts, 4);
  assert.equal((await ask('POST', file(openingFile.id, 'import'), { parser: 'trial-balance' })).status, 200);
  const history = { parser: 'transactions' };
  // Two imports of one file at once, and a third afterwards, all get the first outcome. The four
  // entries up to the cutover are left out, as the opening balances already contain them.
  const [first, again] = await Promise.all([1, 2].map(() => ask('POST', file(historyFile.id, 'import'), history)));
  assert.deepEqual([first!.status, first!.body.imported, again!.body], [200, 301, first!.body]);
  assert.deepEqual((await ask('POST', file(historyFile.id, 'import'), history)).body, first!.body);

  const end = '2026-12-31';
  // The final bank balance is 9500 + 3075 - 1400 = 11175, and 12 is added so that exactly one line
  // disagrees. Income is positive in profit and loss, but negative in a trial balance.
  const lines = [
    ...toLines('trial-balance', printed('2025-12-31')),
    ...toLines('trial-balance-final', { ...printed(end), 'First Bank': printed(end)['First Bank']! + 12 }),
    ...['ar-aging', 'ap-aging'].map((checkKind) => ({ checkKind, lineKey: 'Total', amount: 0 })),
    ...toLines('profit-loss', { 'Tile Sales': 3075, 'Premises:Shop Rent': 1400 }, '2026-12-31 '),
  ];
  const record = (sent: object[]) => ask('PUT', `${job}/baseline`, { throughDate: end, lines: sent });
  assert.equal((await record([{ checkKind: 'moon', lineKey: 'x' }])).body.error, 'Unknown check kind: moon');
  // An account that the baseline passes over must show up all the same: the 9500 in the new books
  // then stands against zero.
  const silent = lines.filter(({ checkKind, lineKey }) => checkKind !== 'trial-balance' || lineKey !== 'First Bank');
  assert.equal((await record(silent)).body.written, lines.length - 1);
  const unnamed = (await ask('POST', `${job}/tieout`)).body.checks.find(
    (check: any) => check.quickbooks === 0 && !check.matched,
  );
  assert.deepEqual([unnamed.checkKind, unnamed.lineKey, unnamed.corvanta], ['trial-balance', 'First Bank', 9500]);
  // Lines recorded before are written again under the same key, so the count is that of the whole
  // list.
  assert.equal((await record(lines)).body.written, lines.length);
  assert.equal((await ask('POST', `${job}/preflight`)).body.verdict, 'blocked', 'Its debits are 12.00 too high');
  const { passed, summary, checks } = (await ask('POST', `${job}/tieout`)).body;
  const open = checks.filter((check: any) => !check.matched);
  assert.deepEqual([passed, summary.total - summary.matched, summary.unresolved], [false, 1, 0], JSON.stringify(open));
  assert.deepEqual([open[0].lineKey, open[0].difference], ['First Bank', 12]);

  assert.match((await ask('POST', `${job}/deliver`)).body.error, /^1 difference to the old books/);
  const final = lines.find((line) => line.checkKind === 'trial-balance-final' && line.lineKey === 'First Bank');
  // Only this line is sent again; the others stay recorded. An explained difference of 12 no
  // longer holds up delivery.
  await record([{ ...final, explanation: 'A check of 12.00 was written there after the export.' }]);
  const delivered = await ask('POST', `${job}/deliver`);
  assert.deepEqual([delivered.status, delivered.body.job.status], [200, 'delivered'], JSON.stringify(delivered.body));
  // Delivery also ends the operator's access, without a revocation by the customer.
  const refused = await ask('GET', '/api/white-glove/operator/job');
  assert.deepEqual([refused.status, refused.body.accessEnded], [403, true]);

  const { report } = (await clerk.get(`${job}/tieout`)).body;
  assert.equal(report.checks.find((check: any) => check.explanation).difference, 12);
  assert.match(
    (await shop.get(`${job}/messages`)).body.messages.at(-1).message,
    /^The migration was delivered\. 1\d of 1\d/,
  );
  assert.equal((await bring('other', 'late.csv', 'x')).status, 409);
});

// The owner works through the operator's routes here, without desk or relay. Each refusal of
// `deliver` names what is still open, and the next record or tie-out settles just that.
test('nothing is signed off that nobody has compared, or that has changed since somebody explained it', async () => {
  const books = await owner.createCompany('Signed Off');
  const { companyId, accounts } = await openBooks(books.companyId);
  // Posts straight to the journal, so the books can change behind the back of the last report.
  const move = (debit: AccountName, credit: AccountName, amount: number) =>
    createTransaction(companyId, null, { transaction_date: '2025-03-01' }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  const record = (...lines: [checkKind: string, lineKey: string, amount: number, explanation?: string][]) =>
    books.put(`${job}/baseline`, {
      throughDate: '2025-12-31',
      lines: lines.map(([checkKind, lineKey, amount, explanation]) => ({ checkKind, lineKey, amount, explanation })),
    });
  // A line with a note is listed even if its amounts agree.
  const prove = async () => {
    const { passed, missing, checks } = (await books.post(`${job}/tieout`)).body;
    const open = checks.filter((check: any) => !check.matched || check.note);
    return { passed, missing, open: open.map((check: any) => [check.lineKey, check.difference, check.note]) };
  };
  // Gives the error alone, so `undefined` means that the books were delivered.
  const deliver = async () => (await books.post(`${job}/deliver`)).body.error;

  await move('Checking', 'Sales', 100);
  await books.post(job, { platform: 'quickbooks-online', cutoverDate: '2023-12-31', recordDetail: 'open' });
  await bring('ap-aging', 'payables.csv', 'x', books);
  await books.post(`${job}/start`);
  assert.match((await record(['profit-loss', 'Sales', 100])).body.error, /names no year/);
  // Two calls add to the same baseline; the second doesn't clear the first.
  await record(['trial-balance', 'Checking', 0], ['trial-balance-final', 'Checking', 100]);
  await record(
    ['trial-balance-final', 'Sales', -100],
    ['ar-aging', 'Total', 0],
    ['profit-loss', '2025-12-31 Sales', 100],
  );
  assert.equal(await deliver(), 'Nobody has compared these reports yet: Accounts payable aging');
  await record(['ap-aging', 'Total', 0]);
  // The cutover at the end of 2023 leaves two finished years to compare. Nothing was booked in
  // 2024, yet it has to be compared too, and a line of 0 is enough for that.
  const unseenYear = ['Profit and loss of the year to 2024-12-31'];
  assert.deepEqual(await prove(), { passed: false, missing: unseenYear, open: [] });
  await record(['profit-loss', '2024-12-31 Sales', 0]);
  assert.deepEqual(await prove(), { passed: true, missing: [], open: [] });

  // Without its number this is `Checking` again. The account's balance counts for one line only,
  // so the second is compared with zero and its whole 100 stays open.
  await record(['trial-balance-final', '1010 · Checking', 100]);
  const twin = ['1010 · Checking', 100, 'In Corvanta this is the same as "Checking"'];
  assert.deepEqual(await prove(), { passed: false, missing: [], open: [twin] });
  const why = 'Both accounts were one.';
  await record(['trial-balance-final', '1010 · Checking', 100, why], ['trial-balance-final', 'Savings', 1, why]);
  await record(['trial-balance-final', 'Checking', 99, why]);
  await prove();
  // Before this, `Checking` differs by 99 - 100 = -1 and `Savings` by 1 - 0 = 1. Afterwards it is
  // 99 + 4900 = 4999 and 1 - 5000 = -4999. The explanations were given for other amounts, so a new
  // report must come first; the twin's 100 hasn't moved.
  await move('Savings', 'Checking', 5000);
  assert.match(await deliver(), /^2 differences changed since the last tie-out report/);
  await prove();
  assert.equal(await deliver(), undefined);
  assert.equal((await record(['ap-aging', 'Total', 9])).status, 409);
});

// Invoice 7 is part of the opening balance, and invoice 8 comes with the journal. The list names
// both again, so it may assign the 500 to the customer but must add nothing to the books.
test('a list by customer tells who owed what, and brings no transaction again', async () => {
  const books = await owner.createCompany('Owed');
  await books.post('/api/customers', { customer_name: 'Harbour Hotel' });
  await books.post(job, { platform: 'quickbooks-desktop', cutoverDate: '2025-12-31', recordDetail: 'full' });
  const invoice = (date: string, num: string, amount: number): OtherEntry => {
    const lines = { 'Accounts Receivable': amount, 'Sales Revenue': -amount };
    return { type: 'Invoice', date, num, name: 'Harbour Hotel', lines };
  };
  const later = invoice('2026-02-01', '8', 300);
  // The first column is empty because the customer's name stands on a line of its own above the
  // rows. The amount is that of the first account, the receivable.
  const row = ({ type, num, lines }: OtherEntry, date: string) =>
    `,${type},${date},${num},Accounts Receivable,Sales Revenue,${Object.values(lines)[0]}`;
  const list = [
    ',Type,Date,Num,Account,Split,Amount',
    'Harbour Hotel',
    row(invoice('2025-11-01', '7', 500), '11/01/2025'),
    row(later, '02/01/2026'),
  ];
  const opening = trialBalanceExport({ 'Accounts Receivable': 500, 'Sales Revenue': -500 });
  for (const [kind, parser, content] of [
    ['trial-balance', 'trial-balance', opening],
    ['transactions', 'transactions', journalExport([later])],
    ['customer-transactions', 'transactions', list.join('\n')],
  ] as const) {
    const { file } = (await bring(kind, `${kind}.csv`, content, books)).body;
    const { status, body } = await books.post(`/api/white-glove/operator/files/${file.id}/import`, { parser });
    assert.equal(status, 200, JSON.stringify(body));
  }
  // Receivables end at 500 + 300 = 800. The 500 of sales from 2025 has moved to retained earnings
  // by February 2026, which leaves 300 as this year's sales.
  const lines = [
    ...toLines('ar-aging', { 'Harbour Hotel': 500, Total: 500 }),
    ...toLines('trial-balance-final', { 'Accounts Receivable': 800, 'Sales Revenue': -300, 'Retained Earnings': -500 }),
  ];
  await books.put(`${job}/baseline`, { throughDate: '2026-02-28', lines });
  const { checks } = (await books.post(`${job}/tieout`)).body;
  assert.deepEqual(
    checks.filter((check: any) => !check.matched),
    [],
  );
});

test('access has a short window, which nothing prolongs beyond 30 days', async () => {
  const books = await owner.createCompany('Windows');
  const grant = '/api/white-glove/grant';
  assert.deepEqual((await books.get(grant)).body, { active: false });
  assert.equal((await books.post(`${grant}/extend`)).status, 404);
  await books.post(grant);
  assert.equal((await books.post(`${grant}/extend`)).body.unchanged, true);
  // Moves the grant into the past instead of waiting, with `days` since its creation and `left`
  // until it ends.
  const age = (days: number, left: number) =>
    query(
      `UPDATE accountant_invitations SET created_at = now() - make_interval(hours => $2 * 24),
         access_expires_at = now() + make_interval(hours => $3 * 24) WHERE company_id = $1`,
      [books.companyId, days, left],
    );
  // On day 20 another 7 days end on day 27, within the 30. On day 24 they would end on day 31, so
  // the extension is refused.
  await age(20, 1);
  const end = Date.parse((await books.post(`${grant}/extend`)).body.expiresAt);
  assert.equal(Math.round((end - Date.now()) / 86_400_000), 7);
  await age(24, 1);
  assert.equal((await books.post(`${grant}/extend`)).body.code, 'WG-EXT-001');
  // Access that has run out reads as inactive, but can still be revoked once; the second call
  // finds nothing left.
  await age(31, -1);
  assert.deepEqual((await books.get(grant)).body, { active: false });
  assert.equal((await books.post(`${grant}/revoke`)).body.revoked, 1);
  assert.equal((await books.post(`${grant}/revoke`)).body.revoked, 0);
});

test('years end on days that exist, and ask for their reports once they are over', () => {
  const options = whiteGloveCutoverOptions('12-31', '2026-03-15');
  assert.deepEqual(
    [options.recommended, options.fiscalYearEnds.at(-1)!.date, options.sooner],
    ['2025-12-31', '2019-12-31', '2026-02-28'],
  );
  // A year counts as ended on its last day already. A year end of 29 February falls on the 28th in
  // 2026, which has no leap day.
  assert.equal(whiteGloveCutoverOptions('12-31', '2026-12-31').recommended, '2026-12-31');
  assert.equal(whiteGloveCutoverOptions('02-29', '2026-03-01').recommended, '2026-02-28');
  // An unreadable year end is taken as 31 December. The year that ends on the cutover day is left
  // out, and the one that ends on the last day is included.
  assert.deepEqual(
    completedYears('2023-12-31', '2025-12-31', 'nonsense').map(({ end }) => end),
    ['2024-12-31', '2025-12-31'],
  );
  // The year 2025 isn't complete by 13 October, so no profit and loss is asked for, even though
  // today is past its end. With the cutover a year earlier, 2024 is complete and brings the report
  // in.
  const standard = { cutover_date: '2024-12-31', through_date: '2025-10-13', fiscal_year_end: '12-31' };
  assert.equal(whiteGloveBaselineKinds(standard, '2026-01-01').includes('profit-loss'), false);
  assert.equal(
    whiteGloveBaselineKinds({ ...standard, cutover_date: '2023-12-31' }, '2026-01-01').at(-1),
    'profit-loss',
  );
});

test('what is too long for the relay is cut, and says so', () => {
  // Each "Ä" takes two bytes in UTF-8, so a record is about 120 bytes long and the whole about 1.2
  // million. A limit counted in characters would let too much through.
  const records = Array.from({ length: 10_000 }, (_, id) => ({ id, name: 'Ä'.repeat(50) }));
  const cut = cutToSize({ success: true, records }) as { records: unknown[]; total: number; is_cut: true };
  assert.deepEqual([cut.total, cut.is_cut], [10_000, true]);
  const size = Buffer.byteLength(JSON.stringify(cut));
  // The lower bound sees to it that no more is cut than necessary. `total` still tells the full
  // number, and a short answer comes back without either mark.
  assert.ok(size <= 450_000 && size > 440_000, String(size));
  assert.deepEqual(cutToSize({ records: [1] }), { records: [1] });
});

test('a line means one account or none', () => {
  const account = (id: number, accountName: string, parentAccountId: number | null = null) =>
    ({ id, accountName, parentAccountId }) as ReportAccount;
  // `Water` exists under both parents, `Electric` only under `Premises`.
  const names = new AccountNames([
    ...[account(1, 'Utilities'), account(2, 'Premises'), account(3, 'Electric', 2), account(4, 'Water', 1)],
    ...[account(5, 'Water', 2), account(6, 'Checking')],
  ]);
  // Case, the space after a colon and a leading number don't matter, and a child is found by its
  // own name if that is unique. A wrong parent isn't ignored in favour of the last part, and a
  // name that fits twice gives no account, with a note that says why.
  const cases: [string, number | undefined, RegExp?][] = [
    ['premises: Electric', 3],
    ['Electric', 3],
    ['1000 · Checking', 6],
    ['Utilities:Electric', undefined, /^No account/],
    ['Water', undefined, /^"Water" exists 2 times/],
  ];
  for (const [key, id, note] of cases) {
    const found = names.find(key);
    assert.equal(found.id, id, key);
    if (note) assert.match(found.note!, note);
  }
});
