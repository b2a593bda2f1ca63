/*
 * Checks the transaction list, its export and the account register over HTTP against a small set
 * of books. Four entries of March 2025 are posted once when the module loads, and the tests share
 * them together with one company and one session. The tests therefore depend on their order: each
 * must leave the entry counts that later ones expect, and the last one adds tens of thousands of
 * rows that would upset the others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';
import type { EntryHeader } from '../journal/posting.ts';

const session = await (await (await startTestServer()).register()).createCompany();
const { companyId, accounts } = await openBooks(session.companyId);

/**
 * Posts a two-line entry in March 2025 and returns its id; day 1 becomes 2025-03-01. Just the
 * debit line gets a memo, so the searches and the export can tell a line with text from one
 * without.
 */
async function book(
  day: number,
  debit: AccountName,
  credit: AccountName,
  amount: number,
  header: Partial<EntryHeader> = {},
) {
  const transaction_date = `2025-03-${String(day).padStart(2, '0')}`;
  const lines = [
    { account_id: accounts[debit], debit: amount, memo: `${debit} line` },
    { account_id: accounts[credit], credit: amount },
  ];
  return (await createTransaction(companyId, null, { transaction_date, ...header }, lines)).id;
}

/**
 * The name tests two things in a search: a letter outside ASCII whose case must be ignored, and a
 * percent sign, which is a wildcard in SQL patterns but has to match literally.
 */
const customer = await query(
  "INSERT INTO customers (company_id, customer_name) VALUES ($1, 'Zoë 100% Ltd') RETURNING id",
  [companyId],
);
const customerId: number = customer.rows[0].id;

/**
 * The four entries fall on successive days and differ in party, reference, description and type,
 * so that a filter can single them out. The list is expected to show them newest first.
 */
const sale = await book(1, 'Checking', 'Sales', 100, {
  description: 'Big order',
  entity_type: 'customer',
  entity_id: customerId,
});
const rent = await book(2, 'Rent', 'Checking', 30, { reference_number: '1001' });
const trip = await book(3, 'Travel', 'Card', 12.5, { description: 'Train' });
const transfer = await book(4, 'Savings', 'Checking', 20, { transaction_type: 'Transfer' });

test('the list finds entries by each of its filters', async () => {
  // Amount limits are inclusive and may carry a currency sign: 20 to $30.00 finds the transfer of
  // 20 and the rent of 30. `%25` is an encoded percent sign. `tra` finds the transfer by its type
  // and the trip by its description, account or memo. Filters sent empty must filter nothing out.
  const cases: [filters: string, found: number[]][] = [
    ['', [transfer, trip, rent, sale]],
    ['dateFrom=2025-03-02&dateTo=2025-03-03', [trip, rent]],
    [`accountId=${accounts.Checking}`, [transfer, rent, sale]],
    [`entityFilter=customer-${customerId}`, [sale]],
    ['amountFrom=20&amountTo=$30.00', [transfer, rent]],
    ['amountExact=12.50&amountMatchAnyLine=true', [trip]],
    ['search=big', [sale]],
    ['search=100%25', [sale]],
    ['search=1001', [rent]],
    ['search=travel line', [trip]],
    ['search=ZOË', [sale]],
    ['search=tra', [transfer, trip]],
    [
      'dateFrom=&dateTo=&accountId=&entityFilter=&amountFrom=&amountTo=&amountExact=&amountMatchAnyLine=&search=',
      [transfer, trip, rent, sale],
    ],
    ['page=2&limit=3', [sale]],
  ];
  for (const [filters, found] of cases) {
    const { body } = await session.get(`/api/transactions?${filters}`);
    assert.deepEqual(
      body.transactions?.map((entry: { id: number }) => entry.id),
      found,
      `${filters}: ${body.error}`,
    );
    // The paged case shows one entry out of four, so its total differs from what it finds; it is
    // checked separately below.
    if (!filters.includes('page')) assert.equal(body.pagination.totalCount, found.length, filters);
  }
  // Four entries at three a page make two pages, and the second holds the oldest.
  const { body } = await session.get('/api/transactions?page=2&limit=3');
  assert.deepEqual(body.pagination, { page: 2, pageSize: 3, totalCount: 4, totalPages: 2 });
});

// The entry itself has no party. One line names a customer by id and another holds a plain name,
// and the list has to join both. Its date in 2024 lets `dateTo` separate it from the shared
// entries.
test('the list names parties that only lines carry', async () => {
  const transaction_date = '2024-12-01';
  const lines = [
    { account_id: accounts.Receivable, debit: 3, entity_type: 'customer', entity_id: customerId },
    { account_id: accounts.Receivable, debit: 4, entity_name: 'Ann' },
    { account_id: accounts.Sales, credit: 7 },
  ];
  const { id } = await createTransaction(companyId, null, { transaction_date }, lines);
  const { body } = await session.get('/api/transactions?dateTo=2024-12-31');
  assert.deepEqual(
    body.transactions.map((entry: { entity_name: string }) => entry.entity_name),
    ['Ann, Zoë 100% Ltd'],
  );
  // The export keeps the party with its line, and null where there is none. The debit of 4 is
  // expected before the debit of 3, although it was posted after it.
  const [exported] = (await session.get('/api/transactions?dateTo=2024-12-31&export=true')).body;
  assert.deepEqual(
    exported.entries.map((line: { entity_name: string | null }) => line.entity_name),
    ['Ann', 'Zoë 100% Ltd', null],
  );
  // Removed so that later tests find the four shared entries again.
  await session.delete(`/api/transactions/${id}`);
});

test('an export holds every entry with its lines', async () => {
  // The word is in the entry's description, and yet both lines must come back, including the Card
  // line that has no memo.
  const { body } = await session.get('/api/transactions?export=true&search=train');
  assert.equal(body.length, 1);
  assert.deepEqual(body[0].entries, [
    { account_name: 'Travel', entity_name: null, debit: 12.5, credit: 0, memo: 'Travel line' },
    { account_name: 'Card', entity_name: null, debit: 0, credit: 12.5, memo: null },
  ]);
  assert.deepEqual((await session.get('/api/transactions?export=true&search=nothing')).body, []);
});

test('a register shows the true balance after each line, whatever is filtered out', async () => {
  // Savings becomes a child of Checking, so that a register can be read with and without the
  // accounts below it.
  await query('UPDATE accounts SET parent_account_id = $1 WHERE id = $2', [accounts.Checking, accounts.Savings]);
  const read = async (account: AccountName, filters = '') => {
    const { body } = await session.get(`/api/register-transactions?accountId=${accounts[account]}${filters}`);
    const lines = body.transactions.map((line: any) => [line.transaction_id, line.balance, line.offset_account_name]);
    return { opening: body.opening_balance, lines, pages: body.pagination.totalPages };
  };
  const own = '&directOnly=true';
  // The balances run 100, then 100 - 30 = 70, then 70 - 20 = 50.
  const lines = [
    [sale, 100, 'Sales'],
    [rent, 70, 'Rent'],
    [transfer, 50, 'Savings'],
  ];
  assert.deepEqual(await read('Checking', own), { opening: 0, lines, pages: 1 });
  // Page 1 holds the newest lines, though each page reads from old to new. With two a page, it
  // shows rent and transfer and opens at the 100 left by the sale; page 2 shows the sale and opens
  // at 0.
  assert.deepEqual(await read('Checking', `${own}&limit=2`), { opening: 100, lines: lines.slice(1), pages: 2 });
  assert.deepEqual(await read('Checking', `${own}&limit=2&page=2`), { opening: 0, lines: lines.slice(0, 1), pages: 2 });
  // Naming an entry leads to the page that holds it: the sale is on page 2, although no page is
  // asked for.
  const pageOfSale = await read('Checking', `${own}&limit=2&transactionId=${sale}`);
  assert.deepEqual(pageOfSale.lines, lines.slice(0, 1));
  // The rent keeps its true balance of 70 and the opening stays 100, even though the sale before
  // it is filtered out.
  assert.deepEqual(await read('Checking', `${own}&search=1001`), { opening: 100, lines: [lines[1]], pages: 1 });
  assert.deepEqual(await read('Checking', `${own}&dateTo=2025-03-02`), {
    opening: 0,
    lines: lines.slice(0, 2),
    pages: 1,
  });
  // No line is left after 9 March, so the opening balance is the full 50 and there are no pages.
  assert.deepEqual(await read('Checking', `${own}&dateFrom=2025-03-09`), { opening: 50, lines: [], pages: 0 });
  // A credit of 12.5 raises the Card balance, so it shows as positive.
  assert.deepEqual(await read('Card'), { opening: 0, lines: [[trip, 12.5, 'Travel']], pages: 1 });
  // With Savings included, the transfer appears twice, as -20 and +20. That makes four lines and a
  // last balance of 100 - 30 - 20 + 20 = 70.
  const family = await read('Checking');
  assert.deepEqual([family.lines.length, family.lines.at(-1)[1]], [4, 70]);
});

// The same two totals are read before a posting, after it and after its deletion, so a total
// carried over from an earlier look would fail.
test('lists and registers count what is posted and deleted between two looks', async () => {
  const counts = async () => {
    const register = await session.get(`/api/register-transactions?accountId=${accounts.Card}`);
    const list = await session.get(`/api/transactions?accountId=${accounts.Card}&page=1`);
    return [register, list].map(({ body }) => body.pagination.totalCount);
  };
  assert.deepEqual(await counts(), [1, 1]);
  const taxi = await book(5, 'Travel', 'Card', 8);
  assert.deepEqual(await counts(), [2, 2]);
  assert.equal((await session.delete(`/api/transactions/${taxi}`)).status, 200);
  assert.deepEqual(await counts(), [1, 1]);
});

test('a search in a long register finds a text in the line, its entry and the name of its party, rare or not', async () => {
  // Writes 50,001 entries straight into the tables, each with a debit of 1 on Travel and a credit
  // of 1 on Card. The entry ids are expected to follow `number`, so Parcel 1 has the id `first`
  // and Parcel 50001 has `first` + 50,000.
  const { rows } = await query<{ first: number }>(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, description, total_amount)
       SELECT $1, DATE '2020-01-01' + number % 900, 'Parcel ' || number, 1 FROM generate_series(1, 50001) number
       RETURNING id, transaction_date
     ), line AS (
       INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
       SELECT $1, entry.id, transaction_date, account_id, debit, credit
       FROM entry CROSS JOIN (VALUES ($2::integer, 1, 0), ($3::integer, 0, 1)) side (account_id, debit, credit)
     )
     SELECT min(id) AS first FROM entry`,
    [companyId, accounts.Travel, accounts.Card],
  );
  const { first } = rows[0]!;
  // The memo goes on the Travel line alone, so the same word must find nothing in the Card
  // register.
  await query("UPDATE transaction_entries SET memo = 'Glass' WHERE transaction_id = $1 AND account_id = $2", [
    first + 5,
    accounts.Travel,
  ]);
  // This party belongs to the entry and not to a line, so the Card register has to find it through
  // the entry.
  await query("UPDATE transactions SET entity_type = 'customer', entity_id = $2 WHERE id = $1", [
    first + 7,
    customerId,
  ]);
  const search = async (account: AccountName, text: string) => {
    const { body } = await session.get(`/api/register-transactions?accountId=${accounts[account]}&search=${text}`);
    // Ids are compared as distances from the first parcel, because the real ones depend on what
    // the database held before.
    const ids = body.transactions.map((line: any) => line.transaction_id - first);
    return { ids: ids.slice(0, 2), count: body.pagination.totalCount };
  };
  assert.deepEqual(await search('Travel', 'PARCEL 50001'), { ids: [50_000], count: 1 });
  assert.deepEqual(await search('Travel', 'glass'), { ids: [5], count: 1 });
  assert.deepEqual(await search('Card', 'glass'), { ids: [], count: 0 });
  assert.deepEqual(await search('Card', 'Zo%C3%AB'), { ids: [7], count: 1 });
  // The common word matches every parcel, so here the full count is checked and not the lines.
  assert.equal((await search('Card', 'parcel')).count, 50_001);
});
