// How fast a school with 100,000 customers reviews registrations, and how soon people find a free time in a full calendar.
import type { Page } from 'playwright-core';
import { addDays } from '../../app/frame/common/dates.ts';
import { todayLocal } from '../../app/frame/common/local-dates.ts';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, callerWith, register } from '../testing/session.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, medianMs, report } from './report.ts';

/**
 * Fills one company straight in the database, then times two reads over HTTP and one view in a
 * browser. The company, its product and its booking settings come from the API first, because the
 * filling needs the company and product ids and the slots address needs the booking token. All
 * rows have to be in place before the first measurement. Each round of the calendar is timed
 * inside the page itself.
 */
const customerCount = 100_000;
const waitingCount = 500;
const appointmentCount = 50_000;
/**
 * Appointments 0 to 999 fall on days 1 to 28 of this month, at full hours from 08:00 to 17:00.
 * Number 57 lands on day 2 (57 % 28 = 1) at 10:00 (8 + 57 / 28 % 10 in whole numbers). The others
 * lie at least 40 days back, further than a month is long, so none of them slips into this month.
 */
const ofOneMonth = 1000;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const books = await (await register(url)).createCompany('Harbor Dance');
    const { id } = await succeed(
      books.post('/api/products', { name: 'Lesson', product_type: 'service', unit_price: 50 }),
    );
    // The busy month puts at most 36 appointments on a day (1000 over 28 days), far below this
    // limit.
    const { public_booking_token: token } = await succeed(
      books.put('/api/dovari/settings', { allow_public_booking: true, max_daily_appointments: 1000 }),
    );
    await fill(books, id);
    const measure = async (what: string, read: () => Promise<unknown>, atMost: number) =>
      report({ what, value: await medianMs(15, read), unit: 'ms', atMost });
    await measure(
      `${waitingCount} registrations beside ${customerCount} customers`,
      () => succeed(books.get('/api/registration-submissions')),
      60,
    );
    const span = `service_id=${id}&from=${todayLocal()}&to=${addDays(todayLocal(), 30)}`;
    const slots = `/api/public/dovari/${token}/slots?${span}`;
    await measure(
      `Free times of a month, of ${appointmentCount} appointments`,
      () => succeed(callerWith(url).get(slots)),
      20,
    );

    const page = await openPage(browser, `${url}/?view=dovari`, books, false);
    // The calendar has shown entries once before the rounds begin, so loading the page is not part
    // of their times.
    await page.locator('.month .entry').first().waitFor();
    const times: number[] = [];
    for (let round = 0; round < 15; round += 1) times.push(await openMonth(page));
    report({ what: `A month of ${ofOneMonth} appointments on screen`, value: median(times), unit: 'ms', atMost: 300 });
    await page.context().close();
  });
}

/** From the click until somebody can use it. */
async function openMonth(page: Page): Promise<number> {
  // Each round has to start away from the calendar, or there would be no change of tab to time.
  await page.getByRole('tab', { name: 'Services' }).click();
  await page.getByRole('cell', { name: 'Lesson', exact: true }).waitFor();
  return page.evaluate(async () => {
    const startedAt = performance.now();
    document.querySelector<HTMLElement>('#dovariTab_calendar')!.click();
    while (!document.querySelector('.month .entry')) await new Promise((resolve) => requestAnimationFrame(resolve));
    return performance.now() - startedAt;
  });
}

async function fill({ companyId }: CompanySession, productId: number): Promise<void> {
  await query(
    `INSERT INTO customers (company_id, customer_name, email)
     SELECT $1, 'Customer ' || number, 'c' || number || '@example.org' FROM generate_series(1, $2) number`,
    [companyId, customerCount],
  );
  // The portal is a single row, so joining it with the series gives one registration for each
  // number, all under that portal.
  await query(
    `WITH form AS (
       INSERT INTO registration_portals (company_id, name, share_token, fields) VALUES ($1, 'Summer', 'token', '[]') RETURNING id
     )
     INSERT INTO registration_submissions (company_id, portal_id, arrival_key, answers, submitted_at)
     SELECT $1, form.id, number, jsonb_build_object('first_name', 'customer', 'last_name', number::text), now()
     FROM form, generate_series(1, $2) number`,
    [companyId, waitingCount],
  );
  // Most of them are history; this month has the others.
  await query(
    `INSERT INTO appointments (company_id, customer_id, product_id, appointment_date, start_time, end_time, price)
     SELECT $1, first + number % 1000, $2,
       CASE WHEN number < $4 THEN date_trunc('month', $5::date)::date + number % 28 ELSE $5::date - 40 - number % 1500 END,
       lpad((8 + number / 28 % 10)::text, 2, '0') || ':00', lpad((8 + number / 28 % 10)::text, 2, '0') || ':50', 50
     FROM (SELECT min(id) AS first FROM customers WHERE company_id = $1) customer, generate_series(0, $3 - 1) number`,
    [companyId, productId, appointmentCount, ofOneMonth, todayLocal()],
  );
  // Fresh statistics after the bulk inserts keep the planner from choosing plans for nearly empty
  // tables.
  await query('VACUUM ANALYZE');
}

/**
 * Throws on a refused request, which would otherwise pass for a quick answer.
 */
async function succeed(call: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await call;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}
