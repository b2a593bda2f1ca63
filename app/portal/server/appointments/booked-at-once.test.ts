// Forty people book the same three days on the company's own page, on the hosted one and at the desk, some with cards that are
// declined or answered late, while others move, cancel and complete, registrations come in and are approved by two people, and
// the database is killed. Whatever is refused, nobody stands before a door that is taken, and nobody pays twice.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { startFormsCloud } from '../../../../tools/testing/forms-cloud.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type Answer, callerWith, register } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';
import { settleOpenCharges } from '../../../receivables/server/gateways/open-charges.ts';
import { timeOf } from '../../common/appointments.ts';
import { settleAwaited } from './charges.ts';
import { exchangeBookings } from './hosted-page.ts';

// Runs a random crowd against a running server with a database, payment gateway and forms service
// of its own, and judges it by what is left in the tables. One test opens a company, lets workers
// take steps at random while the database goes down and comes back, settles what stayed open, and
// only then compares the books with the gateway. The workers assert nothing about single answers,
// since refusals are expected. They share the count of steps, which tells when to kill the
// database, and the set of kinds that got through, which tells the crowd what is still missing.
process.env.GATEWAY_TIMEOUT_MS = '2000';
const online = await startFormsCloud();
const gateways = await startGateways();
const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());
const books = await (await register(server.url)).createCompany();
const stranger = callerWith(server.url);
/**
 * Twelve steps for each worker unless SURVIVAL_ROUNDS multiplies them: 3 makes 36. Forty workers
 * take 480 by default, well above the 150 that the killing below waits for.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 12;

test('no two appointments overlap, and each charge is one payment of one of them', async () => {
  await addGateways(books);
  gateways.cards = { pm_bad: 'declined' };
  // Open on each weekday, so the three days ahead have hours whatever day the test runs on.
  const everyDay = [0, 1, 2, 3, 4, 5, 6].map((day_of_week) => ({
    day_of_week,
    is_open: true,
    open_time: '08:00',
    close_time: '20:00',
  }));
  await books.put('/api/dovari/business-hours', { hours: everyDay });
  // Starts lie 30 minutes apart but the service lasts 45, so neighbours collide too: 09:00 runs
  // until 09:45 and shuts out 09:30. Twelve open hours hold at most sixteen such appointments, far
  // below the daily limit of 100.
  const settings = { allow_public_booking: true, slot_duration_minutes: 30, max_daily_appointments: 100 };
  const { public_booking_token: token } = (await books.put('/api/dovari/settings', settings)).body;
  const service = { name: 'Lesson', product_type: 'service', unit_price: 50, default_duration_minutes: 45 };
  const { id: product_id } = (await books.post('/api/products', service)).body;
  const customers: number[] = [];
  for (const customer_name of ['Ann', 'Bob', 'Cid'])
    customers.push((await books.post('/api/customers', { customer_name })).body.id);
  const form = (await books.post('/api/registration-portals', { name: 'Form', fields: [{ key: 'first_name' }] })).body
    .portal;

  const succeeded = new Set<string>();
  let steps = 0;
  const work = async (seed: number) => {
    const below = randomNumbers(seed);
    const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;
    // From tomorrow to three days ahead, at 22 starts from 08:00 (480) to 18:30 (480 + 30 * 21 =
    // 1110). The last one ends at 19:15, before closing time. Only 66 starts for forty workers
    // make them meet often.
    const when = () => ({ date: addDays(todayLocal(), 1 + below(3)), start_time: timeOf(480 + 30 * below(22)) });
    const wanted = () => {
      const { date: appointment_date, start_time } = when();
      return {
        appointment_date,
        start_time,
        duration_minutes: 45,
        customer_id: oneOf(customers),
        product_id,
        price: 50,
      };
    };
    // While the database is away, nothing is found.
    const find = async (text: string) =>
      (await query<{ id: number }>(text, [books.companyId]).catch(() => ({ rows: [] }))).rows.map((row) => row.id);
    // Picks among the newest forty, where others are working at the same moment. Without a row it
    // asks for id 1, so the step still sends a request.
    const appointment = async () => {
      const ids = await find('SELECT id FROM appointments WHERE company_id = $1 ORDER BY id DESC LIMIT 40');
      return `/api/dovari/appointments/${ids.length > 0 ? oneOf(ids) : 1}`;
    };
    const person = () => ({ name: oneOf(['Dan', 'Eva', 'Fay']), email: `${seed}-${below(1000)}@example.org` });
    const taking: Record<string, () => Promise<Answer | undefined>> = {
      'book online': () =>
        stranger.post(`/api/public/dovari/${token}/book`, { ...when(), ...person(), service_id: product_id }),
      'book on the hosted page': async () => {
        online.book(token, { ...when(), ...person(), service_id: product_id });
        // A failed exchange is ignored here, because the exchanges after the crowd has finished
        // fetch what was left behind.
        await exchangeBookings().catch(() => {});
        return undefined;
      },
      'book at the desk': () => books.post('/api/dovari/appointments', wanted()),
      'pay in advance': async () => {
        // The key is drawn once for the whole step, so each attempt below is the same booking to
        // the server and may lead to one payment at most.
        const asked = { appointment_data: wanted(), request_key: `booking ${seed} ${below(1e9)}` };
        const pay = (payment_method_id: string) =>
          books.post('/api/dovari/charge-and-book', { ...asked, payment_method_id });
        // Two times in three a single attempt with either card, otherwise two equal ones at once
        // that race for the same key.
        const answers = await Promise.all(
          below(3) ? [pay(oneOf(['pm_good', 'pm_bad']))] : [pay('pm_good'), pay('pm_good')],
        );
        // After a failure, half of the steps try again with the good card under the same key, as a
        // customer does whose first card was declined.
        return answers[0]!.status === 201 || answers[0]!.status === 200 || below(2) ? answers[0]! : pay('pm_good');
      },
      charge: async () => books.post(`${await appointment()}/charge`, { payment_method_id: 'pm_good' }),
      move: async () => books.put(await appointment(), wanted()),
      cancel: async () => books.patch(`${await appointment()}/status`, { status: 'cancelled' }),
      complete: async () => books.post(`${await appointment()}/complete-and-invoice`),
      register: async () => {
        online.register(form.share_url, { first_name: oneOf(['Gus', 'Hal']) });
        return books.post('/api/registration-portals/sync');
      },
      approve: async () => {
        const ids = await find(
          `SELECT id FROM registration_submissions WHERE company_id = $1 AND status = 'pending' LIMIT 3`,
        );
        // Each call draws anew whether to merge, so the two approvals of one registration may
        // disagree about the customer.
        const approve = () =>
          books.post(
            `/api/registration-submissions/${ids[0] ?? 1}/approve`,
            below(2) ? {} : { merge_into_customer_id: oneOf(customers) },
          );
        return (await Promise.all([approve(), approve()]))[0];
      },
    };
    for (let step = 0; step < stepsEach; step += 1) {
      const name = oneOf(Object.keys(taking));
      const answer = await taking[name]!().catch(() => undefined);
      if (!answer || answer.status < 300) succeeded.add(name);
      steps += 1;
      // Everybody here calls from one address, and public bookings are limited by address. Without
      // clearing the counters the crowd would soon be refused for its number alone.
      if (steps % 40 === 0) await query('DELETE FROM attempt_counters').catch(() => {});
    }
  };
  gateways.fate = ({ path }) => (path.endsWith('/confirm') && Math.random() < 0.15 ? 'lost' : undefined);
  // Not awaited yet, so it runs beside the crowd and strikes in the middle of its work.
  const killing = (async () => {
    while (steps < 150) await delay(20);
    await postgres.crash();
    await postgres.start();
  })();
  // There are ten kinds of step in the table above. Whoever adds one has to raise this number as
  // well.
  await letCrowdWork(40, work, () => (succeeded.size < 10 ? ['every kind of step'] : []));
  await killing;

  gateways.fate = () => undefined;
  // Makes the charges look an hour old, so that settling does not pass over them as still under
  // way.
  await query(`UPDATE gateway_charges SET created_at = now() - interval '1 hour'`);
  await settleOpenCharges();
  // Zero minutes instead of the usual ten, or the appointments held a moment ago would be left
  // waiting. It comes after the open charges are settled, when paid ones are already marked.
  await settleAwaited(0);
  for (let pass = 0; pass < 3; pass += 1) await exchangeBookings();
  await books.post('/api/registration-portals/sync');

  // The query is also the message, so a failure shows which rule was broken next to the offending
  // rows.
  const none = async (text: string) => assert.deepEqual((await query(text, [books.companyId])).rows, [], text);
  // Touching is allowed: 09:00 to 09:45 and 09:45 to 10:30 pass, while a start at 09:30 is found.
  // Comparing ids reports each pair once and no row with itself.
  await none(`SELECT one.id, other.id FROM appointments one JOIN appointments other
    ON other.company_id = one.company_id AND other.appointment_date = one.appointment_date AND other.id > one.id
      AND one.start_time < other.end_time AND one.end_time > other.start_time
    WHERE one.company_id = $1 AND one.status NOT IN ('cancelled', 'no_show') AND other.status NOT IN ('cancelled', 'no_show')`);
  await none('SELECT id FROM appointments WHERE company_id = $1 AND awaits_payment');
  // The left join keeps payments without an appointment, so a count of 0 is found as well as one
  // of 2.
  await none(`SELECT payment.id FROM customer_payments payment LEFT JOIN appointments ON payment_id = payment.id
    WHERE payment.company_id = $1 GROUP BY payment.id HAVING count(appointments.id) <> 1`);
  await none(`SELECT invoice.id FROM invoices invoice LEFT JOIN appointments ON invoice_id = invoice.id
    WHERE invoice.company_id = $1 GROUP BY invoice.id HAVING count(appointments.id) <> 1`);
  // A pending registration has no customer yet, and one that is decided must have one.
  await none(
    `SELECT id FROM registration_submissions WHERE company_id = $1 AND (status = 'pending') <> (customer_id IS NULL)`,
  );
  const taken = [...gateways.things.values()].filter(
    (each) => each.id.startsWith('pi_') && each.status === 'succeeded',
  );
  const { rows } = await query('SELECT gateway_transaction_id AS id FROM customer_payments WHERE company_id = $1', [
    books.companyId,
  ]);
  // Sorted lists are compared, not sets: money taken but not booked fails, and so does one payment
  // booked twice.
  assert.deepEqual(rows.map((row) => row.id).toSorted(), taken.map((each) => each.id).toSorted());
  assert.equal(online.registrations.length + online.bookings.length, 0);
  // An appointment both paid and invoiced must owe nothing, whichever of the two came first.
  await none(`SELECT appointment.id FROM appointments appointment JOIN invoices invoice ON invoice.id = invoice_id
    WHERE appointment.company_id = $1 AND payment_id IS NOT NULL AND balance_due > 0`);
  await checkReceivables(books.companyId);
});
