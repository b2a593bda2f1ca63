/*
 * Exports companies to files and imports them again, then compares both sides in the database that
 * the test server uses. Three tests call the export and import functions directly and choose the
 * file's path, while the last two go through the HTTP routes, which also brings in the default
 * folder, the list of files and the wording of refusals. Server, owner and test folder are shared
 * by all tests, but each test works on companies of its own. An import into another company has to
 * give records new ids and switch off what would act by itself, while one into the file's own
 * company has to restore everything as it was.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { plantNeighbour } from '../../../../tools/testing/neighbour.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, query } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { ofCompany, readCatalog, refersTo, transferableTables } from '../tables/catalog.ts';
import { exportCompanyData } from './company-export.ts';
import { importCompanyData } from './company-import.ts';

const folder = makeTestFolder();
// Comes before the server starts, so that whatever is looked up by the home directory lies in the
// test's folder and not in that of whoever runs the tests.
process.env.HOME = folder;
const server = await startTestServer();
const owner = await server.register();
const actor = { id: owner.userId, ip: '127.0.0.1' };

/** How many rows of each table are the company's. */
async function countRows(companyId: number): Promise<Record<string, number>> {
  const catalog = await readCatalog(database);
  const counts: Record<string, number> = {};
  for (const table of transferableTables(catalog)) {
    // Without the cast the count would be a bigint, which the driver hands over as text. `$1` is
    // the company in the condition that `ofCompany` writes, the same one by which the export
    // selects its rows.
    const { rows } = await query(
      `SELECT count(*)::integer AS count FROM ${table.name} WHERE ${ofCompany(table, catalog)}`,
      [companyId],
    );
    // Empty tables are left out, so a table that lost all its rows shows up as a missing key when
    // two results are compared.
    if (rows[0].count > 0) counts[table.name] = rows[0].count;
  }
  return counts;
}

test('a row of every table arrives, and no reference leads back to the company that it came from', async () => {
  // One conspicuous number serves as the id of the user and of the company, and below also as that
  // of the adjustment and the product. Wherever it still stands in a row of the copy, a reference
  // was not translated.
  const id = 900_000;
  await query("INSERT INTO users (id, username, email, password_hash) VALUES ($1, 'neighbour', 'n@example.com', '')", [
    id,
  ]);
  await plantNeighbour(id);
  const catalog = await readCatalog(database);
  // Every column together with its table: first to prepare the planted rows, and after the import
  // to search the copy for references.
  const columns = transferableTables(catalog).flatMap((table) => table.columns.map((column) => ({ table, column })));
  for (const { table, column } of columns) {
    // What an id names is a kind of record there, and no text.
    const { ids } = column;
    // `ids` tells what a column's numbers refer to. In this form the kind of record stands in
    // another column of the same row, so that one needs a real kind before the import can find out
    // which table is meant.
    if (ids && typeof ids === 'object' && 'typeColumn' in ids)
      await query(`UPDATE ${table.name} SET ${ids.typeColumn} = 'invoice' WHERE ${ofCompany(table, catalog)}`, [id]);
  }
  await query(
    'INSERT INTO inventory_adjustment_items (adjustment_id, product_id, quantity_change, unit_cost) VALUES ($1, $1, 1, 1)',
    [id],
  );
  // Links to banks stay with the company that has made them.
  for (const { name, facts } of catalog.tables.values())
    if (facts.reaches) await query(`DELETE FROM ${name} WHERE company_id = $1`, [id]);
  const { file_path, records_exported } = await exportCompanyData(id, null, join(folder, 'all.json'));
  const copy = await owner.createCompany();
  const bring = (targetCompanyId: number) =>
    importCompanyData(file_path, { targetCompanyId, actor, overwriteExisting: true });
  // Both numbers count the row of the company itself too, since the export puts `companies` before
  // the other tables.
  assert.equal((await bring(copy.companyId)).records_imported, records_exported);

  // The log is compared apart from the rest, because the copy has events of its own there. In all
  // other tables the copy must have exactly as many rows as its model.
  const { accounting_audit_log: events, ...copied } = await countRows(copy.companyId);
  const { accounting_audit_log: _, ...planted } = await countRows(id);
  assert.equal(events, 3, 'The log keeps what happened here before: it was created, and now replaced.');
  assert.deepEqual(copied, planted);
  const leading: string[] = [];
  for (const { table, column } of columns) {
    // References to users may stay the same: within one installation the same id is the same
    // person. Only references to other tables have to change.
    if (!column.ids || typeof column.ids === 'string' || refersTo(column, 'users')) continue;
    // Compared as text, since ids are kept in columns of different types. No column is selected,
    // as the number of rows is all that matters.
    const { rowCount } = await query(
      `SELECT FROM ${table.name} WHERE ${ofCompany(table, catalog)} AND ${column.name}::text = $2::text`,
      [copy.companyId, id],
    );
    if (rowCount > 0) leading.push(`${table.name}.${column.name}`);
  }
  assert.deepEqual(leading, []);
  assert.equal((await bring(id)).records_imported, records_exported, 'The log of its own company stays, and counts.');
});

test('values of every type arrive as they were', async () => {
  // `kept` is NOT NULL, so the import would fail if a JSON null arrived as an empty column.
  // `doubled` is computed by the database, and an insert that names a value for it would be
  // refused.
  await query(`CREATE TABLE samples (company_id INTEGER PRIMARY KEY REFERENCES companies, day DATE, moment TIMESTAMPTZ,
    hour TIME, exact NUMERIC, cents NUMERIC(15,2), counter BIGINT, share FLOAT8, small SMALLINT, flag BOOLEAN, file BYTEA,
    words TEXT, code VARCHAR(9), codes TEXT[], numbers INTEGER[], kept JSONB NOT NULL, facts JSONB, nothing JSONB, notes JSON,
    doubled BIGINT GENERATED ALWAYS AS (counter * 2) STORED)`);
  const [original, copy] = [await owner.createCompany(), await owner.createCompany()];
  // Values that a careless way through JSON would change: 9007199254740993 is 2^53 + 1 and would
  // be read as 9007199254740992, and `exact` has more digits than a floating-point number holds.
  // The empty `code` must not become NULL, nor the JSON text in `notes` a bare word. `nothing` is
  // empty in the only row, so the file leaves that column out altogether.
  await query(
    `INSERT INTO samples VALUES ($1, '2024-02-29', '2026-01-01 10:00:00.123456+02', '23:59:59', 0.1234567890123456789012,
       9999999999999.99, 9007199254740993, 0.1, 7, false, '\\x00ff0a22', E'Größe "12"\\n\\\\ \u2028 😀', '', ARRAY['a,"b"', NULL],
       ARRAY[1, 2], 'null', '{"a": null, "b": [1.5, "x"]}', NULL, '"text"')`,
    [original.companyId],
  );
  const { file_path } = await exportCompanyData(original.companyId, null, join(folder, 'types.json'));
  await importCompanyData(file_path, { targetCompanyId: copy.companyId, actor, overwriteExisting: true });
  // The driver turns JSON into JavaScript values, which rounds `exact` and makes a JSON null equal
  // to an empty column. As text they stay apart: 'null' for `kept`, and null for `nothing`.
  const { rows } = await query(
    "SELECT to_jsonb(samples) - 'company_id' AS row, exact::text, kept::text, facts::text, nothing::text, notes::text FROM samples",
  );
  assert.equal(rows.length, 2);
  assert.equal(rows[0].exact, '0.1234567890123456789012');
  // The rows come in no particular order, which does no harm: one is checked against the literal
  // above, and the other has to equal it.
  assert.deepEqual(rows[1], rows[0]);
});

test('a template that is for nobody arrives switched off, and whoever imports is told', async () => {
  const [original, copy] = [await owner.createCompany(), await owner.createCompany()];
  const { accounts } = await openBooks(original.companyId);
  const entries = [
    { account_id: accounts.Rent, debit: 900, credit: 0 },
    { account_id: accounts.Checking, debit: 0, credit: 900 },
  ];
  // `entity_id` 0 names no record, so the import has nothing to translate it to and must leave it
  // as it is. The start lies thirty days ahead, so that nothing falls due during the test.
  const memorized = await original.post('/api/memorized-transactions', {
    ...{ transaction_type: 'transaction', template_name: 'Rent', entity_type: 'none', entity_id: 0 },
    ...{ frequency: 'monthly', start_date: addDays(todayLocal(), 30), auto_create: true },
    template_data: { description: 'Rent', entries },
  });
  assert.equal(memorized.status, 201, JSON.stringify(memorized.body));
  const { file_path } = await exportCompanyData(original.companyId, null, join(folder, 'rent.json'));
  const options = { targetCompanyId: copy.companyId, actor, overwriteExisting: true };
  assert.deepEqual((await importCompanyData(file_path, options)).paused, ['memorized_transactions']);
  const [arrived] = (await copy.get('/api/memorized-transactions')).body;
  assert.deepEqual([arrived.template_name, arrived.entity_id, arrived.status], ['Rent', 0, 'ended']);
});

test('a company moves: its books go on elsewhere, and act on nobody before somebody wants it', async () => {
  // Quotation marks and the slash can't stay in the name of a folder. Without them the blanks on
  // both sides of the slash meet, which is why the pattern for the path below expects two in a
  // row.
  const original = await owner.createCompany('Harbour "Hotel" / 2');
  const post = async (path: string, body: object) => {
    const answer = await original.post(path, body);
    assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  const { id: customer_id } = await post('/api/customers', { customer_name: 'Anna' });
  const items = [{ description: 'Rolls', quantity: 3, unit_price: 12.35 }];
  const invoice = await post('/api/invoices', { customer_id, invoice_date: '2026-01-05', items, status: 'sent' });
  await query(
    `INSERT INTO invoice_attachments (company_id, invoice_id, file_name, file_size, file_data) VALUES ($1, $2, 'a.pdf', 2, 'hi')`,
    [original.companyId, invoice.id],
  );
  const { plan } = await post('/api/subscription-plans', {
    plan_name: 'Club',
    amount: 30,
    billing_interval: 'monthly',
  });
  // Not due yet: the server would bill it by itself while this test runs.
  await post('/api/subscriptions', { customer_id, plan_id: plan.id, start_date: '2099-01-01' });
  // The customer's id is text within JSON here, where no foreign key points it out. The import has
  // to find it there and put in the id of the copied customer.
  const config = { customerId: String(customer_id), startDate: '2026-01-01' };
  await post('/api/memorized-reports', { name: 'Anna', report_type: 'standard:sales', config });
  await query(
    `INSERT INTO payment_gateway_settings (company_id, gateway_provider, is_active, api_key_secret) VALUES ($1, 'stripe', true, $2)`,
    [original.companyId, encrypt('sk_test')],
  );
  await query("UPDATE companies SET fiscal_year_end = '06-30', lock_date = '2025-12-31' WHERE id = $1", [
    original.companyId,
  ]);

  // The id of the session is part of a text, such as 'session_12_7' for session 12. The copied
  // session gets another id, so the number within the text has to change with it.
  await query(
    `WITH session AS (
       INSERT INTO reconciliation_sessions (company_id, account_id, reconciliation_date, statement_date, statement_balance,
         beginning_balance, starting_balance, ending_balance, difference)
       SELECT company_id, id, '2026-01-31', '2026-01-31', 0, 0, 0, 0, 0 FROM accounts WHERE company_id = $1 LIMIT 1 RETURNING id
     )
     UPDATE transaction_entries SET is_reconciled = 1, reconciliation_batch_id = 'session_' || session.id || '_7'
     FROM session WHERE company_id = $1`,
    [original.companyId],
  );

  // No path is given, so the file goes to the company's own folder. That matters below, since the
  // import route takes only paths that the list of files contains.
  const exported = await post(`/api/companies/${original.companyId}/backup/export`, {});
  const file = exported.result.file_path;
  const { backups } = (await owner.get('/api/companies/backups/list')).body;
  assert.deepEqual([backups.length, backups[0].path, backups[0].company_name], [1, file, 'Harbour "Hotel" / 2']);
  assert.match(file, /Corvanta Pro Backups\/Harbour Hotel {2}2\/Harbour Hotel {2}2 [0-9 -]+\.json$/);

  const moved = await owner.createCompany('Moved');
  const path = `/api/companies/${moved.companyId}/backup/import`;
  const { status, body } = await moved.post(path, { filePath: file, overwriteExisting: true });
  // The target keeps its own name, as the import was not asked for a new company. An empty
  // `emptied_fields` says that no field had to be given up on the way.
  assert.deepEqual(
    [status, body.success, body.result?.company_name, body.result?.emptied_fields],
    [200, true, 'Moved', []],
  );
  assert.deepEqual(await readBalances(moved.companyId), await readBalances(original.companyId));

  // Gives the first row for the new company, whose id is `$1` in every one of these statements.
  const read = async (sql: string) => (await query(sql, [moved.companyId])).rows[0];
  const copy = await read('SELECT id, customer_id, updated_at FROM invoices WHERE company_id = $1');
  assert.equal(String((await read('SELECT file_data FROM invoice_attachments WHERE company_id = $1')).file_data), 'hi');
  assert.equal((await read('SELECT status FROM customer_subscriptions WHERE company_id = $1')).status, 'paused');
  assert.equal((await read('SELECT is_active FROM payment_gateway_settings WHERE company_id = $1')).is_active, false);
  assert.deepEqual((await read('SELECT config FROM memorized_reports WHERE company_id = $1')).config, {
    ...config,
    customerId: String(copy.customer_id),
  });
  assert.deepEqual(await read('SELECT fiscal_year_end, lock_date FROM companies WHERE id = $1'), {
    fiscal_year_end: '06-30',
    lock_date: '2025-12-31',
  });
  assert.deepEqual(
    await read(`SELECT 'session_' || session.id || '_7' = reconciliation_batch_id AS is_ticked
      FROM reconciliation_sessions session JOIN transaction_entries USING (company_id) WHERE company_id = $1`),
    { is_ticked: true },
  );
  // The entry knows its invoice, and the numbers go on.
  const edited = await moved.put(`/api/invoices/${copy.id}`, {
    customer_id: copy.customer_id,
    invoice_date: '2026-01-05',
    items: [{ ...items[0], quantity: 4 }],
    updated_at: copy.updated_at,
  });
  assert.equal(edited.status, 200, JSON.stringify(edited.body));
  // Four rolls at 12.35 are 49.40. If the edited invoice had lost its entry, the old 37.05 for
  // three rolls would remain beside the new amount.
  assert.equal((await readBalances(moved.companyId))['Accounts Receivable'], 49.4);

  // Without `overwriteExisting` the rows are to be added to those already there, and the invoice's
  // number is taken. The route answers 500 with its general sentence, and the actual reason is in
  // `details`.
  const again = await moved.post(path, { filePath: file });
  assert.deepEqual([again.status, again.body.error], [500, 'Failed to import company data']);
  assert.match(again.body.details, /already have another record "INV-0001" among the invoices/);

  // Back in its own company the file is no copy: everything goes on as it was when it was written.
  const before = await readBalances(original.companyId);
  // This invoice is newer than the file, so replacing the books has to remove it again.
  await post('/api/invoices', { customer_id, invoice_date: '2026-02-05', items });
  const own = `/api/companies/${original.companyId}/backup/import`;
  assert.equal((await original.post(own, { filePath: file, overwriteExisting: true })).status, 200);
  assert.deepEqual(await readBalances(original.companyId), before);
  const { rows } = await query(
    `SELECT subscription.status, gateway.is_active, report.user_id, entry.created_by
     FROM customer_subscriptions subscription JOIN payment_gateway_settings gateway USING (company_id)
     JOIN memorized_reports report USING (company_id) JOIN transactions entry USING (company_id) WHERE company_id = $1`,
    [original.companyId],
  );
  const { userId } = owner;
  // The join would give a row for each transaction, so a single one also shows that only the first
  // invoice's entry is left. Subscription and gateway are active here, unlike in the moved
  // company, and the users are still named.
  assert.deepEqual(rows, [{ status: 'active', is_active: true, user_id: userId, created_by: userId }]);
});

// Each of these letters takes two bytes in UTF-8, so the name has 510, while common file systems
// allow 255 for a file name. The default name also adds a blank, the moment and `.json` to that of
// the folder, 25 more bytes, so the folder's name has to leave room for them.
test('the longest name of a company fits into that of its file', async () => {
  const { companyId, post } = await owner.createCompany('Ё'.repeat(255));
  const answer = await post(`/api/companies/${companyId}/backup/export`);
  assert.equal(answer.status, 200, JSON.stringify(answer.body));
});
