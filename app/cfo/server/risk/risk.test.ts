import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startLanguageModel } from '../../../../tools/testing/language-model.ts';
import { type Answer, startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { holidaysFor, weekday } from '../../common/risk/holidays.ts';
import type { RiskView } from '../../common/risk/risk.ts';
import { materialityOf } from './checks/check.ts';

const server = await startTestServer();
const owner = await server.register();
const model = await startLanguageModel(owner);
const today = todayLocal();
const inDays = (days: number) => addDays(today, days);

const done = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
};

/**
 * Opens an empty company with one vendor and hands back short helpers bound to it. The helper for
 * reading the review fixes the window at 90 days, which decides which dates below count as recent
 * and which as history.
 */
async function newBooks() {
  const books = await owner.createCompany('Quarry Road');
  const accounts: { id: number; account_type: string }[] = await done(books.get('/api/accounts'));
  const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
  const vendor_id = (await done(books.post('/api/vendors', { vendor_name: 'Sawmill' }))).id;
  // Falls due on its own date, so a bill's age and its days past due are the same number. Its
  // single line goes to the first account of type Expense.
  const bill = (bill_number: string, bill_date: string, amount: number) =>
    done(
      books.post('/api/bills', {
        ...{ vendor_id, bill_number, bill_date, due_date: bill_date },
        items: [{ account_id: account('Expense'), quantity: 1, unit_price: amount }],
      }),
    );
  const customer = async (customer_name: string) =>
    (await done(books.post('/api/customers', { customer_name }))).id as number;
  const invoice = (customer_id: number, invoice_date: string, unit_price: number) =>
    done(books.post('/api/invoices', { customer_id, invoice_date, due_date: invoice_date, items: [{ unit_price }] }));
  const risk = (rest = ''): Promise<RiskView> => done(books.get(`/api/cfo/risk?windowDays=90${rest}`));
  const keys = async (rest = '') => (await risk(rest)).flags.map(({ key }) => key);
  return { books, account, vendor_id, bill, customer, invoice, risk, keys };
}

test('a bill entered twice is flagged, and what was explained stays away', async () => {
  const { books, bill, risk, keys } = await newBooks();
  // The first two bills have the same vendor and amount and lie 7 days apart, since 40 - 33 = 7.
  // The explanation of the flag has to name that distance.
  const first = await bill('A-7', inDays(-40), 1250);
  const second = await bill('A-8', inDays(-33), 1250);
  await bill('A-9', inDays(-20), 1250);
  await bill('A-10', inDays(-20), 900);
  const duplicate = `dup_bill:${first.id}:${second.id}`;
  // Without any revenue materiality stays at its lowest value, 1000. The check for rare accounts
  // cannot judge these few entries, so it has to be named as skipped and not as having found
  // nothing.
  const { flags, materiality, checksSkipped } = await risk();
  assert.deepEqual([materiality, checksSkipped], [1000, ['rare_account']]);
  const flag = flags.find(({ key }) => key === duplicate)!;
  assert.deepEqual([flag.severity, flag.amount, flag.transaction_id !== null], ['high', 1250, true]);
  assert.match(flag.explanation, /^Two bills from Sawmill for 1,250\.00 dated .* \(7 days apart\)\. If both were paid/);

  const path = `/api/cfo/risk/flags/${encodeURIComponent(duplicate)}/dismiss`;
  assert.equal((await books.post('/api/cfo/risk/flags/planet:1/dismiss', { note: 'x' })).body.error, 'Unknown flag');
  // One character more than a note may have.
  assert.equal((await books.post(path, { note: 'x'.repeat(1001) })).status, 400);
  await done(books.post(path, { note: ' Two deliveries\n' }));
  // A dismissed flag leaves the main list even when dismissed ones are asked for. It then stands
  // in a list of its own, with its note trimmed of the space and the line break.
  const view = await risk('&includeDismissed=1');
  assert.deepEqual(
    [view.flags.some(({ key }) => key === duplicate), view.dismissedCount, view.dismissedFlags![0]!.dismissed.note],
    [false, 1, 'Two deliveries'],
  );
  assert.equal((await done(books.delete(path))).restored, true);
  assert.equal((await done(books.delete(path))).restored, false, 'Twice is no error');
  assert.ok((await keys()).includes(duplicate));
});

test('one customer, old money and odd entries are exposed, and voided entries are not', async () => {
  const { books, account, customer, invoice, risk } = await newBooks();
  const [hotel, school] = [await customer('Harbour Hotel'), await customer('School')];
  // Due on its own date, this invoice is 150 days late. That is outside the window of 90 days but
  // inside the twelve months that concentration looks at, so the hotel has 6000 of 10,000, or 60%.
  await invoice(hotel, inDays(-150), 6000);
  await invoice(school, inDays(-10), 4000);
  const book = (date: string, debit: number, credit: number, amount: number) =>
    done(
      books.post('/api/transactions', {
        ...{ transaction_date: date, transaction_type: 'Journal Entry' },
        lines: [
          { account_id: debit, debit: amount },
          { account_id: credit, credit: amount },
        ],
      }),
    );
  let sunday = inDays(-10);
  // Steps back to a Sunday that is no holiday, so that the entry is odd for one reason only. The
  // year is taken from the date at each step, because going back may cross into the year before.
  while (weekday(sunday) !== 0 || holidaysFor(Number(sunday.slice(0, 4))).has(sunday)) sunday = addDays(sunday, -1);
  const odd = await book(sunday, account('Expense'), account('Accounts Payable'), 5000);
  // Larger than the entry that stays, so it would show up in the list below if voided entries were
  // still counted.
  const taken = await book(sunday, account('Expense'), account('Accounts Payable'), 7000);
  await done(books.post(`/api/transactions/${taken.id}/void`, {}));

  const { flags, concentration, receivables, vendors, alertCount } = await risk();
  const entry = odd.id;
  // The whole list is compared, order included: high comes before medium, then the larger amount,
  // then the key.
  assert.deepEqual(
    flags.map(({ key, severity }) => `${severity} ${key}`),
    [
      `high ar:over90:60`,
      `high concentration:top1:${hotel}:60`,
      `high je_control:${entry}:${account('Accounts Payable')}`,
      `medium concentration:top5:100`,
      `medium offday:${entry}`,
      `medium round:${entry}`,
    ],
  );
  assert.equal(alertCount, 3);
  // The index is the sum of the squared shares: 60 × 60 + 40 × 40 = 5200.
  assert.deepEqual([concentration.hhi, concentration.hhi_band, concentration.top1.share], [5200, 'high', 60]);
  assert.deepEqual(
    [receivables.total, receivables.over_90, receivables.at_risk, receivables.expected.next_30],
    [10_000, 6000, 6000, 4000],
  );
  // The expense entries name no vendor, so they count as spending on nobody.
  assert.equal(vendors.vendor_count, 0);

  // The payment is applied to no invoice. It lowers the total from 10,000 to 1000, but the share
  // over 90 days is still 6000 of 10,000 invoiced, or 60%. Measured against the reduced total it
  // would be 600%.
  await done(
    books.post(`/api/customers/${school}/payments`, {
      ...{ payment_date: today, payment_amount: 9000, deposit_to_account_id: account('Bank'), applications: [] },
    }),
  );
  const paidAhead = (await risk()).receivables;
  assert.deepEqual([paidAhead.total, paidAhead.pct_over_90], [1000, 60], 'Old invoices are a part of all invoices');
});

test('what is unlike anything before is flagged, but neither money that comes back nor what colleagues earn', async () => {
  const { books, account, vendor_id, bill, keys } = await newBooks();
  // Six small bills of 101 to 106, dated 130 to 280 days ago. All lie before the window and form
  // the vendor's history, against which 4321 stands out.
  for (let month = 1; month <= 6; month++) await bill(`${month}`, inDays(-100 - 30 * month), 100 + month);
  const [usual, bonuses, fines] = [account('Expense'), 'Bonuses', 'Fines'];
  const create = async (accountName: string) =>
    (await done(books.post('/api/accounts', { accountName, accountType: 'Expense' }))).id as number;
  // Posts through the ledger and not over HTTP, so that a header can carry an owner such as
  // payroll.
  const entry = (date: string, debited: number, amount: number, header: object = {}) =>
    createTransaction(books.companyId, null, { transaction_date: date, ...header }, [
      { account_id: debited, debit: amount },
      { account_id: account('Bank'), credit: amount },
    ]);
  // These lie before the window too and give the usual account a long past, in contrast to the two
  // accounts created below, which have none.
  for (let number = 0; number < 200; number++) await entry(inDays(-120), usual, 10);
  const large = await bill('7', inDays(-5), 4321);
  const party = { entity_type: 'vendor', entity_id: vendor_id };
  // One more than the bill that is flagged and for the same vendor, so only its being a refund can
  // keep it out.
  await entry(inDays(-4), usual, 4322, { ...party, transaction_type: 'Vendor Refund' });
  const fine = await entry(inDays(-3), await create(fines), 1234);
  await entry(inDays(-3), await create(bonuses), 5432, { owner: { type: payrollOwner, id: 1 } });
  // The amount is round and large, yet it must raise no flag, because the entry belongs to
  // payroll.
  await entry(inDays(-3), usual, 90_000, { transaction_type: 'Check', owner: { type: payrollOwner, id: 2 } });
  // Other checks, such as the one for days off, depend on the weekday on which the test runs, so
  // their flags are left out of the comparison.
  const found = (await keys()).filter((key) => /^(rare|outlier|round)/.test(key));
  // The key of an outlier holds the bill's ledger transaction and not the id of the bill, so that
  // has to be looked up first.
  const { transaction_id } = await done(books.get(`/api/bills/${large.id}`));
  assert.deepEqual(
    found.map((key) => key.split(':').slice(0, 2).join(':')),
    [`outlier:${transaction_id}`, `rare:${fine.id}`],
  );
});

test('the model orders flags and makes none up, and may be told to wait until somebody asks', async () => {
  const { bill, risk, keys } = await newBooks();
  const ids = [];
  for (const [number, amount] of [11_000, 12_000, 13_000].entries())
    ids.push((await bill(`${number}`, today, amount)).id);
  const [first, second, ...rest] = await keys();
  // The answer is awkward on purpose: prose around the JSON, a note of 600 characters, a key that
  // does not exist and a key given twice. What has to remain is one ranked flag with its note cut
  // to 400, followed by the others in their former order.
  model.answer = () => ({
    text: `Here it is: {"ranked": [{"key": "${second}", "note": "${'Look. '.repeat(100)}"}, {"key": "made up"}, {"key": "${second}"}]}`,
  });
  const ranked = await risk('&ai=1');
  assert.deepEqual(
    [ranked.ai, ranked.flags.map(({ key }) => key), ranked.flags[0]!.ai_note!.length],
    [{ status: 'ok', ranked: 1 }, [second, first, ...rest], 400],
  );
  const count = model.asked.length;
  await risk('&ai=1');
  assert.equal(model.asked.length, count, 'The same flags are ranked once');

  // Another bill changes the flags, so the earlier ranking no longer fits and the model is asked
  // again. An answer without JSON makes the ranking unavailable, but the review itself still
  // succeeds.
  await bill('4', today, 14_000);
  model.answer = () => ({ text: 'No idea.' });
  assert.equal((await risk('&ai=1')).ai.status, 'unavailable');
  await done(owner.post('/api/ai/agent-config', { unasked_enabled: false }));
  assert.equal((await risk('&ai=1')).ai.status, 'skipped');
  // One more question in all: the failed one counts, and the skipped request never reached the
  // model.
  assert.equal(model.asked.length, count + 1);
  await query('UPDATE ai_agent_config SET unasked_enabled = TRUE');
});

test('holidays fall on their days, and materiality grows with the business', () => {
  // These three are set by weekday, not by date, so each has to be worked out for the year.
  const wanted = { '2026-05-25': 'Memorial Day', '2026-11-26': 'Thanksgiving', '2026-09-07': 'Labor Day' };
  const known = holidaysFor(2026);
  assert.deepEqual(
    Object.keys(wanted).map((date) => known.get(date)),
    Object.values(wanted),
  );
  // No revenue still gives 1000. Above that the amount grows in rounded steps, so 1,234,567 gives
  // 6000, and more slowly for the largest: eight times the revenue, from 2.5 to 20 million, takes
  // it from 13,000 to 50,000.
  const cases = [0, 250_000, 450_000, 1_234_567, 2_500_000, 20_000_000].map(materialityOf);
  assert.deepEqual(cases, [1000, 1300, 2500, 6000, 13_000, 50_000]);
});
