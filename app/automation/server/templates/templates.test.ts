// Templates through their routes, and what the run makes of them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ListedTemplate } from '../../common/templates.ts';

/**
 * The tests share this server and company and run one after another, so a template left due by one
 * is made by the run of the next. A test that leaves something failing has to clear it away.
 */
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const path = '/api/memorized-transactions';
const today = todayLocal();

const accounts: Record<string, any>[] = (await books.get('/api/accounts')).body;
/**
 * Takes the first account of a type from those a new company starts with; the rest of the file
 * relies on a Bank, an Expense and an Income account being there.
 */
const accountOf = (type: string) => accounts.find((account) => account.account_type === type)!.id as number;
const [bank, expense, income] = [accountOf('Bank'), accountOf('Expense'), accountOf('Income')];
/**
 * Works above the declaration of add because functions are hoisted; accountOf is a const and has
 * to come before its use.
 */
const customerId = await add('/api/customers', { customer_name: 'Acme' });
const vendorId = await add('/api/vendors', { vendor_name: 'Landlord' });

async function add(place: string, body: object): Promise<number> {
  const answer = await books.post(place, body);
  assert.equal(answer.status, 201, JSON.stringify(answer.body));
  // Some routes answer with the record itself, others wrap it: { customer: { id: 4 } } gives 4 as
  // well.
  return answer.body.id ?? Object.values<any>(answer.body).find((value) => value?.id)?.id;
}

/**
 * Due today and made by the run unless told otherwise. The merge is shallow: a template_data in
 * more replaces the whole object, so its entries have to be given again.
 */
const rent = (more: object = {}) => ({
  transaction_type: 'transaction',
  template_name: 'Rent',
  entity_type: 'none',
  entity_id: 0,
  frequency: 'monthly',
  days_in_advance: 0,
  start_date: today,
  end_date: null,
  auto_create: true,
  template_data: {
    original_type: 'Check',
    description: 'Check #1007 - Landlord',
    reference: '1007',
    entries: [
      { account_id: expense, debit: 900, credit: 0, memo: 'Rent', entity_type: 'vendor', entity_id: vendorId },
      { account_id: bank, debit: 0, credit: 900, memo: '' },
    ],
  },
  ...more,
});
/**
 * The amount is the total of the line: quantity 3 with amount 100 is billed as 100, not 300. The
 * ids 99 and 7 stand for an invoice the template was taken from, and must not survive memorizing.
 */
const retainer = (more: object = {}) => ({
  ...rent(),
  transaction_type: 'invoice',
  template_name: 'Retainer',
  entity_type: 'customer',
  entity_id: customerId,
  template_data: {
    due_date_offset: 30,
    notes: 'Thank you',
    items: [{ id: 99, invoice_id: 7, description: 'Advice', quantity: 3, amount: 100, account_id: income }],
  },
  ...more,
});

async function memorize(body: object): Promise<ListedTemplate> {
  const answer = await books.post(path, body);
  assert.equal(answer.status, 201, JSON.stringify(answer.body));
  return answer.body;
}
const read = async (id: number): Promise<ListedTemplate> => (await books.get(`${path}/${id}`)).body;
const processNow = async () => (await books.post(`${path}/process-now`)).body;
/**
 * Ids of invoices and bills come from different tables and can be equal, so the join needs the
 * document type as well.
 */
const invoicesOf = async (id: number) =>
  (
    await query(
      `SELECT invoice_date, due_date, total_amount, transaction_id IS NOT NULL AS is_posted
       FROM memorized_transaction_history JOIN invoices ON invoices.id = document_id
       WHERE memorized_transaction_id = $1 AND document_type = 'invoice' ORDER BY invoice_date`,
      [id],
    )
  ).rows;

test('a weekly retainer that was missed for two weeks is billed on each of its days', async () => {
  const start = addDays(today, -14);
  // The dates are 14 days ago, 7 days ago and today. These two late ones are made without a
  // question, unlike the three in the test of templates that are far behind.
  const template = await memorize(retainer({ frequency: 'weekly', start_date: start, days_in_advance: 2 }));
  // next_date is the day of making, not the date on the document: with 2 days in advance it lies
  // 16 days back for an invoice dated 14 days back.
  assert.equal(template.next_date, addDays(start, -2));
  // The line has lost its id and invoice_id, which belonged to the old invoice.
  assert.deepEqual((template.template_data.items as object[])[0], {
    description: 'Advice',
    quantity: 3,
    amount: 100,
    account_id: income,
  });
  assert.deepEqual((await processNow()).failed, []);
  // The invoice of a week from now becomes due in 5 days, so the run stops after today's.
  const days = [start, addDays(start, 7), today];
  // The 30 days count from the date of each invoice, not from the day of the run, so the oldest is
  // payable 16 days from now.
  assert.deepEqual(
    await invoicesOf(template.id),
    days.map((day) => ({ invoice_date: day, due_date: addDays(day, 30), total_amount: '100.00', is_posted: true })),
  );
  const after = await read(template.id);
  // The next invoice is dated 7 days from now and is made 2 days earlier, on day 5. The count
  // comes as a string.
  assert.deepEqual(
    [after.next_date, after.last_created_date, after.calculated_dates.invoice_date, after.instances_created],
    [addDays(today, 5), today, addDays(today, 7), '3'],
  );
  await checkReceivables(books.companyId);
});

test('a retainer is taxed by what its tax code says on the day', async () => {
  const code = { code: 'ST', name: 'Sales tax' };
  const tax_code_id = await add('/api/tax-codes', { ...code, components: [{ name: 'State', rate: 8 }] });
  const { items } = retainer().template_data;
  // The template keeps the 8 percent and the tax of 8 from when it was memorized. The code is
  // raised to 10 before the run, and 100 + 10 = 110 shows that the stored figures are not used.
  const template = await memorize(retainer({ template_data: { items, tax_code_id, tax_rate: 8, tax_amount: 8 } }));
  await books.put(`/api/tax-codes/${tax_code_id}`, { ...code, components: [{ name: 'State', rate: 10 }] });
  await processNow();
  assert.equal((await invoicesOf(template.id))[0]!.total_amount, '110.00');
});

test('a retainer is billed on after its class and its sales rep were deleted', async () => {
  const { id: class_id } = (await books.post('/api/classes', { name: 'West' })).body;
  const sales_rep_id = await add('/api/sales-reps', { name: 'Ann' });
  const items = [{ ...retainer().template_data.items[0], class_id }];
  const template = await memorize(retainer({ template_data: { items, class_id, sales_rep_id } }));
  // Deleted after memorizing and before the run, so the template still referred to both when they
  // went.
  for (const place of [`/api/classes/${class_id}`, `/api/sales-reps/${sales_rep_id}`])
    assert.equal((await books.delete(place)).status, 200);
  assert.deepEqual((await processNow()).failed, []);
  assert.equal((await invoicesOf(template.id)).length, 1);
  const { class_id: tag, sales_rep_id: rep, items: lines } = (await read(template.id)).template_data;
  // The references are cleared in the stored template, on its head and in its lines, not just left
  // out of the invoice.
  assert.deepEqual([tag, rep, lines![0]!.class_id], [null, null, null]);
});

test('a check waits to be printed without its old number', async () => {
  const template = await memorize(rent());
  await processNow();
  const { body: history } = await books.get(`${path}/${template.id}/history`);
  const { body: entry } = await books.get(`/api/transactions/${history[0].document_id}`);
  // The template is of type 'transaction', but its original_type makes the entry a Check. The old
  // number 1007 has to leave the description as well as the reference, since the new check gets
  // its number when printed.
  const { transaction_type, description, reference_number, print_later, entries } = entry;
  assert.deepEqual(
    [transaction_type, description, reference_number, print_later],
    ['Check', 'Check - Landlord', null, true],
  );
  // The vendor stands on the line, not on the template, and has to reach the entry from there.
  assert.deepEqual([entries[0].entity_id, entries[0].debit], [vendorId, '900.00']);
});

test('a template that is far behind, or was resumed, asks before it makes what was missed', async () => {
  const start = addDays(today, -42);
  const late = await memorize(retainer({ frequency: 'bi-weekly', start_date: start }));
  // Every two weeks from 42 days ago gives 42, 28 and 14 days ago and today. Today's is not missed
  // yet, so the count is 3 and the last is 14 days ago.
  assert.deepEqual(late.missed, { count: 3, first: start, last: addDays(today, -14) });
  const skipped = await memorize(retainer({ frequency: 'bi-weekly', start_date: start }));
  const paused = await memorize(retainer({ frequency: 'weekly', start_date: addDays(today, -7), auto_create: false }));
  const read7 = await read(paused.id);
  // Turning auto_create on again makes the date of a week ago count as missed, even though it is a
  // single one.
  assert.equal((await books.put(`${path}/${paused.id}`, { ...read7, auto_create: true })).body.missed.count, 1);
  await processNow();
  // While the question is open the run makes nothing for these templates, not even what is due
  // today.
  assert.deepEqual([await invoicesOf(late.id), await invoicesOf(paused.id)], [[], []]);

  const made = await books.post(`${path}/${late.id}/missed`, { action: 'create' });
  // Creating catches up the three missed and today's as well, which makes 4; the next comes two
  // weeks from now.
  assert.deepEqual([made.body.created, made.body.next_date], [4, addDays(today, 14)]);
  assert.equal((await invoicesOf(late.id)).length, 4);
  const left = await books.post(`${path}/${skipped.id}/missed`, { action: 'skip' });
  // Skipping drops the three missed but keeps today's date, so the run below makes exactly one
  // invoice.
  assert.deepEqual([left.body.created, left.body.next_date], [0, today]);
  await processNow();
  assert.deepEqual((await invoicesOf(skipped.id)).length, 1);
  assert.equal((await read(skipped.id)).missed, null);

  // A manual template has no interval to step by, so skipping leaves the date where it was and
  // still answers 200 instead of failing.
  await books.put(`${path}/${paused.id}`, { frequency: 'manual' });
  const ended = await books.post(`${path}/${paused.id}/missed`, { action: 'skip' });
  assert.deepEqual(
    [ended.status, ended.body.next_date],
    [200, paused.next_date],
    'another window has taken its schedule away',
  );
});

test('what cannot be made keeps its date and its reason, and others are not kept back', async () => {
  const customer = await add('/api/customers', { customer_name: 'Gone Ltd' });
  const inactive = await memorize(retainer({ entity_id: customer }));
  // Written straight to the table after memorizing, so the template is valid when saved and fails
  // when it is run.
  await query('UPDATE customers SET is_active = FALSE WHERE id = $1', [customer]);
  const foreign = await memorize(retainer({ template_data: { ...retainer().template_data, currency_code: 'EUR' } }));
  const broken = await memorize(rent());
  // The routes refuse this frequency with 400, so SQL is the way to get it into a row.
  await query("UPDATE memorized_transactions SET frequency = 'biweekly' WHERE id = $1", [broken.id]);
  const closed = await memorize(rent({ start_date: addDays(today, -1) }));
  // The lock date includes its own day: the template of yesterday is refused, while those dated
  // today pass it.
  await query('UPDATE companies SET lock_date = $2 WHERE id = $1', [books.companyId, addDays(today, -1)]);
  // Memorized last, after four that fail, to show that their failures do not stop the run.
  const fine = await memorize(rent());
  const { failed, message } = await processNow();
  assert.match(message, /^Not created: /);
  const reasons = Object.fromEntries(failed.map((each: any) => [each.id, each.reason]));
  // Objects list integer keys in ascending order, so this proves which templates failed, not the
  // order in which the run met them.
  assert.deepEqual(Object.keys(reasons).map(Number), [inactive.id, foreign.id, broken.id, closed.id]);
  assert.equal(reasons[inactive.id], 'The customer Gone Ltd is inactive');
  assert.match(reasons[foreign.id], /no exchange rate from USD to EUR/);
  assert.equal(reasons[broken.id], 'Invalid frequency: biweekly');
  const stuck = await books.post(`${path}/${broken.id}/advance-next-date`, { transaction_date: today });
  // An unexpected error answers with the failure text of the route; the reason itself is told by
  // the run alone.
  assert.deepEqual([stuck.status, stuck.body.error], [500, 'Failed to advance next date']);
  assert.match(reasons[closed.id], /lock date/);
  const [stays, made] = [await read(foreign.id), await read(fine.id)];
  // A failed template stays due on the same date and keeps the reason, so a later run tries it
  // again; a success leaves last_failure null.
  assert.deepEqual([stays.next_date, stays.last_failure], [today, reasons[foreign.id]]);
  assert.deepEqual([made.last_created_date, made.last_failure], [today, null]);
  // The rate of two days ago serves for today. One USD is 0.5 EUR, so the invoice of 100 EUR is
  // 200 in the books.
  await query(
    "INSERT INTO exchange_rates (from_currency, to_currency, rate, rate_date, source) VALUES ('USD', 'EUR', 0.5, $1, 'test')",
    [addDays(today, -2)],
  );
  await processNow();
  const { rows } = await query(
    `SELECT total_amount, base_currency_total FROM invoices WHERE currency = 'EUR' AND company_id = $1`,
    [books.companyId],
  );
  assert.deepEqual(rows, [{ total_amount: '100.00', base_currency_total: '200.00' }]);
  // These three would fail again in later runs, and later tests expect none to fail; the lock date
  // is lifted for the same reason.
  for (const { id } of [inactive, broken, closed]) assert.equal((await books.delete(`${path}/${id}`)).status, 200);
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [books.companyId]);
});

test('whoever saves a form or presses a button after the template has moved on hears of the other document', async () => {
  // Without auto_create the run leaves this bill alone, so the dates move by the buttons of this
  // test.
  const bill = await memorize({
    ...retainer({ template_name: 'Cleaning', auto_create: false }),
    transaction_type: 'bill',
    entity_type: 'vendor',
    entity_id: vendorId,
    template_data: { bill_number: 'C-1', line_items: [{ description: 'Cleaning', amount: 80, account_id: expense }] },
  });
  const button = `${path}/${bill.id}/create-now`;
  const press = { expected_date: today, request_key: 'pressed-once' };
  const made = await books.post(button, press);
  assert.deepEqual([made.status, made.body.transaction_type, made.body.document.number], [200, 'bill', 'BILL-0001']);
  // The same request_key gives back the first answer and makes no second bill, so a press can be
  // repeated after a lost reply.
  assert.deepEqual((await books.post(button, press)).body, made.body);
  const again = await books.post(button, { expected_date: today });
  // Without the key it is a new press for a date that has been used, and the answer names the bill
  // that took it.
  assert.equal(again.status, 409);
  assert.match(again.body.error, /^Bill BILL-0001 of .* was made from this template already/);
  const form = { transaction_date: today, expected_date: today, document_id: 123_456 };
  const late = await books.post(`${path}/${bill.id}/advance-next-date`, form);
  // The form expected the date that the button has used up. The 409 carries the existing bill, so
  // the user can be led to it.
  assert.deepEqual([late.status, late.body.existing.id], [409, made.body.id]);

  const { calculated_dates: dates } = await read(bill.id);
  // The same owner has both companies, so access as a user would not keep the bills apart; the
  // company has to.
  const neighbour = await owner.createCompany();
  const { id: vendor_id } = (await neighbour.post('/api/vendors', { vendor_name: 'Landlord' })).body;
  const items = [{ description: 'Secret', unit_price: 7 }];
  const foreign = await neighbour.post('/api/bills', { vendor_id, bill_date: today, bill_number: 'X-1', items });
  // The form may date its document a day later than the template expected; expected_date says
  // which occurrence it settles.
  const onTime = {
    transaction_date: addDays(dates.invoice_date, 1),
    expected_date: dates.invoice_date,
    document_id: foreign.body.id as number,
  };
  assert.equal(foreign.status, 201, JSON.stringify(foreign.body));
  const ancient = { ...onTime, transaction_date: '0001-01-01' };
  // A refused date must not move the template: the next call sends the same expected_date and
  // succeeds.
  assert.equal((await books.post(`${path}/${bill.id}/advance-next-date`, ancient)).status, 400);
  const moved = await books.post(`${path}/${bill.id}/advance-next-date`, onTime);
  assert.equal(moved.body.message, 'Next date advanced successfully');
  // Reporting the same document twice moves the template once, and both answers give the same next
  // date.
  assert.deepEqual(
    (await books.post(`${path}/${bill.id}/advance-next-date`, onTime)).body.next_date,
    moved.body.next_date,
  );
  // This date has been used too, but by a bill the company does not own. Instead of a 409 that
  // names it, the answer is the same as before.
  const { body: answer } = await books.post(`${path}/${bill.id}/advance-next-date`, { ...onTime, document_id: 5 });
  assert.deepEqual(answer, moved.body, "Another company's bill is not named");
});

test('an edit says when the next document comes; the last one ends the template', async () => {
  const template = await memorize(rent({ auto_create: false, days_in_advance: 5, start_date: '2027-03-01' }));
  const change = async (body: object) => {
    const answer = await books.put(`${path}/${template.id}`, body);
    assert.equal(answer.status, 200, JSON.stringify(answer.body));
    const { next_date, calculated_dates, status, auto_create } = answer.body;
    return [next_date, calculated_dates.invoice_date, status, auto_create];
  };
  // One day in advance of 1 March 2027 is 28 February; the document keeps its date and the day of
  // making moves.
  assert.deepEqual(await change({ days_in_advance: 1 }), ['2027-02-28', '2027-03-01', 'active', false]);
  // Setting next_date works the other way round: made on the 9th with one day in advance, the
  // document is dated the 10th.
  assert.deepEqual(await change({ next_date: '2027-03-09' }), ['2027-03-09', '2027-03-10', 'active', false]);
  assert.deepEqual(await change({ start_date: '2027-01-31', end_date: '2027-03-02' }), [
    '2027-01-30',
    '2027-01-31',
    'active',
    false,
  ]);
  // This sends back the template as it was before the three edits. Saving it would undo them, so
  // it is refused, while the partial edits above go through.
  assert.equal((await books.put(`${path}/${template.id}`, { ...template, status: 'ended' })).status, 409);
  // A month after 31 January is counted as 31 February, which runs over to 3 March. That lies past
  // the end date of 2 March and ends the template, although next_date, a day earlier, equals the
  // end date: the date of the document decides.
  assert.equal((await books.post(`${path}/${template.id}/create-now`, {})).body.next_date, '2027-03-02');
  assert.equal((await read(template.id)).status, 'ended');
  // A manual template cannot be made by the run, so auto_create stays false even when the same
  // edit asks for it. The dates are kept and the template is active again.
  assert.deepEqual(await change({ frequency: 'manual', auto_create: true, status: 'active' }), [
    '2027-03-02',
    '2027-03-03',
    'active',
    false,
  ]);
  // replace_id writes over the existing row, so the id and the history stay, and with them the
  // count of 1.
  const replaced = await memorize(rent({ template_name: 'New rent', auto_create: false, replace_id: template.id }));
  assert.deepEqual([replaced.id, replaced.template_name, replaced.instances_created], [template.id, 'New rent', '1']);
});

test('a template names only what the company has, and keeps its place in the list', async () => {
  const others = await owner.createCompany();
  const foreign: number = (await others.get('/api/accounts')).body[0].id;
  const entries = [{ account_id: foreign, debit: 1, credit: 0 }];
  // The account exists, but in another company, and is answered as missing. The next line tries
  // the same with the customer of the template.
  assert.equal((await books.post(path, rent({ template_data: { entries } }))).status, 404);
  assert.equal((await others.post(path, retainer())).status, 404);
  for (const body of [
    { frequency: 'biweekly' },
    { template_name: ' ' },
    { start_date: null },
    { transaction_type: 'x' },
  ])
    assert.equal((await books.post(path, rent(body))).status, 400);

  // The three are saved at the same time, so their ids may come in any order; Promise.all still
  // returns them in the order of the names.
  const [first, second, third] = await Promise.all(
    ['B', 'A', 'C'].map((name) => memorize(rent({ template_name: name }))),
  );
  // The 'x' is passed over but uses up position 1, which gives C, B and A the places 0, 2 and 3.
  const order = [third!.id, 'x', first!.id, second!.id];
  assert.deepEqual((await books.patch(`${path}/reorder`, { order })).body, { success: true });
  const listed: ListedTemplate[] = (await books.get(`${path}?transaction_type=transaction`)).body;
  assert.deepEqual(
    listed.filter(({ id }) => order.includes(id)).map((template) => [template.template_name, template.sort_order]),
    [
      ['C', 0],
      ['B', 2],
      ['A', 3],
    ],
  );
  // A template that has auto_create off is not inactive: the bill memorized above is one, and it
  // is not listed here.
  assert.equal((await books.get(`${path}?is_active=false`)).body.length, 0);
  assert.equal((await others.get(`${path}/${first!.id}/history`)).status, 404);
});

test('the run writes everything also where forms have to name a region', async () => {
  // From here on forms have to name a region. The templates name none, and the run has to make
  // their documents all the same.
  const region = (await books.post('/api/tracking-dimensions', { label_singular: 'Region', is_required: true })).body;
  const { items } = retainer().template_data;
  const lease = { transaction_type: 'bill', entity_type: 'vendor', entity_id: vendorId };
  // An entry, an invoice and a bill, since each kind is written in its own way. This bill has its
  // lines under items, where the one above used line_items.
  for (const body of [rent(), retainer(), rent({ ...lease, template_data: { items: [{ ...items[0], id: null }] } })]) {
    const template = await memorize(body);
    assert.deepEqual((await processNow()).failed, []);
    assert.equal((await read(template.id)).instances_created, '1', body.transaction_type);
  }
  // The company is shared, so the requirement must not last into the next test.
  await books.patch(`/api/tracking-dimensions/${region.id}`, { is_required: false });
});

test('the run leaves closed years closed, a button asks; what a bookkeeper has memorized waits for the reviewer', async () => {
  const yesterday = addDays(today, -1);
  // The closed year ends yesterday, the day the accrual is dated, so making it would reopen that
  // year.
  await query('INSERT INTO fiscal_year_closings (company_id, fiscal_year_end, covers_from) VALUES ($1, $2, $2)', [
    books.companyId,
    yesterday,
  ]);
  // A journal entry of someone below manager now waits for approval, and a bookkeeper is below.
  await books.put('/api/approval-settings', { require_je_approval: true, je_approval_min_role: 'manager' });
  const bookkeeper = await books.addMember('bookkeeper');
  const entries = [
    { account_id: expense, debit: 30, credit: 0 },
    { account_id: income, debit: 0, credit: 30 },
  ];
  const template_data = { description: 'Accrued', entries };
  const body = {
    ...rent({ template_name: 'Accrual', start_date: yesterday }),
    transaction_type: 'journal_entry',
    template_data,
  };
  const { id } = (await bookkeeper.post(path, body)).body;
  const { failed } = await processNow();
  // The run has nobody to ask, so it reports the template as failed and tells the user to create
  // it by hand.
  assert.match(failed[0].reason, /^This reopens closed fiscal years: \d+\. Create it yourself/);
  // With nothing agreed the button makes no entry and answers which years it would reopen; the
  // second press agrees by naming the end of that year.
  const asked = await books.post(`${path}/${id}/create-now?agreed=`, {});
  assert.deepEqual([asked.status, asked.body.closedYears[0].fiscalYearEnd], [409, yesterday]);
  const made = await books.post(`${path}/${id}/create-now?agreed=${yesterday}`, {});
  assert.equal(made.body.reopenedYears.length, 1);
  const { rows } = await query('SELECT created_by, approval_status FROM transactions WHERE id = $1', [made.body.id]);
  // The owner pressed the button, yet the entry belongs to the bookkeeper who memorized it and
  // waits for approval. Otherwise a press by someone with a higher role would bring it past the
  // reviewer.
  assert.deepEqual(rows, [{ created_by: bookkeeper.userId, approval_status: 'pending' }]);
});
