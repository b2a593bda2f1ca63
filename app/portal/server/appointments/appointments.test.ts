/*
 * Drives the appointment book through a running test server, with simulated payment gateways, a
 * simulated hosted page and caught mails, and checks free times directly as well. The tests share
 * one company, one customer and one service, and they run in order: the bookings of the first
 * decide which times the booking page offers later, and the page opened there is what the hosted
 * page shows next. Mostly they keep apart by using days of their own. gateways.fate decides how
 * the payment service answers and stays in force until it is set again, so each test puts it back
 * before it relies on normal answers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { startFormsCloud } from '../../../../tools/testing/forms-cloud.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { type CompanySession, callerWith } from '../../../../tools/testing/session.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { settleOpenCharges } from '../../../receivables/server/gateways/open-charges.ts';
import { freeTimesOf } from '../../common/appointments.ts';
import { exchangeBookings } from './hosted-page.ts';
import { renewEnrolments } from './plans.ts';
import { processAppointmentReminders } from './reminders.ts';

const online = await startFormsCloud();
const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();
const school = await owner.createCompany('Step by Step');
await addGateways(school);
/**
 * Calls without a session, as a visitor of the booking page does.
 */
const stranger = callerWith(server.url);

/**
 * Counted from today, so the appointments lie ahead on whatever day the tests run.
 */
const day = (days: number) => addDays(todayLocal(), days);
/**
 * All seven weekdays are alike, so the result does not depend on the weekday that day(3) falls on.
 * Four hours leave room for four lessons of 60 minutes.
 */
const everyDay = [0, 1, 2, 3, 4, 5, 6].map((day_of_week) => ({
  ...{ day_of_week, is_open: true, open_time: '09:00', close_time: '13:00' },
}));

async function addService(books: CompanySession): Promise<number> {
  const lesson = { name: 'Lesson', product_type: 'service', unit_price: 80, default_duration_minutes: 60 };
  const { body } = await books.post('/api/products', lesson);
  // The id is read from either shape of the answer, with the product at the top or one level down.
  return body.id ?? body.product.id;
}

async function addCustomer(books: CompanySession, customer_name: string, email?: string): Promise<number> {
  return (await books.post('/api/customers', { customer_name, email })).body.id;
}

const lesson = await addService(school);
const ana = await addCustomer(school, 'Ana Reyes', 'ana@example.org');
/**
 * What is passed in more is spread last, so it replaces the defaults, the customer and the price
 * included.
 */
const at = (date: string, start_time: string, more: object = {}) => ({
  ...{
    appointment_date: date,
    start_time,
    duration_minutes: 60,
    customer_id: ana,
    product_id: lesson,
    price: 80,
    ...more,
  },
});

test('two appointments never take the same time', async () => {
  const add = (start: string, more?: object) => school.post('/api/dovari/appointments', at(day(3), start, more));
  const first = await add('09:00', { title: 'First' });
  assert.equal(first.status, 201);
  assert.equal((await add('10:00')).status, 201);
  // 9:30 to 10:30 overlaps both 09:00 to 10:00 and 10:00 to 11:00, hence two conflicts. Those two
  // only touch at 10:00, which is allowed. The hour may also come without its leading zero.
  const { status, body } = await add('9:30');
  assert.equal(status, 409);
  assert.deepEqual([body.error, body.conflicts.length], ['Time slot conflict', 2]);
  const path = `/api/dovari/appointments/${first.body.id}`;
  assert.deepEqual((await school.patch(`${path}/status`, { status: 'completed' })).body, {
    error: "Cannot transition from 'scheduled' to 'completed'",
    valid_transitions: ['confirmed', 'cancelled', 'no_show'],
  });
  // A cancelled appointment gives its time back, which the next line shows by booking 09:00 again.
  assert.equal((await school.patch(`${path}/status`, { status: 'cancelled' })).status, 200);
  assert.equal((await add('09:00')).status, 201);
  // Somebody has its time, and it can be written on all the same.
  assert.equal((await school.put(path, at(day(3), '09:00', { notes: 'Called' }))).status, 200);
  // An hour from 23:30 would run past midnight, and an end at 08:00 lies before the start at
  // 09:00.
  for (const end of [{ start_time: '23:30' }, { end_time: '08:00' }])
    assert.equal((await school.post('/api/dovari/appointments', { ...at(day(4), '09:00'), ...end })).status, 400);
  // Left are the one at 10:00 and the second one at 09:00. The cancelled one is filtered out, and
  // the refused ones have stored nothing.
  const { body: page } = await school.get('/api/dovari/appointments?page=1&limit=10&status=scheduled');
  assert.deepEqual([page.appointments.length, page.pagination.totalCount], [2, 2]);

  const teacher = await school.addMember('bookkeeper');
  const theirs = at(day(4), '09:00', { assigned_user_id: teacher.userId });
  const { body: lesson } = await school.post('/api/dovari/appointments', theirs);
  // Somebody who has left the company stays on the appointments they had, so those can still be
  // edited, but a new one cannot be given to them.
  await school.delete(`/api/companies/${school.companyId}/users/${teacher.userId}`);
  const changed = await school.put(`/api/dovari/appointments/${lesson.id}`, { ...theirs, notes: 'Has left' });
  assert.deepEqual([changed.status, changed.body.assigned_user_id], [200, teacher.userId]);
  assert.equal((await school.post('/api/dovari/appointments', { ...theirs, start_time: '10:00' })).status, 404);
  await school.delete(`/api/dovari/appointments/${lesson.id}`);
});

// Calls the function itself, without server or database, so the expected times can be worked out
// by hand.
test('times are free between hours, breaks, blocks and other appointments', () => {
  const hours = { is_open: true, open_time: '09:00', close_time: '17:00', break_start: '12:00', break_end: '13:00' };
  const rules = { slot_duration_minutes: 60, buffer_minutes: 15, max_daily_appointments: 2 };
  const blocked = [{ start_time: '15:30', end_time: null }];
  const taken = { start_time: '10:00', end_time: '11:00' };
  const times = (appointments: (typeof taken)[], more = {}) =>
    freeTimesOf({ hours, blocked, appointments, ...more }, rules, 60).join(' ');
  // Steps of 60 minutes from 09:00. 12:00 falls into the break. 15:00 would last until 16:00 and
  // run into the block from 15:30, which has no end and so covers 16:00 too. 11:00 fits, as it
  // ends just when the break begins.
  assert.equal(times([]), '09:00 10:00 11:00 13:00 14:00');
  // With a buffer of 15 minutes, 09:00 ends too close to 10:00 and 11:00 starts too soon after the
  // lesson before it.
  assert.equal(times([taken]), '13:00 14:00');
  // Two appointments reach the daily maximum of two, so the whole day is closed.
  assert.equal(times([taken, taken]), '');
  // 601 minutes after midnight is 10:01, so 10:00 is just missed.
  assert.equal(times([], { earliest: 601 }), '11:00 13:00 14:00');
  // A block with neither start nor end takes the whole day.
  assert.equal(times([], { blocked: [{ start_time: null, end_time: null }] }), '');
});

test('a customer books on the page, is reminded, and comes', async () => {
  const mails = await catchMail(school);
  const saveHours = (pause?: object) =>
    school.put('/api/dovari/business-hours', { hours: everyDay.map((each) => ({ ...each, ...pause })) });
  // A break that ends before it begins is refused; the hours are then saved without one.
  assert.equal((await saveHours({ break_start: '11:00', break_end: '10:30' })).status, 400);
  await saveHours();
  const { body: settings } = await school.put('/api/dovari/settings', { allow_public_booking: true });
  const path = `/api/public/dovari/${settings.public_booking_token}`;
  const { body: page } = await stranger.get(path);
  assert.deepEqual(
    [page.page_title, page.services.map((each: any) => each.name)],
    ['Book with Step by Step', ['Lesson']],
  );
  // The day is open from 09:00 to 13:00, and the first test left 09:00 and 10:00 taken, so two
  // times remain.
  const { slots } = (await stranger.get(`${path}/slots?service_id=${lesson}&from=${day(3)}&to=${day(3)}`)).body;
  assert.deepEqual(slots, { [day(3)]: ['11:00', '12:00'] });
  // Written in other capitals than the stored customer, and still the booking must go to Ana and
  // not to a new customer.
  const booking = {
    ...{ service_id: lesson, date: day(3), start_time: '11:00', name: 'ana reyes', email: 'ANA@example.org' },
    request_key: 'the same request',
  };
  // The same form sent twice at once. The shared request_key lets both get 201, where the second
  // would otherwise conflict with the first.
  const answers = await Promise.all([stranger.post(`${path}/book`, booking), stranger.post(`${path}/book`, booking)]);
  assert.deepEqual(
    answers.map((answer) => answer.status),
    [201, 201],
  );
  assert.deepEqual(answers[0]!.body, {
    appointment: { appointment_date: day(3), start_time: '11:00', end_time: '12:00', service_name: 'Lesson' },
  });
  // Another key makes it a new request for a taken time. A visitor gets just the error, without
  // the list of conflicts that the company's own users see.
  const late = await stranger.post(`${path}/book`, { ...booking, request_key: 'another request' });
  assert.deepEqual([late.status, late.body], [409, { error: 'Time slot conflict' }]);
  // The key was used for 11:00 already, so asking for 12:00 with it names the earlier booking and
  // makes no second one.
  const changed = await stranger.post(`${path}/book`, { ...booking, start_time: '12:00' });
  assert.match(changed.body.error, /^You have booked .* at 11:00 AM already/);
  // No later date has a year of four digits, so a range that starts here must not break when its
  // end is worked out.
  const farAway = await stranger.get(`${path}/slots?service_id=${lesson}&from=9999-12-31`);
  assert.deepEqual([farAway.status, farAway.body], [200, { slots: {} }]);
  // A zero-width space and a mark that turns the direction of text: nothing that can be seen, so
  // it counts as no name.
  const unseen = await stranger.post(`${path}/book`, { ...booking, name: '\u200b\u202e' });
  assert.deepEqual([unseen.status, unseen.body.error], [400, 'Please enter your name']);
  // Somebody enters a web address as the name and a stranger's e-mail address, so that the
  // reminder would carry the advertisement. It also shows that a booking works without a key.
  const advert = { ...booking, start_time: '12:00', name: 'Win at prizes.example', email: 'victim@example.org' };
  assert.equal((await stranger.post(`${path}/book`, { ...advert, request_key: undefined })).status, 201);

  // Makes the reminders due now, so the test need not wait for them.
  await query(`UPDATE appointment_reminders SET remind_at = now() - interval '1 minute'`);
  // Two runs at the same moment and one afterwards must together send each reminder once.
  await Promise.all([processAppointmentReminders(), processAppointmentReminders()]);
  await processAppointmentReminders();
  // One mail for each appointment that stands: Ana's at 09:00, 10:00 and 11:00, and the one at
  // 12:00. The cancelled one gets none.
  assert.deepEqual(mails.map((mail) => mail.to[0]).sort(), [
    'ana@example.org',
    'ana@example.org',
    'ana@example.org',
    'victim@example.org',
  ]);
  // No mail program makes a link of it.
  const toVictim = mails.find((mail) => mail.to[0] === 'victim@example.org')!;
  assert.match(toVictim.part('text/plain').toString(), /Hello Win at prizes\. example,/);
  // The list starts with the latest, so 12:00 comes first and the second is the one at 11:00.
  const [, booked] = (await school.get(`/api/dovari/appointments?start_date=${day(3)}`)).body;
  assert.deepEqual([booked.customer_id, booked.price, booked.start_time], [ana, '80.00', '11:00']);
  const status = (status: string) => school.patch(`/api/dovari/appointments/${booked.id}/status`, { status });
  // The steps from scheduled to completed have to be taken one after the other.
  for (const next of ['confirmed', 'in_progress', 'completed']) assert.equal((await status(next)).status, 200);
  const bill = () => school.post(`/api/dovari/appointments/${booked.id}/complete-and-invoice`);
  // Asked twice at once, it makes one invoice, and both answers describe it.
  const [one, two] = await Promise.all([bill(), bill()]);
  assert.deepEqual([one.status, one.body.total_amount, two.body], [200, 80, one.body]);
});

test('the hosted page knows what is taken, and its bookings arrive once', async () => {
  // Sent there when the test before opened the company's booking page.
  const [page] = online.pages.values();
  assert.deepEqual(
    page!.services.map((each: any) => each.name),
    ['Lesson'],
  );
  const { public_booking_token: token } = (await school.get('/api/dovari/settings')).body;
  const booking = { service_id: lesson, date: day(5), start_time: '09:00', name: 'Eva Lund', email: 'eva@example.org' };
  const { body: course } = await school.post('/api/products', {
    name: 'Course',
    product_type: 'other_charge',
    unit_price: 300,
  });
  // Two visitors take the same time on the hosted page, which the company's books have to sort out
  // when the bookings arrive.
  online.book(token, { ...booking, service_id: course.id ?? course.product.id });
  online.book(token, { ...booking, name: 'Ida Lund', phone: 'at work' });
  // The first exchange takes the bookings in but cannot confirm it, so the second is offered them
  // again and must not store them twice.
  online.cloud.planned.push({ path: 'bookings/acknowledge', status: 0 });
  await exchangeBookings();
  await exchangeBookings();
  const { body } = await school.get(`/api/dovari/appointments?start_date=${day(5)}`);
  // Eva has the time. Ida's booking is kept without an end and with a note that her time was
  // taken, so nobody's request is lost. What could not be read as a phone number is kept in the
  // note as well.
  assert.deepEqual(
    body.map((each: any) => [
      each.customer_name,
      each.service_name,
      each.end_time,
      /time was taken.*\nPhone as it was typed: at work$/.test(each.notes ?? ''),
    ]),
    [
      ['Ida Lund', 'Lesson', null, true],
      ['Eva Lund', 'Course', '10:00', false],
    ],
  );
  assert.ok(online.busy.some((each) => each.date === day(5) && each.start_time === '09:00'));
  // Closed here, it offers nothing there, and nobody is called any more.
  await school.put('/api/dovari/settings', { allow_public_booking: false });
  // This exchange still tells the hosted page that nothing is offered; the one after it makes no
  // call at all, which the count shows.
  await exchangeBookings();
  assert.deepEqual(online.pages.get(token)!.services, []);
  const calls = online.cloud.calls.length;
  await exchangeBookings();
  assert.equal(online.cloud.calls.length, calls);
});

test('a card pays in advance, or when the work is done', async () => {
  // Ten percent off 19.99 is 1.999, which leaves 17.991. The card and the stored price must both
  // come to 17.99.
  const data = at(day(6), '09:00', {
    price: 17.991,
    discount_type: 'senior',
    discount_percent: 10,
    discount_amount: 1.999,
  });
  // The request_key tells a second attempt at the same booking from a new one.
  const book = (card: string, request_key: string, appointment_data: object = data) =>
    school.post('/api/dovari/charge-and-book', { payment_method_id: card, appointment_data, request_key });
  const onDay = async () => (await school.get(`/api/dovari/appointments?start_date=${day(6)}`)).body as any[];
  gateways.cards.pm_bad = 'declined';
  // A declined card leaves no appointment behind, so the time stays free.
  assert.equal((await book('pm_bad', 'first booking')).body.declined, true);
  assert.deepEqual(await onDay(), []);

  // The card is charged, but the answer never arrives. The appointment is therefore kept, marked
  // as waiting for its payment.
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  assert.equal((await book('pm_good', 'first booking')).status, 502);
  gateways.fate = () => undefined;
  assert.deepEqual(
    (await onDay()).map((each) => [each.status, each.awaits_payment]),
    [['scheduled', true]],
  );
  // Meanwhile its time is held against others. The same key, however, finds the waiting booking
  // and finishes it.
  assert.equal((await book('pm_good', 'another booking')).status, 409);
  const paid = await book('pm_good', 'first booking');
  assert.deepEqual(paid.body, { success: true, amount_charged: 17.99 });
  const [prepaid] = await onDay();
  assert.deepEqual([prepaid.status, prepaid.payment_status, prepaid.price], ['confirmed', 'paid', '17.99']);
  // The payment belongs to Ana, so a paid appointment cannot pass to another customer.
  const forAnother = { ...prepaid, customer_id: await addCustomer(school, 'Ana Reyes-Lund') };
  assert.equal((await school.put(`/api/dovari/appointments/${prepaid.id}`, forAnother)).status, 400);

  // Its answer is lost, and nobody comes back to the form.
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  await book('pm_good', 'nobody waits', at(day(6), '11:00'));
  gateways.fate = () => undefined;
  // Makes the open charges an hour old, so that settleOpenCharges takes up the one that nobody
  // asks about again.
  await query(`UPDATE gateway_charges SET created_at = now() - interval '1 hour'`);
  await settleOpenCharges();
  assert.deepEqual(
    (await onDay()).map((each) => each.payment_status),
    ['paid', 'paid'],
  );

  const onFile = at(day(6), '12:00', { payment_mode: 'card_on_file', internal_notes: '[stripe_pm:pm_kept]' });
  const { body: later } = await school.post('/api/dovari/appointments', onFile);
  const path = `/api/dovari/appointments/${later.id}`;
  // A second charge gets the same answer as the first, and the invoice below still comes to 80 and
  // is paid.
  for (const _ of [1, 2])
    assert.deepEqual((await school.post(`${path}/charge`, { payment_method_id: 'pm_kept' })).body, {
      success: true,
      amount: 80,
    });
  // The money was there before the invoice, which is paid from the moment it is made.
  const { body: invoice } = await school.post(`${path}/complete-and-invoice`);
  const { body: read } = await school.get(`/api/invoices/${invoice.invoice_id}`);
  assert.deepEqual([read.status ?? read.invoice.status, invoice.total_amount], ['paid', 80]);

  const { rows: accounts } = await query(
    "SELECT id FROM accounts WHERE company_id = $1 AND account_name = 'Business Checking'",
    [school.companyId],
  );
  // The full price of the prepaid appointment, so its payment counts as refunded and not just
  // reduced.
  const refund = { refund_date: day(0), refund_amount: 17.99, refund_from_account_id: accounts[0]!.id };
  assert.equal((await school.post(`/api/customers/${ana}/refunds`, refund)).status, 201);
  const back = `/api/dovari/appointments/${prepaid.id}`;
  assert.equal((await school.get(back)).body.payment_status, 'refunded');
  // After a refund the appointment cannot be charged once more.
  assert.equal((await school.post(`${back}/charge`, { payment_method_id: 'pm_good' })).status, 400);
  await checkReceivables(school.companyId);
});

test('an appointment goes to no other customer while a card pays it, so its invoice gets the money', async () => {
  const { body: stored } = await school.post('/api/dovari/appointments', at(day(6), '15:00'));
  const path = `/api/dovari/appointments/${stored.id}`;
  const charge = () => school.post(`${path}/charge`, { payment_method_id: 'pm_good' });
  const giveTo = (customer_id: number) => school.put(path, at(day(6), '15:00', { customer_id }));
  const bea = await addCustomer(school, 'Bea Lund');

  // A SHARE lock lets others read the payments but not write them, so the charge stops at its
  // first write. In that gap the appointment goes to Bea, and the charge has to notice it before
  // any money is taken.
  const barrier = await raiseBarrier('LOCK TABLE customer_payments IN SHARE MODE');
  const forAna = charge();
  await barrier.reachedBy(forAna);
  assert.equal((await giveTo(bea)).status, 200);
  await barrier.lift();
  await expectRefusal(forAna, 409, /^Nothing was charged: somebody has changed this appointment/);

  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  assert.equal((await charge()).status, 502);
  // With the gateway out of reach nobody can tell whether Bea's card was charged, so the
  // appointment may not change hands.
  gateways.fate = () => 'down';
  await expectRefusal(giveTo(ana), 409, /not in the books yet.* record it there first/);
  gateways.fate = () => undefined;
  // The gateway answers again and the payment is found, so the refusal now has another reason: the
  // money is Bea's.
  await expectRefusal(giveTo(ana), 400, /payment belongs to the customer/);
  // The invoice goes to Bea, and her payment leaves nothing to pay.
  const { body: invoice } = await school.post(`${path}/complete-and-invoice`);
  const { rows } = await query('SELECT customer_id, balance_due FROM invoices WHERE id = $1', [invoice.invoice_id]);
  assert.deepEqual(rows, [{ customer_id: bea, balance_due: '0.00' }]);
});

test('nobody calls off an appointment without knowing that a card pays it', async () => {
  const { body: stored } = await school.post('/api/dovari/appointments', at(day(6), '17:00'));
  const path = `/api/dovari/appointments/${stored.id}`;
  const charge = (id = stored.id) =>
    school.post(`/api/dovari/appointments/${id}/charge`, { payment_method_id: 'pm_good' });
  const cancel = (id = stored.id) => school.patch(`/api/dovari/appointments/${id}/status`, { status: 'cancelled' });

  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  // The money is taken but its answer is lost, and the gateway then goes silent, so neither
  // cancelling nor deleting may go ahead on a guess.
  assert.equal((await charge()).status, 502);
  gateways.fate = () => 'down';
  await expectRefusal(cancel(), 409, /not in the books yet/);
  await expectRefusal(school.delete(path), 409, /not in the books yet/);
  gateways.fate = () => undefined;
  // Carries the updated_at from before the charge, like a form that was opened before the card
  // paid.
  const unseen = { status: 'cancelled', updated_at: stored.updated_at };
  const elsewhere = await owner.createCompany();
  // Another company finds no such appointment. Its call must not settle the charge either, though
  // the gateway could answer by now: the status is still pending afterwards.
  assert.equal((await elsewhere.patch(`${path}/status`, unseen)).status, 404);
  assert.equal((await school.get(path)).body.payment_status, 'pending');
  // Stripe says now that the money was taken.
  await expectRefusal(cancel(), 409, /^A card has paid for this appointment/);
  assert.equal((await school.get(path)).body.payment_status, 'paid');
  // Being told once is not enough for an outdated form: with the old updated_at it is refused
  // again, for deleting as well.
  await expectRefusal(school.patch(`${path}/status`, unseen), 409, /^A card has paid/);
  await expectRefusal(school.delete(path, unseen), 409, /^A card has paid/);
  // The refusal above has told of the payment, so the same request without an old updated_at now
  // goes through.
  assert.equal((await cancel()).body.status, 'cancelled');

  const { body: other } = await school.post('/api/dovari/appointments', at(day(6), '17:00'));
  // The same gap as in the test before, this time with a cancellation in it.
  const barrier = await raiseBarrier('LOCK TABLE customer_payments IN SHARE MODE');
  const late = charge(other.id);
  await barrier.reachedBy(late);
  assert.equal((await cancel(other.id)).status, 200);
  await barrier.lift();
  await expectRefusal(late, 409, /^Nothing was charged/);
});

test('while another system bills, nothing is charged here', async () => {
  const conflicts = async (slug: string) => (await school.get(`/api/integrations/${slug}/conflicts`)).body;
  // The slug is matched without regard to capitals, and the answer gives the provider's proper
  // name. Once the other system is chosen as the one that bills, the conflict is gone.
  assert.deepEqual(await conflicts('shopify'), { conflicts: [] });
  assert.equal((await conflicts('JOBBER')).conflicts[0].provider_name, 'Jobber');
  await school.post('/api/dovari/read-only', { read_only: true, provider_slug: 'jobber' });
  assert.deepEqual(await conflicts('jobber'), { conflicts: [], dovari_read_only: true });
  // Appointments can still be made in this mode; it is charging and invoicing that stop.
  const { body: free } = await school.post('/api/dovari/appointments', at(day(7), '09:00'));
  // Counted before and after, to show that the refusals come before any request to a payment
  // gateway.
  const asked = gateways.asked.length;
  for (const [path, body] of [
    ['/api/dovari/charge-and-book', { payment_method_id: 'pm_1', appointment_data: at(day(7), '10:00') }],
    [`/api/dovari/appointments/${free.id}/charge`, { payment_method_id: 'pm_1' }],
    [`/api/dovari/appointments/${free.id}/complete-and-invoice`, undefined],
  ] as const) {
    const answer = await school.post(path, body);
    assert.deepEqual([answer.status, answer.body.dovari_read_only], [409, true]);
    assert.match(answer.body.error, /because Jobber handles your invoicing/);
  }
  assert.equal(gateways.asked.length, asked);
  // The text "true" is not the value true, so this switches the mode off.
  await school.post('/api/dovari/read-only', { read_only: 'true' });
  assert.equal((await school.get('/api/dovari/settings')).body.read_only, false);
});

test('plans count the bookings of their period', async () => {
  // A plan may cost nothing, but two plans cannot have the same name.
  const { body: plan } = await school.post('/api/dovari/plans', {
    plan_name: 'Monthly',
    price: 0,
    max_bookings_per_month: 4,
  });
  assert.equal((await school.post('/api/dovari/plans', { plan_name: 'Monthly', price: 5 })).status, 400);
  const enrol = (start_date: string) =>
    school.post(`/api/dovari/plans/${plan.id}/subscribe`, { customer_id: ana, start_date });
  // A month from January 31 ends on the last day of February, as there is no 31st. The period must
  // then be renewed as often as it takes until it covers today.
  const { body: old } = await enrol('2026-01-31');
  assert.equal(old.period_end, '2026-02-28');
  await renewEnrolments();
  const { body: enrolments } = await school.get('/api/dovari/subscriptions');
  assert.ok(enrolments[0].period_start <= todayLocal() && enrolments[0].period_end >= todayLocal());
  const eva = await addCustomer(school, 'Eva Moss');
  // Booked before Eva subscribes, to show that earlier bookings count if their day lies within the
  // period.
  for (const date of [day(0), day(8), day(9)])
    await school.post('/api/dovari/appointments', at(date, '09:00', { customer_id: eva }));
  // The latest comes first, so this is the one on day(9). As a no-show it is not counted, which
  // leaves two of three.
  const [last] = (await school.get(`/api/dovari/appointments?customer_id=${eva}`)).body;
  await school.patch(`/api/dovari/appointments/${last.id}/status`, { status: 'no_show' });
  await school.post(`/api/dovari/plans/${plan.id}/subscribe`, { customer_id: eva, start_date: todayLocal() });
  const [{ actual_bookings_used: used }] = (await school.get(`/api/dovari/subscriptions?customer_id=${eva}`)).body;
  assert.equal(used, 2);
  assert.equal((await school.delete(`/api/dovari/plans/${plan.id}`)).status, 200);
  // Nobody can subscribe to a plan once it has been deactivated.
  assert.equal((await enrol(todayLocal())).status, 404);
});
