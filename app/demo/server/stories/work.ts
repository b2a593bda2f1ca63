// Hours, projects, trips and what people have asked for lately.
import { addDays } from '../../../frame/common/dates.ts';
import { type Cast, idOf } from './people-and-things.ts';
import type { Teller } from './teller.ts';

const tasks = [
  'Client meeting',
  'Documentation review',
  'System analysis',
  'Training preparation',
  'Project planning',
  'Stakeholder interviews',
  'Data analysis and reporting',
];
/**
 * The loop counts back from today with both ends included, so it visits 15 dates, of which 10 or
 * 11 are weekdays.
 */
const daysOfHours = 14;

/**
 * Noon without an offset is read as local time, so getDay gives the weekday of the written date. A
 * bare date would be read as midnight UTC, which is still the day before in American time zones.
 */
const isWeekend = (date: string) => [0, 6].includes(new Date(`${date}T12:00:00`).getDay());

/**
 * The project has to exist first, because its id goes into the entries of customers[0], the
 * customer it belongs to.
 */
export async function keepHours(teller: Teller, { customers }: Cast): Promise<void> {
  const { post, random } = teller;
  const project_id = idOf(
    await post('projects', { name: 'Operations review', code: 'OPS', customer_id: customers[0], hourly_rate: 180 }),
  );
  for (let daysAgo = daysOfHours; daysAgo >= 0; daysAgo -= 1) {
    const entry_date = addDays(teller.today, -daysAgo);
    if (isWeekend(entry_date)) continue;
    // The start value is drawn once a day. With random(n) running from 0 to n - 1, as its use for
    // indexes needs, a weekday gets two to four entries.
    for (let count = 2 + random(3); count > 0; count -= 1) {
      const customer_id = customers[random(customers.length)];
      // Spreading false adds nothing, so entries of other customers carry no project_id key at
      // all.
      await post('time-entries', {
        ...{ entry_date, customer_id, hours: 1 + random(4), hourly_rate: 150 + random(100), billable: true },
        description: tasks[random(tasks.length)],
        ...(customer_id === customers[0] && { project_id }),
      });
    }
  }
}

export async function drive(teller: Teller, { customers }: Cast): Promise<void> {
  const { city } = teller.template.town;
  // The trips fall 3, 12, 21, 30, 39 and 48 days ago, weekends included.
  for (let trip = 0; trip < 6; trip += 1) {
    // One index picks both the name and the id, so the cast and the template must list customers
    // in the same order.
    const customer = teller.random(customers.length);
    await teller.post('mileage', {
      trip_date: addDays(teller.today, -3 - trip * 9),
      start_location: `Office, ${city}`,
      end_location: teller.template.customers[customer]!.name,
      ...{ distance: 6 + teller.random(40), is_round_trip: true, purpose: 'Customer visit' },
      ...{ customer_id: customers[customer], vehicle_name: 'Company car' },
    });
  }
}

export async function askForMoney(teller: Teller, { vendors }: Cast): Promise<void> {
  const requests = [
    ['Conference ticket', 480, 'Two days in the capital'],
    ['Team lunch', 96.4, 'Quarterly meeting'],
    ['Replacement laptop', 1350, 'The old one does not start any more'],
  ] as const;
  for (const [title, amount, description] of requests) {
    const payee = { pay_to_type: 'vendor', pay_to_vendor_id: vendors[0] };
    await teller.post('tamrix/requests', { title, amount, description, ...payee });
  }
}

/** What customers pay regularly, and what some have paid ahead. */
export async function agreeOnService(teller: Teller, { customers }: Cast): Promise<void> {
  const { post, today } = teller;
  const plans = [
    ['Care plan', 290],
    ['Care plan plus', 640],
  ] as const;
  // The first plan goes to customers 0 and 1 from day 12, the second to customers 2 and 3 from day
  // 13. A shorter list of customers just yields fewer subscriptions.
  for (const [index, [plan_name, amount]] of plans.entries()) {
    const { plan } = await post('subscription-plans', { plan_name, amount, billing_interval: 'monthly' });
    for (const customer_id of customers.slice(index * 2, index * 2 + 2))
      await post('subscriptions', { customer_id, plan_id: plan.id, start_date: addDays(today, 12 + index) });
  }
  const retainer = { customer_id: customers[1], retainer_name: 'Advice on call', retainer_amount: 3000 };
  // Deposit and draw both need this id, and the deposit goes first so that the 875 comes out of
  // 3,000 and leaves 2,125.
  const id = idOf(await post('retainers', { ...retainer, start_date: addDays(today, -40) }));
  await post(`retainers/${id}/deposit`, { amount: 3000, description: 'First payment' });
  await post(`retainers/${id}/draw`, { amount: 875, description: 'Three and a half hours' });
  await post('registration-portals', {
    name: 'New customers',
    description: 'Tell us how we can help, and we call you back within a day.',
    fields: [
      { key: 'first_name', required: true },
      { key: 'last_name', required: true },
      { key: 'email', required: true },
      { key: 'phone' },
    ],
  });
}
