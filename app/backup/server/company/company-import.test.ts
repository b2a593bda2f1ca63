/*
 * Starts one test server with a database and takes the files of companies through export, change
 * and import, mostly over HTTP and in part by calling the functions directly. A test opens
 * companies of its own, exports one as an object, alters that object as another installation or a
 * careless hand might, and brings it into the same company, another or a new one. Balances, rows
 * and answers then show what was taken. Folder, server, owner and database are shared by all
 * tests, so rows of earlier ones remain, and queries without a company filter rely on no other
 * test writing to those tables.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { done, openTradingCompany } from '../../../../tools/testing/company-group.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { exportCompanyData } from './company-export.ts';
import { importCompanyData } from './company-import.ts';

const folder = makeTestFolder();
// On POSIX systems homedir() follows HOME, so the default base of company backups falls into the
// test's folder and not into somebody's real Documents. It is set before the server starts, so
// that nothing there can look up the former value.
process.env.HOME = folder;
const server = await startTestServer();
const owner = await server.register();
const actor = { id: owner.userId, ip: '127.0.0.1' };

/**
 * Opens a company whose sales post through the API as one entry of two lines, a debit to Checking
 * and an equal credit to Sales. After sell(date, 100) readBalances therefore gives { Checking:
 * 100, Sales: 100 }, which is how the tests tell whose books they are looking at.
 */
async function shop(): Promise<{
  books: CompanySession;
  accounts: Record<string, number>;
  sell(date: string, amount: number): Promise<void>;
}> {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const sell = async (transaction_date: string, amount: number) => {
    const entries = [
      { account_id: accounts.Checking, debit: amount },
      { account_id: accounts.Sales, credit: amount },
    ];
    const { status, body } = await books.post('/api/transactions', { transaction_date, description: 'Rolls', entries });
    // A refused sale ends here with the server's answer as the message; otherwise it would show
    // much later, as balances that nobody can explain.
    assert.ok(status < 300, JSON.stringify(body));
  };
  return { books, accounts, sell };
}

/** The company's file as an object, to be changed as somebody might. */
async function fileOf(companyId: number): Promise<{ metadata: any; tables: Record<string, any[]> }> {
  // Each call names the same path, so the text is read and parsed before the next export can
  // replace it. Callers wait for one file before they ask for another.
  const { file_path } = await exportCompanyData(companyId, owner.userId, join(folder, 'file.json'));
  return JSON.parse(readFileSync(file_path, 'utf8'));
}

const importPath = (books: CompanySession) => `/api/companies/${books.companyId}/backup/import-data`;

test('a file writes what an export reads, and nothing else', async () => {
  const { books, sell } = await shop();
  await sell('2026-01-05', 100);
  // Encrypted with the key of this installation. Once the file's key_digest is changed below,
  // emptySecrets takes the value for one that nobody here can read, empties it and names the field
  // in emptied_fields.
  await query(
    "INSERT INTO payment_gateway_settings (company_id, gateway_provider, api_key_secret) VALUES ($1, 'stripe', $2)",
    [books.companyId, encrypt('sk_test')],
  );
  await query(
    "INSERT INTO memorized_reports (company_id, user_id, name, report_type, config) VALUES ($1, $2, 'Mine', 'x', '{}')",
    [books.companyId, owner.userId],
  );
  // As older versions stored it.
  await query("INSERT INTO vendors (company_id, vendor_name, tax_id) VALUES ($1, 'Ann', '12-3456789')", [
    books.companyId,
  ]);
  // From here on the file is made hostile to the target's neighbours: its metadata, whole tables
  // and single rows claim things that an import must not believe. The sale of 100 stays intact, so
  // that there is still something to bring in.
  const file = await fileOf(books.companyId);
  const other = await shop();
  // As another installation would have written it, where user 1 is somebody else.
  Object.assign(file.metadata, {
    key_digest: 'other',
    people: { [owner.userId]: '2020-01-01T00:00:00+00:00' },
    exported_by: 7,
  });
  const stranger = { id: 990, username: 'x', email: 'x@example.com', password_hash: 'x', is_primary_admin: true };
  // None of these tables belongs to a company's books, and no_table isn't in the database at all.
  // The import has to pass over them without failing, which the status 200 and the unchanged count
  // show together.
  Object.assign(file.tables, {
    users: [stranger],
    company_users: [{ id: 990, company_id: other.books.companyId, user_id: owner.userId, role_id: 1 }],
    system_settings: [{ key: 'backup_dir_full', value: '/tmp' }],
    app_secrets: [{ secret_name: 'x', secret_value: 'x' }],
    no_table: [{ id: 1 }],
  });
  file.tables.companies!.push({ id: other.books.companyId, name: 'Taken over', created_at: '2020-01-01' });
  // A row that claims another company for itself. It must still end up in the target: the balances
  // below are complete there, and empty in the other company.
  file.tables.accounts![0].company_id = other.books.companyId;
  // One sum over the five tables that the file tries to reach. A row too many in one of them
  // changes the number, and so would the company "Taken over" if it were created.
  const count = async () =>
    (
      await query(`SELECT (SELECT count(*) FROM users) + (SELECT count(*) FROM company_users)
      + (SELECT count(*) FROM system_settings) + (SELECT count(*) FROM app_secrets) + (SELECT count(*) FROM companies) AS count`)
    ).rows[0].count;

  const target = await owner.createCompany('Target');
  // Counted only after the target exists, since creating it adds to companies itself.
  const before = await count();
  const form = new FormData();
  form.append('file', new Blob([JSON.stringify(file)]), 'books.json');
  const { status, body } = await target.post(importPath(target), form);
  assert.deepEqual([status, body.result?.emptied_fields], [200, ['payment_gateway_settings.api_key_secret']]);
  assert.equal(await count(), before);
  assert.deepEqual(await readBalances(target.companyId), { Checking: 100, Sales: 100 });
  assert.deepEqual(await readBalances(other.books.companyId), {});
  const { rows } = await query('SELECT count(*)::integer AS reports FROM memorized_reports WHERE company_id = $1', [
    target.companyId,
  ]);
  assert.equal(rows[0].reports, 0, "Somebody else's own reports are not for whoever imports.");
  const { rows: vendors } = await query('SELECT tax_id FROM vendors WHERE company_id = $1', [target.companyId]);
  // The tax number was stored as plain text, so emptySecrets leaves it alone even under a foreign
  // key digest, and encryptPlainValues encrypts it afterwards. Decrypting the stored value proves
  // both.
  assert.equal(decrypt(vendors[0].tax_id), '12-3456789');
});

test('a file opens no bank account to a company that has not linked it', async () => {
  const [firm, former] = [await shop(), await shop()];
  // One statement writes both kinds of bank link: a feed with a row of its history, and a
  // connection with its account. The history row requires its feed, so an import that drops the
  // feed has to drop that row too, or the reference would fail.
  const link = (companyId: number, id: string) =>
    query(
      `WITH feed AS (INSERT INTO stripe_fc_accounts (company_id, stripe_account_id) VALUES ($1, $2) RETURNING id),
         connection AS (
           INSERT INTO bank_sync_connections (company_id, remote_connection_id) VALUES ($1, $1) RETURNING id
         ), mapping AS (
           INSERT INTO bank_sync_accounts (company_id, connection_id, teller_account_id) SELECT $1, id, $2 FROM connection
         )
       INSERT INTO stripe_fc_refresh_history (company_id, account_id, refresh_type) SELECT $1, id, 'balance' FROM feed`,
      [companyId, id],
    );
  // array_agg over no rows gives null, so null stands for a company without any link of that kind.
  const linked = async ({ companyId }: CompanySession) =>
    (
      await query(
        `SELECT (SELECT array_agg(stripe_account_id) FROM stripe_fc_accounts WHERE company_id = $1) AS feeds,
           (SELECT array_agg(teller_account_id) FROM bank_sync_accounts WHERE company_id = $1) AS older`,
        [companyId],
      )
    ).rows[0];
  await link(firm.books.companyId, 'firm');
  await link(former.books.companyId, 'own');
  const [theirs, own] = [await fileOf(firm.books.companyId), await fileOf(former.books.companyId)];
  // As if it were a file of the company itself.
  const backupData = { ...theirs, metadata: own.metadata };
  // With the company's own metadata and its id in the rows, the firm's file passes for the
  // company's own in holdCompany. Only the comparison with the links that the company has now can
  // still tell 'firm' apart.
  for (const row of Object.values(backupData.tables).flat())
    if (row.company_id) row.company_id = own.metadata.company_id;
  // Gives the error of the answer, or undefined where the import succeeded. Without
  // overwriteExisting in the request the books are replaced, which is why 'own' is gone after the
  // second file and 'firm' hasn't taken its place.
  const bring = async (data: object) =>
    (await former.books.post(importPath(former.books), { backupData: data })).body.error;
  assert.equal(await bring(own), undefined);
  assert.deepEqual(await linked(former.books), { feeds: ['own'], older: ['own'] });
  assert.equal(await bring(backupData), undefined);
  assert.deepEqual(await linked(former.books), { feeds: null, older: null });
});

test('former punch links keep nobody from replacing the books, and follow their employee', async () => {
  const [firm, other] = [await shop(), await shop()];
  await query(
    `WITH anna AS (INSERT INTO employees (company_id, first_name, last_name) VALUES ($1, 'Anna', 'Berg') RETURNING id)
     INSERT INTO time_clock_ended_links (company_id, employee_id, link_token, link_digest, reason)
     SELECT $1, id, $2, 'digest', 'rotated' FROM anna`,
    [firm.books.companyId, encrypt('token')],
  );
  const backupData = await fileOf(firm.books.companyId);
  // The same file goes first into the company it came from, then into a stranger. Both must accept
  // it, but only the first may have the ended link afterwards.
  for (const { books } of [firm, other]) {
    const { status, body } = await books.post(importPath(books), { backupData });
    assert.equal(status, 200, JSON.stringify(body));
  }
  // Asks for all companies at once, so a link copied into the other one would be a second row. The
  // join drops a link whose employee is missing or belongs to another company, so Anna's row also
  // proves that the reference holds after her record was replaced.
  const { rows } = await query(
    `SELECT link.company_id, first_name FROM time_clock_ended_links link
       JOIN employees employee ON employee.id = employee_id AND employee.company_id = link.company_id`,
  );
  assert.deepEqual(rows, [{ company_id: firm.books.companyId, first_name: 'Anna' }]);
});

test('a company of a group moves, and knows its sister again in its own file', async () => {
  const [mill, bakery] = [await openTradingCompany(owner, 'Mill'), await openTradingCompany(owner, 'Bakery')];
  await mill.sell(bakery, '2026-03-01', 100);
  // Builds the fields of one end of the transfer: side('source', mill) gives source_company_id,
  // source_cash_account_id and source_offset_account_id.
  const side = (name: string, { companyId, accounts }: typeof mill) => ({
    [`${name}_company_id`]: companyId,
    [`${name}_cash_account_id`]: accounts['Business Checking'],
    [`${name}_offset_account_id`]: accounts['Long-Term Loan'],
  });
  const transfer = { transfer_date: '2026-07-01', amount: 250, ...side('source', mill), ...side('dest', bakery) };
  const sent = done(await owner.post('/api/consolidation/transfers', transfer));
  // An elimination has a line for an account of each company, so it belongs to neither one's
  // books. Replacing the mill's accounts would tear it apart if they came back under other ids.
  await query(
    `WITH own_group AS (INSERT INTO consolidation_groups (name, owner_user_id, parent_company_id) VALUES ('Ours', $1, $2) RETURNING id),
       run AS (INSERT INTO consolidation_runs (group_id, period_start, period_end)
         SELECT id, '2026-01-01', '2026-12-31' FROM own_group RETURNING id),
       entry AS (INSERT INTO elimination_entries (run_id, entry_type) SELECT id, 'manual' FROM run RETURNING id)
     INSERT INTO elimination_entry_lines (entry_id, company_id, account_id, debit, credit)
     SELECT entry.id, company_id, accounts.id, 5, 5 FROM entry, accounts WHERE accounts.id = ANY ($3)`,
    [owner.userId, mill.companyId, [mill.accounts.Inventory, bakery.accounts.Inventory]],
  );
  const backupData = await fileOf(mill.companyId);
  const copy = await owner.createCompany('Copy');
  // The two partners are those of the invoice and of the transfer's entry. The function reads
  // balances, which is declared below it; that works because its first call comes after that line.
  const partnersAfterImport = async (books: CompanySession) => {
    done(await books.post(importPath(books), { backupData }));
    assert.deepEqual(await readBalances(books.companyId), balances);
    const { rows } = await query(
      `SELECT intercompany_partner_company_id AS partner FROM invoices WHERE company_id = $1
       UNION ALL SELECT intercompany_partner_company_id FROM transactions WHERE company_id = $1 AND transaction_type = $2`,
      [books.companyId, 'Intercompany Transfer'],
    );
    return rows.map((row) => row.partner);
  };
  const balances = await readBalances(mill.companyId);
  // A copy is not the company that the sister dealt with, so both references are emptied, while
  // the amounts stay the same.
  assert.deepEqual(await partnersAfterImport(copy), [null, null]);
  // The transfer itself stays where both companies are, and so owns no entry here.
  const { rows } = await query(
    "SELECT id FROM transactions WHERE company_id = $1 AND transaction_type LIKE 'Interc%'",
    [copy.companyId],
  );
  done(await copy.post(`/api/transactions/${rows[0].id}/void`));
  // Twice, since the file stays what it was.
  for (const _ of ['first', 'second'])
    assert.deepEqual(await partnersAfterImport(mill), [bakery.companyId, bakery.companyId]);
  // What is shared with the sister still names the same records, and is taken back on both sides.
  const { rows: eliminated } = await query('SELECT account_id FROM elimination_entry_lines ORDER BY company_id');
  assert.deepEqual(
    eliminated.map((line) => line.account_id),
    [mill.accounts.Inventory, bakery.accounts.Inventory],
  );
  // In the mill the entry still belongs to the transfer and can't be voided alone, unlike the one
  // in the copy. Voiding the transfer itself then clears the loan in both companies, which shows
  // that its references to both entries survived two imports.
  const alone = await mill.post(`/api/transactions/${sent.source_transaction_id}/void`);
  assert.match(alone.body.error, /belongs to/);
  done(await owner.post(`/api/consolidation/transfers/${sent.id}/void`));
  for (const { companyId } of [mill, bakery])
    assert.equal((await readBalances(companyId))['Long-Term Loan'], undefined);
});

test('a file added to existing books continues their accounts, and keeps to their rules', async () => {
  const [first, second] = [await shop(), await shop()];
  await first.sell('2026-01-05', 100);
  await second.sell('2026-02-05', 20);
  const file = await fileOf(first.books.companyId);
  // Gives the number of known records on success and the text of the refusal otherwise, so one
  // helper serves both halves of the test.
  const add = async (backupData: unknown) => {
    const { status, body } = await second.books.post(importPath(second.books), {
      backupData,
      overwriteExisting: false,
    });
    return status === 200 ? body.result.records_known : (body.details ?? body.error);
  };
  assert.equal(await add(file), 8 + 2, 'The accounts and the dimensions are those of every company.');
  // The file's 100 came to the 20 that were there, on the same two accounts: 120 each, and no
  // second Checking or Sales beside them.
  assert.deepEqual(await readBalances(second.books.companyId), { Checking: 120, Sales: 120 });

  // Each case changes a clone, so that no refusal is owed to the damage of the case before.
  const changed = (change: (tables: Record<string, any[]>) => void) => {
    const copy = structuredClone(file);
    change(copy.tables);
    return copy;
  };
  // Pairs of what is sent and the refusal expected for it. With one debit set to 99.00 the two
  // sides of "Rolls" no longer meet; without its transaction the lines have no entry to belong to.
  // The last case sends undefined, which JSON leaves out, so the server sees no backupData at all.
  const refusals: [unknown, RegExp][] = [
    [
      changed((tables) => Object.assign(tables.transaction_entries![0], { debit: '99.00' })),
      /^The entry "Rolls" of 2026-01-05 does not balance/,
    ],
    [
      changed((tables) => tables.transactions!.pop()),
      /among the transaction entries has no transaction_id, or one that the file/,
    ],
    [changed((tables) => tables.accounts!.push(tables.accounts![0])), /^Two accounts of the file have one id/],
    [
      changed((tables) =>
        Object.assign(
          tables.accounts!.find((account) => account.account_name === 'Sales'),
          { account_type: 'Bank' },
        ),
      ),
      /^The account "Sales" is of the type Income here and Bank in the file/,
    ],
    [{ metadata: file.metadata }, /^Invalid backup file format$/],
    [{ ...file, metadata: {} }, /^Invalid backup file format - missing metadata$/],
    [undefined, /^Backup data is required$/],
  ];
  for (const [given, expected] of refusals) assert.match(await add(given), expected);
  // The file's sale of 2026-01-05 now falls into the locked period, although the same file was
  // accepted before. The balances afterwards are still 120, so none of the refused files left
  // anything behind.
  await query("UPDATE companies SET lock_date = '2026-01-31' WHERE id = $1", [second.books.companyId]);
  assert.match(await add(file), /on or before the lock date \(2026-01-31\)/);
  assert.deepEqual(await readBalances(second.books.companyId), { Checking: 120, Sales: 120 });
});

test('a file becomes a company of its own once, and one that is refused leaves none behind', async () => {
  const { books, sell } = await shop();
  await sell('2026-01-05', 100);
  const backupData = await fileOf(books.companyId);
  const companies = async () =>
    (await owner.get('/api/companies/all')).body.companies.map((company: { name: string }) => company.name);
  const before = await companies();
  const request = { asNewCompany: true, newCompanyName: 'Second shop', request_key: 'second-shop' };
  const unbalanced = structuredClone(backupData);
  unbalanced.tables.transaction_entries!.pop();
  // Uses the same request_key as the imports that succeed later. The key is handled inside the
  // transaction, so a refusal is rolled back with it and doesn't become the answer to the next
  // try.
  const refused = await books.post(importPath(books), { ...request, backupData: unbalanced });
  assert.match(refused.body.details, /does not balance/);
  assert.equal((await books.post(importPath(books), { ...request, newCompanyName: ' ', backupData })).status, 400);
  assert.deepEqual(await companies(), before);

  // The elements are awaited in turn, so the second request is sent when the first is answered. It
  // gets the stored answer, with the same company_id, and "Second shop" appears in the list once.
  const [first, second] = [
    await books.post(importPath(books), { ...request, backupData }),
    await books.post(importPath(books), { ...request, backupData }),
  ];
  assert.deepEqual(first.body, second.body);
  assert.deepEqual((await companies()).toSorted(), [...before, 'Second shop'].toSorted());
  assert.deepEqual(await readBalances(first.body.result.company_id), { Checking: 100, Sales: 100 });
  assert.deepEqual(await readBalances(books.companyId), { Checking: 100, Sales: 100 });
});

test('administrators of the company alone take its file out or bring one in', async () => {
  const { books } = await shop();
  const base = `/api/companies/${books.companyId}/backup`;
  // A file that really exists, so the refusals below are about who asks and not about a missing
  // path.
  const { file_path: filePath } = (await books.post(`${base}/export`)).body.result;
  for (const role of ['manager', 'viewer']) {
    const member = await books.addMember(role);
    const answers = [
      await member.post(`${base}/export`),
      await member.post(`${base}/import`, { filePath }),
      await member.post(`${base}/import-data`, { backupData: {} }),
    ];
    // Even the empty backupData is answered with 403, so the role is looked at before the content.
    assert.deepEqual(
      answers.map(({ status, body }) => [status, body.error]),
      [
        [403, 'Only admins can export company data'],
        [403, 'Only admins can import company data'],
        [403, 'Only admins can import company data'],
      ],
    );
  }
  // Nor do they read it in a company of their own.
  for (const user of [await server.register(), await books.addMember('contractor')]) {
    // In a company of their own they may import, so the role no longer stops them; what remains is
    // whether this very file is available to them. The contractor even belongs to the company it
    // came from.
    const own = await user.createCompany();
    assert.deepEqual((await own.get('/api/companies/backups/list')).body.backups, []);
    for (const refused of [
      await own.post(`/api/companies/${own.companyId}/backup/import`, { filePath }),
      await own.get(`/api/companies/backups/download?path=${encodeURIComponent(filePath)}`),
    ])
      assert.deepEqual(
        [refused.status, refused.body],
        [403, { error: 'That file is not one of the company backups available to you.', permissionDenied: true }],
      );
  }
  assert.equal((await books.post(`${base}/import`, {})).body.error, 'File path is required');
});

test('the file of an older version, which kept less about its entries, makes books like any other', async () => {
  const { books, accounts, sell } = await shop();
  const years = ['2022-12-31', '2023-12-31', '2024-12-31'];
  // Sells 100, 101 and 102 on the last days of three years and closes each year before the next
  // sale, so the file holds three closings that follow one another.
  for (const [index, fiscalYearEnd] of years.entries()) {
    await sell(fiscalYearEnd, 100 + index);
    assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd })).status, 200);
  }
  const { body: customer } = await books.post('/api/customers', { customer_name: 'Harbour Hotel' });
  const { body: north } = await books.post('/api/classes', { name: 'North' });
  const items = [{ description: 'Rolls', quantity: 1, unit_price: 7, account_id: accounts.Sales }];
  const invoice = { customer_id: customer.id, invoice_date: '2026-01-05', status: 'sent', class_id: north.id, items };
  assert.ok((await books.post('/api/invoices', invoice)).status < 300);
  const file = await fileOf(books.companyId);
  // What is deleted here has to be worked out again by completeOlderBooks, which is told that the
  // file has no tracking_dimensions. The invoice still has its class_id, from which the tag
  // "North" can come.
  for (const table of ['tracking_assignments', 'tracking_dimension_values', 'tracking_dimensions'])
    delete file.tables[table];
  for (const closing of file.tables.fiscal_year_closings!) delete closing.covers_from;
  for (const entry of file.tables.transactions!) {
    delete entry.owner_type;
    delete entry.owner_id;
  }

  const target = await owner.createCompany();
  assert.equal((await target.post(importPath(target), { backupData: file })).status, 200);
  const { rows: entries } = await query(
    'SELECT id, owner_type FROM transactions WHERE company_id = $1 AND transaction_date >= $2 ORDER BY id',
    [target.companyId, years[2]],
  );
  // From 2024-12-31 on, in the order of their ids: the sale, which nothing owns, the closing of
  // that year and the invoice of 2026.
  assert.deepEqual(
    entries.map((entry) => entry.owner_type),
    [null, 'year closing', 'invoice'],
  );
  const { rows: tags } = await query(
    `SELECT value.name FROM tracking_assignments tag
     JOIN tracking_dimension_values value ON value.id = tag.value_id
     WHERE tag.company_id = $1 AND tag.entity_type = 'invoice'`,
    [target.companyId],
  );
  assert.deepEqual(tags, [{ name: 'North' }]);
  const closed = async () =>
    (await target.get('/api/accounting/fiscal-year-closings')).body.map((each: any) => each.fiscal_year_end);
  assert.equal((await target.delete('/api/accounting/close-year/2022-12-31')).status, 200);
  assert.deepEqual(await closed(), ['2024-12-31', '2023-12-31'], 'Each closing covers its own year alone.');
});

test('whatever ends an import or an export, the books are those of before or those of the file', async () => {
  const original = await shop();
  await original.sell('2026-01-05', 100);
  const addAccount = (companyId: number) =>
    `INSERT INTO accounts (company_id, account_name, account_type) VALUES (${companyId}, 'Of the file', 'Income')`;
  await query(addAccount(original.books.companyId));
  const { file_path } = await exportCompanyData(original.books.companyId, null, join(folder, 'whole.json'));
  // Takes the lock first, then starts the work without awaiting it. reachedBy gives the database
  // process that has come to wait at the lock, and that one is terminated, so the work ends at a
  // chosen point and not at a random moment. It has to reject before the barrier is lifted.
  const endAt = async (lock: string, work: () => Promise<unknown>) => {
    const barrier = await raiseBarrier(lock);
    const running = work();
    await query('SELECT pg_terminate_backend($1)', [await barrier.reachedBy(running)]);
    await assert.rejects(running);
    await barrier.lift();
  };

  const { books, sell } = await shop();
  await sell('2026-01-05', 7);
  const { companyId } = books;
  // Each lock stops the import at a later step. SHARE lets accounts be read but not deleted from.
  // The uncommitted account has the name of one in the file, so the import waits when it writes
  // its own; the replica role spares that insert the check of its company, whose lock would stop
  // the import already in holdCompany. The locked user holds up the deferred references.
  for (const lock of [
    // The file has been read.
    `SELECT FROM companies WHERE id = ${companyId} FOR UPDATE`,
    // Some of the former rows are deleted,
    'LOCK TABLE accounts IN SHARE MODE',
    // or some of the new ones written,
    `SET LOCAL session_replication_role = replica; ${addAccount(companyId)}`,
    // or all, and their references are looked at.
    `SELECT FROM users WHERE id = ${owner.userId} FOR UPDATE`,
  ]) {
    await endAt(lock, () =>
      importCompanyData(file_path, { targetCompanyId: companyId, actor, overwriteExisting: true }),
    );
    // The file would bring 100, so 7 means that neither its rows came nor the former ones went.
    // The lock is the message, to tell which step failed.
    assert.deepEqual(await readBalances(companyId), { Checking: 7, Sales: 7 }, lock);
  }

  const backups = join(folder, 'cut');
  // Plain reading waits for nothing weaker than ACCESS EXCLUSIVE. The folder is used by this
  // export alone and must exist by then, since readdirSync throws otherwise; that it is empty
  // shows that no half-written file remains.
  await endAt('LOCK TABLE transaction_entries IN ACCESS EXCLUSIVE MODE', () =>
    exportCompanyData(original.books.companyId, null, join(backups, 'cut.json')),
  );
  assert.deepEqual(readdirSync(backups), []);
});
