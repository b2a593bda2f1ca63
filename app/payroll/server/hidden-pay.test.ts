/*
 * Pays one employee in a fresh company and then searches what viewers and bookkeepers can read for
 * traces of that pay. `payAda` runs once while the file loads, and the ids it leaves are put into
 * the GET routes of all areas, which `findTelling` asks one by one. The second test compares the
 * owner's answers with the bookkeeper's, and the last sends the books through an export and an
 * import. Everything hangs on the pattern `secrets`, so the names and amounts in `payAda` have to
 * agree with it.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startEfileService } from '../../../tools/testing/efile-service.ts';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';
import { areas } from '../../areas.ts';
import { exportCompanyData } from '../../backup/server/company/company-export.ts';
import { stageBankLines } from '../../banking/server/staging/stage-lines.ts';
import { query, transaction } from '../../frame/server/database.ts';
import type { Route } from '../../frame/server/routes.ts';

// Companies get credentials for it here, and none that it knows.
await startEfileService();
const server = await startTestServer();
const owner = await server.register();

/** What the payroll alone says: the name under which she was paid, her gross pay, what is withheld of it, and why. */
const secrets = /Quillfeather|Alimony|Paycheck of|Payroll of|4,?321\.09|617\.77|432109|61777/;
/**
 * The gross of 4321.09 less 617.77 and 100 withheld. It is what leaves the bank account, which a
 * bookkeeper may see, so it is not among the secrets.
 */
const netPay = '3603.32';

/** Three equal paychecks, so that no sum over them tells one. */
async function payAda() {
  const books = await owner.createCompany();
  const { companyId } = books;
  const { body: ada } = await books.post('/api/employees', { first_name: 'Ada', last_name: 'Berg' });
  const { body: setup } = await books.get('/api/payroll/paycheck/setup');
  const bankId: number = setup.bank_accounts[0].id;
  const pay = async (pay_date: string, gross: number, federal: number, more: object) => {
    const lines = [
      { kind: 'withholding', key: 'federal', amount: federal },
      { kind: 'withholding', key: 'other', label: 'Alimony', amount: 100 },
    ];
    const paycheck = { employee_id: ada.id, bank_account_id: bankId, pay_date, gross, lines, ...more };
    return (await books.post('/api/payroll/paycheck', paycheck)).body as { id: number; transaction_id: number };
  };
  // Everybody may know who works here by now.
  const call = (name: string) => query('UPDATE employees SET last_name = $2 WHERE id = $1', [ada.id, name]);
  // She bears this name only while the paychecks are made and is Berg again afterwards. A hit on
  // it therefore comes from the payroll and not from the list of staff. The change goes straight
  // to the table, past the route that would log it.
  await call('Quillfeather');
  // The paychecks end in different states: one with its check number, one printed later, one still
  // waiting to be printed and one voided. Its gross of 5000 sets the voided one apart from the
  // three equal ones.
  const paid = await pay('2026-03-06', 4321.09, 617.77, { check_number: '2001' });
  const printed = await pay('2026-03-13', 4321.09, 617.77, { print_later: true });
  await pay('2026-03-27', 4321.09, 617.77, { print_later: true });
  const voided = await pay('2026-03-20', 5000, 700, {});
  await call('Berg');
  await books.post(`/api/payroll/import/${voided.id}/void`);
  await books.post('/api/checks/mark-printed', {
    assignments: [{ id: printed.transaction_id, checkNumber: '2002' }],
  });
  // The bank's side of the first paycheck, with the same day, check number and net pay (-360,332
  // cents), so that the matching run below has a pair to find.
  await transaction((client) =>
    stageBankLines(client, companyId, { type: 'csv', ledgerAccountId: bankId }, [
      { date: '2026-03-06', cents: -360_332, description: 'CHECK 2001', reference: '2001' },
    ]),
  );
  await books.post('/api/transaction-matching/run-matching', {});
  // The ids are of different kinds on purpose: a paycheck, the transaction of the voided one and
  // the employee.
  return { books, bankId, entryId: paid.transaction_id, ids: [paid.id, voided.transaction_id, ada.id] };
}

const { books, bankId, entryId, ids } = await payAda();
const { rows: used } = await query<{ id: number }>(
  'SELECT DISTINCT account_id AS id FROM transaction_entries WHERE company_id = $1',
  [books.companyId],
);
const accountIds = used.map(({ id }) => id);

/**
 * Names the same year twice, because routes differ in what they call its first and last day.
 */
const period = 'dateFrom=2026-01-01&dateTo=2026-12-31&startDate=2026-01-01&endDate=2026-12-31';
/**
 * One search for each account that the entries touch, and one without an account that asks for an
 * export.
 */
const searches = [
  ...accountIds.map((id) => `${period}&accountId=${id}&includeReconciled=true&limit=1000`),
  `${period}&export=true`,
];

/**
 * Puts each known id into a path, whatever kind of record the route expects, once for each entity
 * type. The company and the type are filled in first, since the general pattern would otherwise
 * replace them with a record's id. A path without parameters stays a single question.
 */
const pathsOf = ({ path }: Route) =>
  path.includes(':')
    ? [entryId, ...ids, ...accountIds].flatMap((id) =>
        ['transaction', 'payroll_run'].map((type) =>
          path
            .replace(':companyId', String(books.companyId))
            .replace(':entityType', type)
            .replaceAll(/:\w+/g, String(id)),
        ),
      )
    : [path];

const asksOutside = ({ path }: Route) => path === '/api/exchange-rates/refresh';
/**
 * Comes from the areas' own lists, so a new GET route is searched without any change here.
 */
const readings = areas
  .flatMap((area) => area.routes ?? [])
  .filter((route) => route.method === 'GET' && !asksOutside(route));

/** The routes that tell somebody what Ada earns, each with the place where it does. */
async function findTelling(reader: CompanySession): Promise<string[]> {
  const telling = new Map<string, string>();
  for (const route of readings) {
    // Routes with a record in their path are asked for each record, the others for each account.
    const questions = pathsOf(route).flatMap((path, _, paths) =>
      (paths.length > 1 ? searches.slice(0, 1) : searches).map((search) => `${path}?${search}`),
    );
    // A path without an entity type comes out twice for the same id; the set asks it once.
    // Questions of one route run together, the routes one after another.
    await Promise.all(
      [...new Set(questions)].map(async (question) => {
        // The status is not looked at: a refusal is fine, but its text is searched like any other
        // answer.
        const { body } = await reader.get(question);
        const text = typeof body === 'string' ? body : JSON.stringify(body);
        const place = text.search(secrets);
        // Keeps up to 60 characters before the hit and 40 from it on, one place per route, so that
        // a failing test shows where the pay came through.
        if (place >= 0) telling.set(route.path, text.slice(Math.max(0, place - 60), place + 40));
      }),
    );
  }
  return [...telling].map(([path, text]) => `${path}: ${text}`);
}

test('no route tells viewers and bookkeepers what a colleague earns', async () => {
  for (const role of ['viewer', 'bookkeeper']) assert.deepEqual(await findTelling(await books.addMember(role)), []);
  // The same questions tell it to those who may know.
  for (const path of ['/api/transactions', '/api/audit-log', '/api/export/journal'])
    assert.match(JSON.stringify((await books.get(`${path}?${period}`)).body), secrets);
});

test('without the right to see pay, a paycheck is its line on the bank account, and every balance counts all of it', async () => {
  const clerk = await books.addMember('bookkeeper');
  const entry = (await clerk.get(`/api/transactions/${entryId}`)).body;
  // What is left to the clerk is the check number, the net pay and one line; the description is
  // general and the name is gone.
  assert.deepEqual(
    [entry.description, entry.entity_name, entry.reference_number, entry.total_amount, entry.entries.length],
    ['Payroll', null, '2001', netPay, 1],
  );
  // Asks the same question twice, first as the owner and then as the clerk.
  const read = async (path: string) => [(await books.get(path)).body, (await clerk.get(path)).body];
  for (const id of accountIds) {
    const [whole, shown] = await read(`/api/register-transactions?accountId=${id}`);
    const balances = new Map(whole.transactions.map((line: any) => [line.id, line.balance]));
    // A shown line must carry the balance it has in the full register, with the hidden lines
    // counted in.
    for (const line of shown.transactions) assert.equal(line.balance, balances.get(line.id));
    // The bank account shows the clerk as many lines as the owner; the other accounts of these
    // entries show none.
    assert.equal(shown.transactions.length, id === bankId ? whole.transactions.length : 0);
    const [ledger, shownLedger] = await read(`/api/reports/general-ledger/lines?accountId=${id}&dateTo=2026-12-31`);
    assert.deepEqual(
      shownLedger.lines.map((line: any) => line.balance),
      id === bankId ? ledger.lines.map((line: any) => line.balance) : [],
    );
  }
  const [sheet, shownSheet] = await read('/api/reports/trial-balance?asOfDate=2026-12-31');
  assert.deepEqual(shownSheet, sheet);
  // A search that found the check by its name would tell whose it is.
  for (const search of ['Quillfeather', 'Alimony', 'Paycheck']) {
    const [list, shownList] = await read(`/api/transactions?search=${search}`);
    const [register, shownRegister] = await read(`/api/register-transactions?accountId=${bankId}&search=${search}`);
    assert.deepEqual([shownList.transactions, shownRegister.transactions], [[], []]);
    // The owner has to find the word in one of the two lists, or the clerk's empty lists would
    // prove nothing.
    assert.ok(list.transactions.length + register.transactions.length > 0);
  }
  // The gross pay stands on a line the clerk does not see. A hit would confirm a guessed amount
  // without showing it.
  const amount = `amountFrom=4321.09&amountTo=4321.09`;
  assert.deepEqual((await clerk.get(`/api/transactions?${amount}&amountMatchAnyLine=true`)).body.transactions, []);
  const body = { accountIds, includeTransactions: true };
  const report = (await clerk.post('/api/reports/custom-report', body)).body;
  // The report must hold transactions, because an empty one would pass the search for secrets as
  // well.
  assert.ok(report.transactions.length > 0 && !secrets.test(JSON.stringify(report)));
});

test('books that come as a file of an older version keep the secret', async () => {
  const { file_path } = await exportCompanyData(books.companyId, owner.userId, join(makeTestFolder(), 'file.json'));
  const backupData = JSON.parse(readFileSync(file_path, 'utf8'));
  // Without these two marks the import cannot copy from the file what is public, and the copy must
  // still hide the pay.
  for (const entry of backupData.tables.transactions) delete entry.public_amount;
  for (const line of backupData.tables.transaction_entries) delete line.is_public;
  const copy = await owner.createCompany();
  const { status } = await copy.post(`/api/companies/${copy.companyId}/backup/import-data`, { backupData });
  assert.equal(status, 200);
  const { body } = await (await copy.addMember('viewer')).get(`/api/export/journal?${period}`);
  // The payroll has to be in the journal at all before the absence of secrets means anything.
  assert.match(body, /Payroll/);
  assert.doesNotMatch(body, secrets);
});
