import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import test from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { exportCompanyData } from '../../../backup/server/company/company-export.ts';
import { importCompanyData } from '../../../backup/server/company/company-import.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { recalculateAllAccountBalances } from '../../../ledger/server/journal/balances.ts';
import { markPay } from '../../../ledger/server/journal/journal-view.ts';
import { runIntegrityChecks } from '../../../support/server/health/data-integrity.ts';
import type { AppliedRepair, FindingCategory, ScanAnswer } from '../../common/review.ts';
import { applyRepairs } from './apply.ts';
import { repairKinds } from './kinds.ts';

process.env.LOG_FOLDER = makeTestFolder();

const server = await startTestServer();
const owner = await server.register();
const lockDate = '2026-01-31';
const [lockedDay, openDay] = ['2026-01-15', '2026-03-05'];

async function done(answer: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

const scan = async (books: CompanySession): Promise<ScanAnswer> => done(books.get('/api/review-repair/scan'));
const apply = (books: CompanySession, category: string, keys?: string[]) =>
  done(books.post('/api/review-repair/apply', { category, ...(keys ? { keys } : { all: true }) }));
const undo = (books: CompanySession, { id }: AppliedRepair) => books.post('/api/review-repair/undo', { logId: id });
const damage = async (statement: string, ...values: unknown[]) => {
  const { rowCount, rows } = await query(statement, values);
  assert.ok(rowCount > 0, 'Nothing was damaged');
  return rows[0];
};

/** Moves the balances along with lines that were written past the journal. */
const sumUp = (companyId: number) => transaction((client) => recalculateAllAccountBalances(client, companyId));

const tables = `transactions transaction_entries tracking_assignments custom_field_values invoices invoice_payments
  payment_refunds gateway_payments_unbooked accounts customer_payment_applications`.split(/\s+/);

/** Every row that a repair could touch, as text. */
async function readBooks(companyId: number): Promise<Record<string, string[]>> {
  const books: Record<string, string[]> = {};
  for (const table of tables) {
    const { rows } = await query<{ text: string }>(
      `SELECT (to_jsonb(stored) - 'updated_at')::text AS text FROM ${table} stored WHERE company_id = $1 ORDER BY id`,
      [companyId],
    );
    books[table] = rows.map((row) => row.text);
  }
  return books;
}

async function openShop() {
  const books = await owner.createCompany();
  const customer = (await done(books.post('/api/customers', { customer_name: 'Harbour Hotel' }))).id as number;
  const accounts = (await books.get('/api/accounts')).body as {
    id: number;
    account_name: string;
    account_type: string;
  }[];
  const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
  const add = async (accountName: string, accountType: string): Promise<number> =>
    (await done(books.post('/api/accounts', { accountName, accountType }))).id;
  const invoice = async (
    invoice_date: string,
    fields: object = {},
  ): Promise<{ id: number; entry: number; number: string }> => {
    const items = [{ description: 'Rooms', unit_price: 100 }];
    const { id } = await done(books.post('/api/invoices', { customer_id: customer, invoice_date, items, ...fields }));
    const { rows } = await query(
      'SELECT transaction_id AS entry, invoice_number AS number FROM invoices WHERE id = $1',
      [id],
    );
    return { id, ...rows[0] };
  };
  return { books, customer, account, add, invoice };
}

const copyEntry = async (id: number): Promise<number> => {
  const copy = await damage(
    `INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
     SELECT company_id, transaction_date, reference_number, 'invoice', total_amount FROM transactions WHERE id = $1 RETURNING id`,
    id,
  );
  await damage(
    `INSERT INTO transaction_entries (company_id, transaction_id, account_id, debit, credit, memo, transaction_date, entity_type, entity_id)
     SELECT company_id, $2, account_id, debit, credit, memo, transaction_date, entity_type, entity_id
     FROM transaction_entries WHERE transaction_id = $1 ORDER BY id`,
    id,
    copy.id,
  );
  return copy.id;
};

/** As a template has made an invoice on that day. Older versions didn't say which. */
const noteTemplate = (companyId: number, customerId: number, day: string, invoiceId: number | null) =>
  damage(
    `WITH template AS (
       INSERT INTO memorized_transactions (company_id, transaction_type, template_name, entity_type, entity_id, frequency, next_date, template_data)
       VALUES ($1, 'invoice', 'Rooms', 'customer', $2, 'monthly', $3, '{"tax_rate": 5, "line_items": [{"amount": 100}]}') RETURNING id
     )
     INSERT INTO memorized_transaction_history (company_id, memorized_transaction_id, created_date, occurrence_date, document_type, document_id)
     SELECT $1, id, $3, $3, 'invoice', $4 FROM template`,
    companyId,
    customerId,
    day,
    invoiceId,
  );

test('faults of every kind, some in locked months, are repaired once and undone to the cent', async () => {
  const { books, customer, account, add, invoice } = await openShop();
  const { companyId } = books;
  const income = account('Sales Revenue') ?? (await add('Sales Revenue', 'Income'));
  const allowance = await add('Allowance for Doubtful Accounts', 'Accounts Receivable');
  const other = await add('Other Trade', 'Income');
  const receivable = (
    await query("SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_receivable'", [
      companyId,
    ])
  ).rows[0].id;
  const taxed = { tax_rate: 5 };
  const planted: Record<string, number> = {};
  for (const day of [lockedDay, openDay]) {
    const tax = await invoice(day, taxed);
    await damage(
      "UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND memo LIKE 'Sales tax%'",
      tax.entry,
      income,
    );
    const doubtful = await invoice(day);
    await damage(
      'UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND debit > 0',
      doubtful.entry,
      allowance,
    );
    const misplaced = await invoice(day, { discount_amount: 10 });
    await damage(
      "DELETE FROM transaction_entries WHERE transaction_id = $1 AND memo = 'Invoice discount'",
      misplaced.entry,
    );
    const moved = await invoice(day);
    await damage(
      'UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND credit > 0',
      moved.entry,
      other,
    );
    await copyEntry((await invoice(day)).entry);
    const half = await invoice(day);
    await copyEntry(half.entry);
    await damage('DELETE FROM transaction_entries WHERE transaction_id = $1 AND credit > 0', half.entry);
    const gone = await invoice(day);
    await damage('DELETE FROM invoices WHERE id = $1 RETURNING id', gone.id);
    const stale = await invoice(day);
    await damage("UPDATE invoices SET balance_due = NULL, payment_status = 'partial' WHERE id = $1", stale.id);
    planted[day] = gone.entry;
    const unposted = await invoice(day, taxed);
    await damage('UPDATE invoices SET transaction_id = NULL WHERE id = $1', unposted.id);
    await damage('DELETE FROM transactions WHERE id = $1', unposted.entry);
    await noteTemplate(companyId, customer, day, unposted.id);
  }
  await invoice('2026-03-07', { items: [{ description: 'Rooms', unit_price: 0 }] });
  await noteTemplate(companyId, customer, '2026-03-07', null);
  await damage(
    `WITH dimension AS (
       INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural) VALUES ($1, 'season', 'Season', 'Seasons') RETURNING id
     ), value AS (
       INSERT INTO tracking_dimension_values (company_id, dimension_id, name) SELECT $1, id, 'Spring' FROM dimension RETURNING *
     ), field AS (
       INSERT INTO custom_field_definitions (company_id, entity_type, field_name) VALUES ($1, 'transaction', 'Boat') RETURNING id
     ), written AS (
       INSERT INTO custom_field_values (company_id, definition_id, entity_type, entity_id, field_value)
       SELECT $1, id, 'transaction', $2, 'Albatross' FROM field
     )
     INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT $1, dimension_id, id, 'transaction', $2 FROM value`,
    companyId,
    planted[openDay],
  );

  // Refunds, charges and payments that the books don't know.
  const bank = account('Business Checking');
  const refunded = await invoice(openDay);
  await done(
    books.post(`/api/customers/${customer}/payments`, {
      payment_date: openDay,
      payment_amount: 100,
      deposit_to_account_id: bank,
      applications: [{ invoice_id: refunded.id, amount_applied: 100 }],
    }),
  );
  await damage('UPDATE invoices SET amount_paid = 60 WHERE id = $1', refunded.id);
  await damage(
    `INSERT INTO payment_refunds (company_id, invoice_id, gateway_provider, gateway_payment_id, gateway_refund_id, refund_amount, gateway_status, refunded_at)
     VALUES ($1, $2, 'stripe', 'pi_1', 're_1', 40, 'succeeded', '2026-03-06')`,
    companyId,
    refunded.id,
  );
  await damage(
    `INSERT INTO payment_refunds (company_id, invoice_id, gateway_provider, gateway_payment_id, gateway_refund_id, refund_amount, gateway_status)
     VALUES ($1, $2, 'stripe', 'pi_1', 're_2', 40, 'Canceled')`,
    companyId,
    refunded.id,
  );
  const charged = await invoice(openDay);
  await damage(
    `INSERT INTO gateway_payments_unbooked (company_id, invoice_id, amount, gateway_provider, gateway_transaction_id, error)
     VALUES ($1, $2, 100, 'stripe', 'pi_9', 'no deposit account is set')`,
    companyId,
    charged.id,
  );
  const older = await invoice(openDay);
  await done(
    books.post(`/api/customers/${customer}/payments`, {
      payment_date: openDay,
      payment_amount: 30,
      deposit_to_account_id: bank,
      applications: [{ invoice_id: older.id, amount_applied: 30 }],
    }),
  );
  for (const amount of [20, 5]) {
    const paid = await done(
      books.post('/api/transactions', {
        transactionDate: openDay,
        description: 'Cash',
        entries: [
          { accountId: bank, debitAmount: amount },
          { accountId: receivable, creditAmount: amount, entityType: 'customer', entityId: customer },
        ],
      }),
    );
    await damage(
      'INSERT INTO invoice_payments (company_id, invoice_id, amount, payment_date, deposit_account_id, transaction_id) VALUES ($1, $2, $3, $4, $5, $6)',
      companyId,
      older.id,
      amount,
      openDay,
      bank,
      paid.transactionId,
    );
  }
  await damage('UPDATE invoices SET amount_paid = 55 WHERE id = $1', older.id);
  await damage(
    'UPDATE transaction_entries SET debit = debit + 1 WHERE transaction_id = $1 AND debit > 0',
    await copyPlain(companyId, bank, income),
  );
  await sumUp(companyId);
  await damage('UPDATE accounts SET balance = balance + 25 WHERE id = $1', bank);
  await damage('UPDATE companies SET lock_date = $2 WHERE id = $1', companyId, lockDate);

  const before = await readBooks(companyId);
  const found = await scan(books);
  assert.deepEqual(await readBooks(companyId), before, 'A scan changes nothing');
  const counts = (answer: ScanAnswer) =>
    Object.fromEntries(answer.categories.map((each) => [each.key, each.error ?? [each.count, each.repairable_count]]));
  assert.deepEqual(counts(found), {
    sales_tax_income: [2, 2],
    ar_allowance: [2, 2],
    // The halves lost a line too, but their copies come first.
    invoice_journal_mismatch: [6, 4],
    template_no_journal: [2, 2],
    template_zero_amount: [1, 0],
    unbalanced: [1, 0],
    orphan_invoice_journal: [2, 2],
    duplicate_invoice_journal: [4, 4],
    gateway_refund_no_journal: [1, 1],
    portal_payment_unbooked: [1, 1],
    invoice_balance_stale: [2, 2],
    legacy_invoice_payment: [2, 2],
    account_balance_drift: [1, 1],
  });
  for (const { key, items } of found.categories)
    for (const { fix, date } of items)
      if (fix && date && date <= lockDate && fix.action !== 'metadata')
        assert.deepEqual([key, fix.action, fix.date, fix.adjusted], [key, 'post', '2026-02-01', true]);

  // Duplicates go first, as the reasons of the others ask for.
  const order = ['duplicate_invoice_journal', ...found.categories.map((category) => category.key)];
  for (const key of order) {
    if (key === 'unbalanced' || key === 'template_zero_amount') continue;
    const { skipped } = await apply(books, key);
    assert.deepEqual(skipped, [], key);
  }
  const repaired = await scan(books);
  const left = repaired.categories.filter((category) => category.count > 0);
  assert.deepEqual(
    left.map((category: FindingCategory) => category.key),
    ['template_zero_amount', 'unbalanced'],
  );
  const key = found.categories[0]!.items[0]!.key;
  assert.equal((await apply(books, 'sales_tax_income', [key])).applied, 0, 'Nothing is repaired twice');

  // In any order but one: what stands on another repair comes back before it.
  assert.equal(repaired.history.length, 23);
  const olderOnes = repaired.history.filter((entry) => entry.category === 'legacy_invoice_payment');
  const toldBefore = found.categories.find((each) => each.key === 'legacy_invoice_payment')!.items;
  assert.deepEqual(new Set(olderOnes.map((entry) => entry.problem)), new Set(toldBefore.map((item) => item.problem)));
  for (const entry of repaired.history) {
    const answer = await undo(books, entry);
    assert.equal(answer.status, 200, `${entry.category}: ${JSON.stringify(answer.body)}`);
  }
  const after = await readBooks(companyId);
  for (const table of tables) assert.deepEqual(without(before[table]!, after[table]!), [], `${table} is as it was`);
  // The charge that was booked leaves a payment on record that is void, with the entry that takes its own back.
  const added = Object.fromEntries(tables.map((table) => [table, without(after[table]!, before[table]!).length]));
  assert.deepEqual(
    Object.entries(added).filter(([, count]) => count > 0),
    [
      ['transactions', 2],
      ['transaction_entries', 4],
      ['customer_payment_applications', 1],
    ],
  );
  assert.deepEqual(counts(await scan(books)), counts(found));
});

const without = (texts: string[], others: string[]) => texts.filter((text) => !others.includes(text));

async function copyPlain(companyId: number, bank: number, income: number): Promise<number> {
  const entry = await damage(
    `INSERT INTO transactions (company_id, transaction_date, transaction_type) VALUES ($1, $2, 'Deposit') RETURNING id`,
    companyId,
    openDay,
  );
  await damage(
    `INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     VALUES ($1, $2, $3, $4, 7, 0), ($1, $2, $3, $5, 0, 7)`,
    companyId,
    entry.id,
    openDay,
    bank,
    income,
  );
  return entry.id;
}

test('an entry that is wrong in several ways is corrected once, in whatever order its repairs are applied', async () => {
  const orders = [
    [
      'sales_tax_income',
      'ar_allowance',
      'invoice_journal_mismatch',
      'orphan_invoice_journal',
      'duplicate_invoice_journal',
    ],
    [
      'duplicate_invoice_journal',
      'orphan_invoice_journal',
      'invoice_journal_mismatch',
      'ar_allowance',
      'sales_tax_income',
    ],
  ];
  for (const order of orders) {
    const { books, account, add, invoice } = await openShop();
    const { companyId } = books;
    const allowance = await add('Allowance for Doubtful Accounts', 'Accounts Receivable');
    const harm = async (entry: number) => {
      await damage(
        "UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND memo LIKE 'Sales tax%'",
        entry,
        account('Sales Revenue'),
      );
      await damage(
        'UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND account_id = $3',
        entry,
        allowance,
        account('Accounts Receivable'),
      );
    };
    const days = [lockedDay, openDay];
    const sound = { tax_rate: 5, discount_amount: 10 };
    const [short, twice] = [[] as number[], [] as number[]];
    for (const day of days) {
      short.push((await invoice(day, sound)).entry);
      twice.push((await invoice(day, sound)).entry);
    }
    const balances = async () =>
      (
        await query('SELECT account_name, balance FROM accounts WHERE company_id = $1 AND balance <> 0 ORDER BY id', [
          companyId,
        ])
      ).rows;
    const right = await balances();
    for (const entry of [...short, ...twice]) await harm(entry);
    for (const entry of short)
      await damage("DELETE FROM transaction_entries WHERE transaction_id = $1 AND memo = 'Invoice discount'", entry);
    for (const entry of twice)
      await damage(
        "DELETE FROM transaction_entries WHERE transaction_id = $1 AND memo = 'Invoice discount'",
        await copyEntry(entry),
      );
    for (const day of days) {
      const gone = await invoice(day, sound);
      await harm(gone.entry);
      await damage('DELETE FROM invoices WHERE id = $1', gone.id);
    }
    await sumUp(companyId);
    await damage('UPDATE companies SET lock_date = $2 WHERE id = $1', companyId, lockDate);
    // What waits for another repair is offered again after it.
    for (const key of [...order, ...order]) await apply(books, key);
    const { categories, history } = await scan(books);
    assert.deepEqual(
      categories.filter((category) => category.count > 0),
      [],
    );
    assert.deepEqual(await balances(), right, order[0]);
    assert.deepEqual(history.map((entry) => entry.stale).filter(Boolean), []);
    const { rows } = await query<{ id: number }>('SELECT id FROM transactions WHERE company_id = $1', [companyId]);
    const { issues = [] } = (await runIntegrityChecks()).checks!.transactionBalance!;
    const unbalanced = issues.flatMap((group) => group.records.map((record) => record.id));
    assert.deepEqual(
      rows.filter(({ id }) => unbalanced.includes(id)),
      [],
      'A locked entry and what completes it balance together',
    );
  }
});

test('a payment that credited the allowance is moved by a remote accountant, whom the log names', async () => {
  const { books, customer, account, add, invoice } = await openShop();
  const { companyId } = books;
  const allowance = await add('Allowance for Doubtful Accounts', 'Accounts Receivable');
  const receivable = account('Accounts Receivable');
  const { id } = await invoice(openDay);
  await done(
    books.post(`/api/customers/${customer}/payments`, {
      payment_date: openDay,
      payment_amount: 40,
      deposit_to_account_id: account('Business Checking'),
      applications: [{ invoice_id: id, amount_applied: 40 }],
    }),
  );
  await damage(
    'UPDATE transaction_entries SET account_id = $2 WHERE company_id = $1 AND account_id = $3 AND credit > 0',
    companyId,
    allowance,
    receivable,
  );
  await sumUp(companyId);
  const found = (await scan(books)).categories.find((category) => category.key === 'ar_allowance')!.items[0]!;
  assert.match(found.problem, /^The payment credited Allowance for Doubtful Accounts \$40\.00 /);
  assert.deepEqual(
    found.fix!.lines.map((line) => [line.account_id, line.debit, line.credit]),
    [
      [receivable, 0, 40],
      [allowance, 40, 0],
    ],
  );

  const label = 'anna@example.org';
  const anna = { companyId, userId: null, actor: { id: -1, ip: '' }, name: label, who: { label } };
  const kind = repairKinds.find(({ key }) => key === 'ar_allowance')!;
  assert.equal((await applyRepairs(anna, kind, [found.key])).applied, 1);
  const { rows } = await query(
    `SELECT created_by, applied_by, audit.user_id, changes -> 'actor' AS actor
     FROM review_repair_log log JOIN transactions entry ON entry.id = correcting_transaction_id
     JOIN accounting_audit_log audit ON audit.entity_type = 'review_repair' AND audit.entity_id = log.id
     WHERE log.company_id = $1`,
    [companyId],
  );
  assert.deepEqual(rows, [{ created_by: owner.userId, applied_by: null, user_id: null, actor: { label } }]);
  assert.equal((await scan(books)).history[0]!.applied_by, label);
});

test('who saves an invoice after its tax was corrected is told to take the correction back', async () => {
  const { books, account, invoice } = await openShop();
  const { id, entry } = await invoice(openDay, { tax_rate: 5 });
  await damage(
    "UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND memo LIKE 'Sales tax%'",
    entry,
    account('Sales Revenue'),
  );
  await sumUp(books.companyId);
  await apply(books, 'sales_tax_income');
  await done(
    books.put(`/api/invoices/${id}`, { ...(await done(books.get(`/api/invoices/${id}`))), notes: 'Thank you' }),
  );
  const [repair] = (await scan(books)).history;
  assert.match(repair!.stale!, /may be corrected twice/);
  assert.equal(repair!.is_doubled, true);
  await done(undo(books, repair!));
  assert.deepEqual(
    (await scan(books)).categories.filter((category) => category.count > 0),
    [],
  );
});

test('the repair of an entry that is gone with its invoice leaves the list without touching anything', async () => {
  const { books, invoice } = await openShop();
  const { id, entry } = await invoice(openDay, { discount_amount: 10 });
  await damage("DELETE FROM transaction_entries WHERE transaction_id = $1 AND memo = 'Invoice discount'", entry);
  await sumUp(books.companyId);
  assert.equal((await apply(books, 'invoice_journal_mismatch')).applied, 1);
  await done(books.delete(`/api/invoices/${id}`));
  const before = await readBooks(books.companyId);
  const [repair] = (await scan(books)).history;
  assert.deepEqual([repair!.replaced_transaction_id, repair!.can_undo], [null, true]);
  await done(undo(books, repair!));
  assert.deepEqual([(await scan(books)).history, await readBooks(books.companyId)], [[], before]);
});

test('a closed year is asked about, members without the role only look, and what has moved since stays', async () => {
  const { books, account, invoice } = await openShop();
  const { companyId } = books;
  const income = account('Sales Revenue') ?? account('Sales');
  const one = await invoice('2025-06-01', { tax_rate: 5 });
  await damage(
    "UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND memo LIKE 'Sales tax%'",
    one.entry,
    income,
  );
  const two = await invoice(openDay);
  await damage('UPDATE invoices SET balance_due = 7 WHERE id = $1', two.id);
  await sumUp(companyId);
  await damage("INSERT INTO fiscal_year_closings (company_id, fiscal_year_end) VALUES ($1, '2025-12-31')", companyId);
  const clerk = await books.addMember('bookkeeper');
  const wages = await copyPlain(companyId, account('Business Checking'), income);
  await damage("UPDATE transactions SET owner_type = 'payroll run', owner_id = 1 WHERE id = $1", wages);
  await damage('UPDATE transaction_entries SET debit = 9 WHERE transaction_id = $1 AND debit > 0', wages);
  await transaction((client) => markPay(client, [wages]));
  const unbalanced = async (by: CompanySession) => {
    const { count, total_amount, items } = (await scan(by)).categories.find(({ key }) => key === 'unbalanced')!;
    return [count, total_amount, items.length];
  };
  assert.deepEqual(
    [await unbalanced(books), await unbalanced(clerk)],
    [
      [1, 2, 1],
      [0, 0, 0],
    ],
    'Pay is for few eyes',
  );
  const seen = await scan(clerk);
  assert.deepEqual([seen.can_apply, seen.categories[0]!.count], [false, 1]);
  const body = { category: 'sales_tax_income', all: true };
  assert.equal((await clerk.post('/api/review-repair/apply', body)).status, 403);

  const asked = await books.post('/api/review-repair/apply?agreed=', body);
  assert.deepEqual([asked.status, asked.body.closedYears], [409, [{ year: 2025, fiscalYearEnd: '2025-12-31' }]]);
  assert.equal((await scan(books)).history.length, 0);
  // Two people at the same moment: one of them repairs it.
  const both = await Promise.all(
    [1, 2].map(() => done(books.post('/api/review-repair/apply?agreed=2025-12-31', body))),
  );
  assert.equal(both[0].applied + both[1].applied, 1);
  assert.deepEqual([...both[0].reopenedYears, ...both[1].reopenedYears].length, 1);

  assert.equal((await apply(books, 'invoice_balance_stale')).applied, 1);
  const [stale, tax] = (await scan(books)).history;
  await damage('UPDATE invoices SET amount_paid = 1 WHERE id = $1', two.id);
  const refused = await undo(books, stale!);
  assert.equal(refused.status, 422);
  assert.match(refused.body.error, /has changed since/);
  await damage("UPDATE companies SET lock_date = '2025-12-31' WHERE id = $1", companyId);
  assert.equal((await undo(books, tax!)).status, 422);
  assert.equal((await undo(await owner.createCompany(), tax!)).status, 404);
});

test('a company that moves as a file is not repaired again, whatever its new ids are', async () => {
  const { books, account, invoice } = await openShop();
  const { companyId } = books;
  const one = await invoice(openDay, { tax_rate: 5 });
  await damage(
    "UPDATE transaction_entries SET account_id = $2 WHERE transaction_id = $1 AND memo LIKE 'Sales tax%'",
    one.entry,
    account('Sales Revenue'),
  );
  await sumUp(companyId);
  assert.equal((await apply(books, 'sales_tax_income')).applied, 1);
  const actor = { id: owner.userId, ip: '' };
  const { file_path } = await exportCompanyData(companyId, null, join(makeTestFolder(), 'books.json'));
  for (const target of [await owner.createCompany(), books]) {
    await importCompanyData(file_path, { targetCompanyId: target.companyId, actor, overwriteExisting: true });
    const { categories, history } = await scan(target);
    assert.deepEqual(categories.map((category) => category.count).filter(Boolean), []);
    // In the company itself the records are the same ones as before.
    const isOwn = target === books;
    assert.deepEqual([history.length, history[0]!.can_undo], [1, isOwn]);
    assert.ok(history[0]!.correcting_transaction_id);
    assert.equal((await undo(target, history[0]!)).status, isOwn ? 200 : 422);
  }
});

test('a repair is undone as exactly after an update that has given the tables more columns', async () => {
  const { books, invoice } = await openShop();
  const { entry } = await invoice(openDay, { discount_amount: 10 });
  await damage("DELETE FROM transaction_entries WHERE transaction_id = $1 AND memo = 'Invoice discount'", entry);
  await copyEntry((await invoice(openDay)).entry);
  await sumUp(books.companyId);
  const before = await readBooks(books.companyId);
  for (const kind of ['invoice_journal_mismatch', 'duplicate_invoice_journal'])
    assert.equal((await apply(books, kind)).applied, 1);
  const change = async (verb: string) => {
    for (const table of ['transactions', 'transaction_entries']) await query(`ALTER TABLE ${table} ${verb}`);
  };
  await change('ADD COLUMN of_a_later_version BOOLEAN NOT NULL DEFAULT FALSE');
  for (const repair of (await scan(books)).history) await done(undo(books, repair));
  await change('DROP COLUMN of_a_later_version');
  assert.deepEqual(await readBooks(books.companyId), before);
});

test('what a file of the company says of former rows is written nowhere', async () => {
  const { books, invoice } = await openShop();
  await copyEntry((await invoice(openDay)).entry);
  await sumUp(books.companyId);
  await apply(books, 'duplicate_invoice_journal');
  const { file_path } = await exportCompanyData(books.companyId, null, join(makeTestFolder(), 'forged.json'));
  const backupData = JSON.parse(readFileSync(file_path, 'utf8'));
  const { userId } = await server.register();
  const readName = async () =>
    (
      await query<{ username: string; digest: string }>(
        `SELECT username, md5(jsonb_build_array(jsonb_build_object('id', id, 'username', username))::text) AS digest
         FROM users WHERE id = $1`,
        [userId],
      )
    ).rows[0]!;
  const stranger = await readName();
  const before = JSON.stringify([{ id: userId, username: 'taken over' }]);
  const [log] = backupData.tables.review_repair_log;
  const rows = [{ table: 'users', ids: [userId], columns: ['username'], before, after: stranger.digest }];
  log.snapshot = { logId: log.id, rows };
  await done(books.post(`/api/companies/${books.companyId}/backup/import-data`, { backupData }));
  const [repair] = (await scan(books)).history;
  assert.equal((await undo(books, repair!)).status, 422);
  assert.deepEqual(await readName(), stranger);
});
