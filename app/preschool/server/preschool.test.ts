// A preschool's month: two siblings, one with a subsidy, a late pickup, the invoices, and what the parents need for their taxes.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { drawStatement } from './reports/care-statements.ts';

/**
 * One company serves all the tests below. They run in order and build on each other: the settings,
 * children and invoices of one are the starting point of the next.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Little Oaks');
const { companyId } = books;
const today = todayLocal();

/**
 * For steps that must succeed. It stops with the path and the answer, where a later assertion
 * would fail for a less obvious reason.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
};
const read = async (path: string) => (await books.get(`/api/preschool/${path}`)).body;
const customer = async (customerName: string) => (await send('/api/customers', { customerName })).id;
/**
 * Gives back the whole answer, status included, so that it serves for refusals too. A `last_name`
 * in `body` would replace Smith.
 */
const enroll = (body: object) => books.post('/api/preschool/children', { last_name: 'Smith', ...body });
/**
 * Previews unless told otherwise, so a plain `run(month)` bills nothing.
 */
const run = (month: string, more: object = { preview: true }) =>
  books.post('/api/preschool/tuition-run', { month, ...more });
const checking = (await send('/api/accounts', { accountName: 'Checking', accountType: 'Bank', isBankAccount: true }))
  .id;
/**
 * The ampersand matters further down, where the name becomes part of a file name.
 */
const smiths = await customer('Smith & Jones');
const agency = await customer('County Childcare Fund');
const fullDay = (await send('/api/preschool/plans', { name: 'Full day', monthly_amount: 1100 })).id;

test('settings, rooms and plans take what fits, and refuse the rest in words', async () => {
  const save = (body: object) => books.put('/api/preschool/settings', body);
  await expectRefusal(save({ other: 1 }), 400, 'No fields to update');
  // One step beyond the limit in each case: the day ends at 28, the percentage at 100, and a fee
  // can't be negative.
  for (const wrong of [{ invoice_due_day: 29 }, { sibling_discount_percent: 101 }, { registration_fee: -1 }])
    await expectRefusal(save(wrong), 400, 'A value is out of range');
  // The billing tests count on these values: 10 percent off for siblings, $75 for registration and
  // the 5th as the due day.
  const settings = {
    sibling_discount_percent: 10,
    registration_fee: 75,
    invoice_due_day: 5,
    provider_license_number: '',
  };
  const saved = (await save(settings)).body;
  // The fee went in as the number 75 and comes back as text with two decimals.
  assert.deepEqual([saved.registration_fee, saved.provider_license_number], ['75.00', null]);

  // The spaces around the name are cut off, and what isn't given gets a default: capacity 0, ten
  // children per staff member, one staff member.
  const room = await send('/api/preschool/classrooms', { name: ' Butterflies ' });
  assert.deepEqual(
    [room.name, room.capacity, room.ratio_children_per_staff, room.staff_assigned],
    ['Butterflies', 0, 10, 1],
  );
  const refusals: [path: string, body: object, status: number, error: string][] = [
    ['classrooms', { name: ' ' }, 400, 'Classroom name is required'],
    ['classrooms', { name: 'Butterflies' }, 409, 'A classroom with that name already exists'],
    ['classrooms', { name: 'X', capacity: -1 }, 400, 'Capacity, ratio and staff must be positive numbers'],
    ['plans', { name: 'X' }, 400, 'Plan name and monthly amount are required'],
    ['plans', { name: 'X', monthly_amount: -1 }, 400, 'Plan name and monthly amount are required'],
    ['plans', { name: 'Full day', monthly_amount: 1 }, 409, 'A plan with that name already exists'],
  ];
  for (const [path, body, status, error] of refusals)
    await expectRefusal(books.post(`/api/preschool/${path}`, body), status, error);
  // The id has the right form but belongs to no plan.
  await expectRefusal(books.patch('/api/preschool/plans/999999', { name: 'Y' }), 404, 'Plan not found');
});

test('a child moves from the waitlist to its last day', async () => {
  const child = { family_customer_id: smiths, first_name: 'Zoe' };
  await expectRefusal(enroll({ first_name: 'Zoe' }), 400, 'Family, first name and last name are required');
  await expectRefusal(enroll({ ...child, classroom_id: 999_999 }), 400, 'Classroom not found');
  await expectRefusal(enroll({ ...child, subsidy_monthly_amount: 1 }), 400, 'Choose the agency that pays the subsidy');
  // Asks for a start date and a registration fee although the child only waits. Neither takes
  // effect: the start date comes back as null, and no charge is written.
  const waiting = (await enroll({ ...child, status: 'waitlist', start_date: today, add_registration_fee: true })).body;
  assert.deepEqual([waiting.waitlist_date, waiting.start_date], [today, null]);
  assert.deepEqual(await read('charges'), [], 'Nobody pays for waiting');
  const change = (body: object) => books.patch(`/api/preschool/children/${waiting.id}`, body);
  // Becoming enrolled sets the start date to today, as the request names none.
  assert.equal((await change({ status: 'enrolled' })).body.start_date, today);
  // The date lies years before the months billed below, so Zoe appears on no invoice there.
  const withdraw = () => books.post(`/api/preschool/children/${waiting.id}/withdraw`, { withdraw_date: '2020-01-10' });
  assert.equal((await withdraw()).body.withdraw_date, '2020-01-10');
  // The same call a second time finds no child left to withdraw.
  await expectRefusal(withdraw(), 404, 'Child not found or already withdrawn');
  await expectRefusal(change({ status: 'gone' }), 400, /^The status must be one of/);
});

test('the month is billed once to each family and agency, to the cent', async () => {
  // Emma has the highest tuition, 1,100, and therefore pays in full. Her registration fee waits as
  // a charge for the first real run.
  const emma = (
    await enroll({
      ...{ family_customer_id: smiths, first_name: 'Emma', tuition_plan_id: fullDay, start_date: '2026-02-01' },
      add_registration_fee: true,
    })
  ).body;
  // Liam starts on the last day of March, and the whole month is billed for him. His own rate of
  // 800 needs no plan, and the subsidy is set higher than what his care costs.
  await enroll({
    ...{ family_customer_id: smiths, first_name: 'Liam', tuition_override: 800, start_date: '2026-03-31' },
    ...{ subsidy_agency_customer_id: agency, subsidy_monthly_amount: 900 },
  });
  // Mia has neither a plan nor a rate of her own, so she gets a warning and no line.
  await enroll({ family_customer_id: smiths, first_name: 'Mia', start_date: '2026-02-01' });
  const charge = (body: object) =>
    books.post('/api/preschool/charges', { child_id: emma.id, charge_type: 'late_pickup', ...body });
  const refusals: [body: object, error: string][] = [
    [{ charge_date: '2026-03-02' }, 'Enter how many minutes late'],
    [{ minutes_late: 3 }, 'Within the 5-minute grace period — no fee.'],
    [{ charge_type: 'activity', amount: 5 }, 'Description is required'],
    [{ charge_type: 'supply', description: 'Paint' }, 'Amount must be greater than zero'],
  ];
  for (const [body, error] of refusals) await expectRefusal(charge(body), 400, error);
  const late = (await charge({ minutes_late: 12, charge_date: '2026-03-02' })).body;
  // 12 minutes less 5 of grace, at $1.00 a minute.
  assert.deepEqual([late.amount, late.description], ['7.00', 'Late pickup — Emma, 12 min']);
  // An amount that is given takes the place of the calculated one. The date keeps this charge out
  // of February and March.
  await charge({ minutes_late: 12, amount: 15, charge_date: '2026-04-01' });

  // Emma's 1,100 and the registration fee of 75. As a preview it bills nothing, so the fee turns
  // up again in March.
  const february = (await run('2026-02')).body;
  assert.deepEqual(
    february.invoices.map((each: any) => [each.customer_name, each.total]),
    [['Smith & Jones', 1175]],
    'Liam comes later, and so does the pickup',
  );
  // Liam's discount is 10 percent of 800, which leaves 720. The agency's 900 is cut to that, so
  // the line of -720 for the family and the agency's own invoice cancel each other out. The family
  // pays 1,100 + 800 - 80 - 720 + 75 + 7 = 1,182.
  const march = (await run('2026-03')).body;
  assert.deepEqual(
    march.invoices.map((each: any) => [each.kind, each.total, each.lines.map((line: any) => line.amount)]),
    [
      ['family', 1182, [1100, 800, -80, -720, 75, 7]],
      ['subsidy', 720, [720]],
    ],
  );
  assert.match(march.warnings.join(), /Mia Smith has no tuition plan.*pays \$900\.00 for Liam Smith/);
  // 1,182 for the family and 720 for the agency.
  assert.deepEqual([march.to_create, march.total], [2, 1902]);

  const post = () => run('2026-03', { preview: false, status: 'unpaid' });
  // Two runs at the same moment. Which of them makes an invoice is open, so the test looks at both
  // answers together: two invoices in all, and a failure for one of the known reasons.
  const both = await Promise.all([post(), post()]);
  const created = both.flatMap(({ body }) => body.created);
  assert.equal(created.length, 2, JSON.stringify(both.map(({ body }) => body.failures)));
  for (const { body } of both)
    for (const failure of body.failures)
      assert.match(failure.error, /is already billed for March 2026|Preview the month again/);
  // By now both customers are billed, so a third run finds nothing to do, and that is no error.
  const again = (await post()).body;
  assert.deepEqual([again.to_create, again.created], [0, []]);
  await expectRefusal(books.delete(`/api/preschool/charges/${late.id}`), 422, 'Only unbilled charges can be removed.');
  // Tuition income is 1,100 + 800 less the 720 that is booked as subsidy income. The discount
  // stands apart as a negative amount. The five add up to the 1,902 of the invoices.
  const balances = await readBalances(companyId);
  assert.deepEqual(
    [
      'Tuition Income',
      'Tuition Discounts',
      'Childcare Subsidy Income',
      'Childcare Fees Income',
      'Registration Fee Income',
    ].map((name) => balances[name]),
    [1180, -80, 720, 7, 75],
  );

  const april = (await run('2026-04', { preview: false, status: 'draft' })).body;
  assert.equal(april.created.length, 2);
  // Removes the family's draft and leaves the agency's in place.
  await books.delete(`/api/invoices/${april.created.find((each: any) => each.kind === 'family').invoice_id}`);
  assert.deepEqual(
    (await read('charges')).map((each: any) => each.amount),
    ['15.00'],
    'A deleted draft frees its charges',
  );
  // The deleted invoice can be made again, while the agency still counts as billed for April.
  assert.equal((await run('2026-04')).body.to_create, 1);
  await expectRefusal(run('2026-13'), 400, /^Choose the month/);
  await checkReceivables(companyId);
});

test('families see what they paid themselves, and the school who owes how long', async () => {
  // One row is left to find: April's invoice for the family was deleted, so this is the one for
  // March.
  const [march] = (
    await query<{ id: number; total_amount: string }>(
      `SELECT id, total_amount FROM invoices JOIN ps_billed_invoices ON invoice_id = id WHERE kind = 'family'`,
    )
  ).rows;
  const pay = (customerId: number, invoice_id: number, payment_date: string, amount: number) =>
    send(`/api/customers/${customerId}/payments`, {
      ...{ payment_date, payment_amount: amount, payment_method: 'Check', deposit_to_account_id: checking },
      applications: [{ invoice_id, amount_applied: amount }],
    });
  // The last day of one year and the first of the next: the statement goes by the day of payment,
  // so 500.50 belongs to 2026 and the 100 doesn't.
  await pay(smiths, march!.id, '2026-12-31', 500.5);
  await pay(smiths, march!.id, '2027-01-01', 100);
  const { rows, total, provider_ein_missing } = await read('tax-statements?year=2026');
  // One row, because the agency gets no statement although it is billed as a customer too.
  assert.deepEqual([rows.length, rows[0].paid, total, provider_ein_missing], [1, 500.5, 500.5, true]);
  // In alphabetical order, and with Zoe, who has been withdrawn.
  assert.equal(rows[0].children, 'Emma Smith, Liam Smith, Mia Smith, Zoe Smith');
  const emma = (await read('children')).find((each: any) => each.first_name === 'Emma').id;
  const move = (family_customer_id: number) => books.patch(`/api/preschool/children/${emma}`, { family_customer_id });
  // Gives Emma to another customer after the Smiths have paid for her; the statement has to go by
  // what was billed and not just by whose child she is now.
  await move(await customer('Emma’s aunt'));
  assert.match((await read('tax-statements?year=2026')).rows[0].children, /^Emma Smith, /, 'They have paid for her');
  await move(smiths);
  const { name, content } = await drawStatement(companyId, smiths, '2026');
  // The ampersand and the spaces around it come down to one hyphen.
  assert.equal(name, 'child-care-statement-2026-Smith-Jones.pdf');
  assert.match((await readPdf(content))[0]!, /December 31, 2026: \$500\.50/);

  // Debit and credit are on the same account, so the transaction changes no balance. It is there
  // for the refund row below to point to.
  const entries = [
    { account_id: checking, debit: 1 },
    { account_id: checking, credit: 1 },
  ];
  const refund = (await send('/api/transactions', { transaction_date: '2026-12-31', entries })).id;
  // Written straight into the table, which spares the test a real payment service. It takes the
  // 500.50 down to 500.
  await query(
    `INSERT INTO payment_refunds (company_id, invoice_id, transaction_id, gateway_provider, gateway_payment_id, refund_amount)
     VALUES ($1, $2, $3, 'stripe', 'pi_1', 0.5)`,
    [companyId, march!.id, refund],
  );
  assert.equal((await read('tax-statements?year=2026')).total, 500, 'What went back was not paid');
  await send(`/api/customers/${smiths}/credits`, {
    credit_amount: 20,
    credit_date: '2026-12-30',
    reason: 'Closed day',
  });
  assert.equal((await read('tax-statements?year=2026')).total, 500, 'A credit is no money yet');
  await send(`/api/customers/${smiths}/refunds`, {
    ...{ refund_date: '2026-12-31', refund_amount: 20, refund_from_account_id: checking },
  });
  // Once the credit of 20 is paid out, the money has gone back to the family: 500 - 20.
  assert.equal((await read('tax-statements?year=2026')).total, 480);

  const aging = async (as_of: string) => (await read(`reports/aging?as_of=${as_of}`)).rows;
  // The due day of 5 from the settings, in the month that was billed.
  const due = '2026-03-05';
  // 31 days late falls into the second bucket. The family owes 1,182 - 500.50 - 100 = 581.50; both
  // payments count, although they are dated after the day asked for. The agency's draft for April
  // isn't in the 720.
  assert.deepEqual(
    (await aging(addDays(due, 31))).map((row: any) => [row.kind, row.d1_30, row.d31_60, row.total]),
    [
      ['subsidy', 0, 720, 720],
      ['family', 0, 581.5, 581.5],
    ],
  );
  // On the due day itself nothing is late yet.
  assert.equal((await aging(due))[0].current, 720);
  // The day before the billed month begins, no invoice is open.
  assert.deepEqual(await aging('2026-02-28'), []);
  const [family] = await read('families');
  // The four are Emma, Liam, Mia and the withdrawn Zoe.
  assert.deepEqual([family.open_balance, family.children.length], [581.5, 4]);
});

test('a full room needs more staff, and an empty one none', async () => {
  const room = (await send('/api/preschool/classrooms', { name: 'Ants', capacity: 2, ratio_children_per_staff: 2 })).id;
  // Three children for two places: enrolling beyond the capacity is allowed, and the report points
  // it out.
  for (const first_name of ['A', 'B', 'C'])
    await enroll({ family_customer_id: smiths, first_name, classroom_id: room, tuition_plan_id: fullDay });
  const { rooms, unassigned, totals } = await read('reports/enrollment');
  const { staff_required, ratio_ok, over_capacity, open_seats, utilization } = rooms[0];
  // 3 children at 2 per staff member round up to 2 staff, and the room has the default of 1. Three
  // of two places are 150 percent, and the open seats stop at 0.
  assert.deepEqual([staff_required, ratio_ok, over_capacity, open_seats, utilization], [2, false, true, 0, 150]);
  // Butterflies comes second by name. It has a capacity of 0 and no children.
  assert.deepEqual([rooms[1].utilization, rooms[1].ratio_ok], [null, true]);
  // Emma, Liam and Mia have no room. Their tuition isn't in the total, which is 3 times 1,100 for
  // the room called Ants.
  assert.deepEqual([unassigned, totals.monthly_tuition], [3, 3300]);
});

test('a child that comes after its agency was billed is named, since no later run makes up for it', async () => {
  const agency_ = {
    subsidy_agency_customer_id: await customer('City Fund'),
    subsidy_monthly_amount: 300,
    start_date: '2026-05-01',
  };
  // Makes a family for the child, named after it, so that the invoices can be told apart by
  // customer.
  const join = async (first_name: string) =>
    enroll({ ...agency_, family_customer_id: await customer(first_name), first_name, tuition_override: 500 });
  const post = () => run('2026-05', { preview: false, status: 'unpaid' });
  const kim = (await join('Kim')).body;
  const first = (await post()).body.created;
  // Joins when City Fund has its invoice for May already. The quotes and the ampersand have to
  // come through to the warning unchanged.
  await join('D’Arcy & "Bo"');
  // With its invoice gone, Kim's family can be billed again at the subsidy set next.
  await books.delete(`/api/invoices/${first.find((each: any) => each.customer_name === 'Kim').invoice_id}`);
  await books.patch(`/api/preschool/children/${kim.id}`, { subsidy_monthly_amount: 320.5 });
  const { created, warnings } = (await post()).body;
  // One for Kim's family and one for the new child's. The agency gets no second invoice.
  assert.equal(created.length, 2);
  // What the agency's invoice lacks: 320.50 - 300 = 20.50 for Kim, and the whole 300 for the child
  // that came later. The invoice number depends on what was billed before, so it is cut down to
  // INV.
  assert.deepEqual(
    warnings.filter((each: string) => each.startsWith('City')).map((each: string) => each.replace(/INV-\d+/, 'INV')),
    [
      'City Fund was billed for May 2026 already, without Childcare subsidy May 2026 — Kim Smith ($20.50), Childcare subsidy May 2026 — D’Arcy & "Bo" Smith ($300.00). Add this to invoice INV.',
    ],
  );
});

test('tuition for a closed year asks before it reopens that, and names it afterwards', async () => {
  const family_customer_id = await customer('Old Family');
  await enroll({ family_customer_id, first_name: 'Ida', tuition_override: 100, start_date: '2025-11-01' });
  // `agreed` takes the last day of the closed year that may be reopened.
  const post = (month: string, agreed = '') =>
    books.post(`/api/preschool/tuition-run?agreed=${agreed}`, { month, preview: false, status: 'unpaid' });
  assert.equal((await post('2025-11')).body.created.length, 1);
  assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' })).status, 200);
  // Without consent the run answers 409 and names the year. The same month then goes through with
  // the date given, which shows that the first try had billed nothing.
  const asked = await post('2025-12');
  assert.deepEqual([asked.status, asked.body.closedYears.length], [409, 1]);
  const { created, reopenedYears } = (await post('2025-12', '2025-12-31')).body;
  assert.deepEqual([created.length, reopenedYears.map((each: any) => each.fiscalYearEnd)], [1, ['2025-12-31']]);
});

test('family and agency together pay the tuition once, whatever becomes of the subsidy', async () => {
  const family = await customer('Moss');
  const fund = await customer('Valley Fund');
  const months = ['2026-07', '2026-08'];
  // The subsidy covers the whole tuition, so at first nothing is left for the family to pay.
  const child = (
    await enroll({
      ...{ family_customer_id: family, first_name: 'Noa', tuition_override: 500, start_date: '2026-07-01' },
      ...{ subsidy_agency_customer_id: fund, subsidy_monthly_amount: 500 },
    })
  ).body;
  const subsidize = (subsidy_monthly_amount: number) =>
    books.patch(`/api/preschool/children/${child.id}`, { subsidy_monthly_amount });
  const post = async (month: string) => (await run(month, { preview: false, status: 'draft' })).body;
  // Reads the tables directly, for these two customers alone. Sorting by kind puts the family
  // before the agency.
  const billed = async (month: string) => {
    const { rows } = await query(
      `SELECT kind, total_amount::float8 AS total FROM ps_billed_invoices JOIN invoices ON id = invoice_id
       WHERE billed_customer_id = ANY ($1) AND billed_month = $2 ORDER BY kind`,
      [[family, fund], `${month}-01`],
    );
    return rows;
  };
  // Makes an invoice of 500 for the agency and none for the family.
  await post(months[0]!);
  await subsidize(300);
  const { warnings } = await post(months[0]!);
  // The family now owes 500 - 300 = 200, but the agency's invoice still stands at 500. Together
  // that is 200 too much, and the warning names that amount and the invoice to take it off.
  assert.deepEqual(await billed(months[0]!), [
    { kind: 'family', total: 200 },
    { kind: 'subsidy', total: 500 },
  ]);
  assert.match(
    warnings.join(),
    /Valley Fund was billed \$500\.00 as "[^"]*Noa Smith".*Take \$200\.00 off invoice INV-\d+/,
  );

  const { created } = await post(months[1]!);
  // August was billed as 200 and 300. The new subsidy of 450 comes after that, and the agency's
  // draft is then deleted.
  await subsidize(450);
  await books.delete(`/api/invoices/${created.find((each: any) => each.customer_name === 'Valley Fund').invoice_id}`);
  await post(months[1]!);
  const parted = [
    { kind: 'family', total: 200 },
    { kind: 'subsidy', total: 300 },
  ];
  // The agency is billed 300 again and not 450: the family's 200 stands, and the two must come to
  // 500.
  assert.deepEqual(await billed(months[1]!), parted);

  const grandparents = await customer('Moss, grandparents');
  await books.patch(`/api/preschool/children/${child.id}`, { family_customer_id: grandparents });
  // August is paid for in full, so the new family gets no invoice for it.
  const again = await post(months[1]!);
  assert.deepEqual(
    [again.created, await billed(months[1]!)],
    [[], parted],
    'Another family pays from the next month on',
  );
  // In September the change of payer and the new subsidy both apply: 500 - 450 = 50.
  assert.equal((await run('2026-09')).body.invoices.find((each: any) => each.customer_id === grandparents).total, 50);
});
