/*
 * Drives the data tools through their HTTP route on a test server, then calls the help search
 * directly on articles made up here. The first test builds up one company's books step by step and
 * asks the tools as a viewer, so each expected figure follows from the documents posted before it.
 * That makes the order matter: the yearly summary is checked before the invoices exist, since
 * their sales could change its net income.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { findArticles } from '../help/help-search.ts';

const server = await startTestServer();
const owner = await server.register();

test('the tools say what the screens show, to viewers too, and of this company alone', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const day = todayLocal();
  await books.post('/api/transactions', {
    transactionDate: day,
    description: 'Office rent',
    entries: [
      { accountId: accounts.Rent, debitAmount: 400, creditAmount: 0 },
      { accountId: accounts.Checking, debitAmount: 0, creditAmount: 400 },
    ],
  });
  // The bill is entered but never paid. It raises expenses by 75.5 and what is owed to the vendor,
  // and leaves Checking at the -400 of the rent.
  const vendor = await books.post('/api/vendors', { vendorName: 'Acme Paper' });
  // Only the email of this vendor contains "acme", so it must stay out of the answer to a search
  // by name.
  await books.post('/api/vendors', { vendorName: 'Bolt', email: 'sales@acme.example' });
  const items = [{ description: 'Paper', quantity: 1, unit_price: 75.5, account_id: accounts.Travel }];
  const bill = { vendor_id: vendor.body.id, bill_date: day, due_date: day, items };
  assert.equal((await books.post('/api/bills', bill)).status, 201);

  const viewer = await books.addMember('viewer');
  // Returns the whole body, so that callers can pick `result` after a success and `error` after a
  // refusal.
  const use = async (name: string, input: object = {}, session = viewer) =>
    (await session.post('/api/ai/agent-tool', { name, input })).body;
  const { result: year } = await use('get_financial_summary');
  // 400 of rent and 75.5 of the bill make 475.5, and with no income yet the net is the same amount
  // below zero.
  assert.partialDeepStrictEqual(year, { to: day, totalExpenses: 475.5, netIncome: -475.5 });
  assert.deepEqual(year.topExpenseAccounts, [
    { name: 'Rent', amount: 400 },
    { name: 'Travel', amount: 75.5 },
  ]);
  const { result: balances } = await use('get_account_balance', { name_query: 'CHECK' });
  assert.deepEqual(balances.accounts, [{ id: accounts.Checking, name: 'Checking', type: 'Bank', balance: -400 }]);
  const { result: found } = await use('find_party', { kind: 'vendor', name_query: 'acme' });
  assert.deepEqual(found, [{ id: vendor.body.id, name: 'Acme Paper', we_owe: 75.5, overdue: 0 }]);
  const { result: bills } = await use('query_books', { kind: 'unpaid_bills' });
  assert.partialDeepStrictEqual(bills, { count: 1, total: 75.5, rows: [{ vendor: 'Acme Paper', balance: 75.5 }] });
  const { result: recent } = await use('query_books', { kind: 'recent_transactions', limit: 1 });
  assert.deepEqual([recent.rows.length, recent.rows[0].date], [1, day]);
  const late = { due_date: '2026-01-31', invoice_date: '2026-01-01', status: 'sent' };
  const customer = await books.post('/api/customers', { customerName: 'Harbour Hotel' });
  const sold = [{ description: 'Room', quantity: 2, unit_price: 50.25, account_id: accounts.Sales }];
  // Each invoice is 2 × 50.25 = 100.5. With a limit of 1 only one row comes back, while count and
  // total still cover both: 2 and 201.
  for (const _ of [1, 2]) await books.post('/api/invoices', { ...late, customer_id: customer.body.id, items: sold });
  const { result: overdue } = await use('query_books', { kind: 'overdue_invoices', limit: 1 });
  assert.partialDeepStrictEqual(overdue, {
    count: 2,
    total: 201,
    rows: [{ customer: 'Harbour Hotel', balance: 100.5 }],
  });

  assert.equal((await use('stage_check')).error, 'Tool "stage_check" is not an allowed read-only data tool.');
  assert.equal((await use('find_party', { kind: 'vendor' })).error, 'name_query is required');
  // A newly registered user's company has no vendors, so a match here would have come from the
  // first company.
  const others = await (await server.register()).createCompany();
  assert.deepEqual((await use('find_party', { kind: 'vendor', name_query: 'acme' }, others)).result, []);
});

test('help is found by title and text, and quoted around its first word', () => {
  const articles = [
    { title: 'Checks', content: `${'x'.repeat(999)} print them ${'print '.repeat(25)}` },
    { title: 'Print settings', content: 'Where printers are chosen.' },
    { title: 'Sales tax', content: 'Rates.' },
  ];
  const find = (query: string, limit = 3) => findArticles(articles, query, limit);
  // Ten at most count of the first one's 26, and the second one has the word in its title.
  assert.deepEqual(
    find('to print').results.map(({ title }) => title),
    ['Checks', 'Print settings'],
  );
  // The word first stands at index 1000, after 999 letters and a space. In the excerpt it stands
  // at 200, so the text before it is cut but not dropped.
  const [checks] = find('print', 1).results;
  assert.deepEqual([checks!.excerpt.indexOf('print'), checks!.excerpt.length <= 1100], [200, true]);
  // The strict comparison also proves that an ordinary miss carries no `note`, unlike a search
  // without any articles.
  assert.deepEqual(find('to do'), { results: [] });
  assert.match(findArticles([], 'print', 3).note!, /not available/);
});
