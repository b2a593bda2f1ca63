// How fast a large travel agency finds its bookings and reads its reports, and moves its history in.
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, medianMs, report } from './report.ts';

const bookingCount = 100_000;
/**
 * Must not exceed bookingCount, as measurePercent fills that many bookings and then deletes down
 * to this number.
 */
const openOfOneAgent = 5000;
/**
 * Must not exceed taggedCount: the file is written from the entries of fillHistory, and a shorter
 * plan counts as a failure.
 */
const fileRows = 50_000;
const taggedCount = 100_000;

/**
 * Three companies are measured in turn, each filled just before its own readings, so the first
 * figures are taken before the later two add their rows.
 */
export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const owner = await register(url);
    const agency = await owner.createCompany('Harbor Travel');
    const people = await addPeople(agency);
    await fillBookings(agency.companyId, people);
    // Gives the planner statistics on the rows just inserted; without them it may choose its plans
    // by the state before.
    await query('VACUUM ANALYZE');
    const measure = async (what: string, path: string, atMost: number) =>
      report({ what, value: await medianMs(9, () => get(agency, path)), unit: 'ms', atMost });
    await measure(`Latest of ${bookingCount} bookings`, '/api/travel/bookings', 30);
    await measure('Bookings of a guest', '/api/travel/bookings?q=guest%20777', 200);

    const times: number[] = [];
    for (let round = 0; round < 3; round += 1) {
      const page = await openPage(browser, `${url}/?view=travel`, agency, false);
      // Waiting for a third option keeps the loading of the page out of the time. Options of a
      // closed list aren't visible, hence `attached`.
      await page.locator('#tvAgent option').nth(2).waitFor({ state: 'attached' });
      const startedAt = performance.now();
      await page.getByRole('tab', { name: 'Reports' }).click();
      await page.locator('#tvStatement td.leads').first().waitFor();
      times.push(performance.now() - startedAt);
      await page.context().close();
    }
    report({ what: 'Reports for all time on screen', value: median(times), unit: 'ms', atMost: 2000 });

    await measurePercent(await owner.createCompany('Sunny Trips'));
    await measureHistory(url, await owner.createCompany('Old Agency'));
  });
}

interface People {
  reps: number[];
  suppliers: number[];
}

/**
 * Throws on anything but 200, so that a quick refusal can't enter a median as a fast reading.
 */
async function get(books: CompanySession, path: string): Promise<any> {
  const { status, body } = await books.get(path);
  if (status !== 200) throw new Error(`${path}: ${status} ${JSON.stringify(body).slice(0, 300)}`);
  return body;
}

async function post(books: CompanySession, path: string, sent: object): Promise<any> {
  const { status, body } = await books.post(path, sent);
  if (status >= 300) throw new Error(`${path}: ${status} ${JSON.stringify(body).slice(0, 300)}`);
  return body;
}

/**
 * The arrays keep the order of creation, so reps[0] is Agent 1 with the initials A1, by which the
 * file in measureHistory names its agents. The guests' ids aren't returned: whoever fills tables
 * reads them from `customers`.
 */
async function addPeople(books: CompanySession): Promise<People> {
  const people: People = { reps: [], suppliers: [] };
  for (let number = 1; number <= 40; number += 1) {
    people.reps.push((await post(books, '/api/sales-reps', { name: `Agent ${number}`, initials: `A${number}` })).id);
    people.suppliers.push(
      (await post(books, '/api/travel/suppliers', { name: `Cruises ${number}` })).supplier_value_id,
    );
  }
  await query(
    `INSERT INTO customers (company_id, customer_name) SELECT $1, 'Guest ' || number FROM generate_series(1, 20000) number`,
    [books.companyId],
  );
  return people;
}

/**
 * Spreads the bookings by remainders, plus 1 because arrays in Postgres begin at 1. Number 7 gets
 * the eighth guest, agent and supplier, a start 7 days ago, a commission of 407 and, as 7 % 5 is
 * 2, the third status, `paid`. 37 shares no divisor with 40, so the bookings of one agent spread
 * over the suppliers instead of staying with one.
 */
async function fillBookings(companyId: number, { reps, suppliers }: People): Promise<void> {
  await query(
    `WITH guest AS (SELECT array_agg(id) AS ids FROM customers WHERE company_id = $1)
     INSERT INTO travel_bookings (company_id, customer_id, sales_rep_id, supplier_value_id, booking_reference, travel_start,
       commission_period, gross_trip_cost, commission_amount, agent_commission_percent, status, created_at)
     SELECT $1, ids[1 + number % 20000], ($2::integer[])[1 + number % 40], ($3::integer[])[1 + number % 37], 'XK-' || number,
       current_date - number % 3650, date_trunc('month', current_date - number % 3650), 4000, 400 + number % 100, 85,
       (ARRAY['booked', 'commission_received', 'paid', 'paid', 'paid'])[1 + number % 5], now() - number * interval '1 minute'
     FROM generate_series(1, $4::integer) number, guest`,
    [companyId, reps, suppliers, bookingCount],
  );
}

/** The entries of all open bookings of an agent follow. */
async function measurePercent(books: CompanySession): Promise<void> {
  const { reps, suppliers } = await addPeople(books);
  await fillBookings(books.companyId, { reps, suppliers });
  // Keeps the smallest id and the 4999 after it, which makes 5000 bookings as long as the ids have
  // no gaps. The check of `bookings_updated` below fails otherwise.
  await query(
    'DELETE FROM travel_bookings WHERE company_id = $1 AND id > (SELECT min(id) + $2 - 1 FROM travel_bookings WHERE company_id = $1)',
    [books.companyId, openOfOneAgent],
  );
  await query("UPDATE travel_bookings SET sales_rep_id = $2, status = 'booked' WHERE company_id = $1", [
    books.companyId,
    reps[0],
  ]);
  const change = (percent: number) =>
    books.patch(`/api/sales-reps/${reps[0]}`, {
      ...{ default_commission_percent: percent, apply_pct_to_unpaid_bookings: true },
    });
  let percent = 50;
  // Each call sends a percent not sent before, 51 first, so none repeats the value already stored.
  const value = await medianMs(3, async () => {
    percent += 1;
    const { status, body } = await change(percent);
    if (status !== 200 || body.bookings_updated !== openOfOneAgent) throw new Error(JSON.stringify(body));
  });
  report({ what: `A new percent for ${openOfOneAgent} open bookings`, value, unit: 'ms', atMost: 5000 });
}

async function measureHistory(url: string, books: CompanySession): Promise<void> {
  await addPeople(books);
  await get(books, '/api/qb-import/sales-rep-merge/status');
  // fillHistory finds accounts by name, and its join drops lines whose account doesn't exist, so
  // the bank has to be there first.
  await post(books, '/api/accounts', { accountName: 'Agency Bank', accountType: 'Bank' });
  await fillHistory(books.companyId);
  await query('VACUUM ANALYZE');
  const file = ['Type,Date,Num,Name,Class,Account,Debit,Credit,Rep'];
  const { rows } = await query<{ day: string; number: string; name: string }>(
    `SELECT to_char(transaction_date, 'MM/DD/YYYY') AS day, reference_number AS number, customer_name AS name
     FROM transactions JOIN customers ON customers.id = entity_id WHERE transactions.company_id = $1 ORDER BY transactions.id LIMIT $2`,
    [books.companyId, fileRows],
  );
  // Two lines for each transaction, one debiting and one crediting 100. `sides` fills two columns:
  // '100,' leaves Credit empty, ',100' leaves Debit empty. So 50,000 transactions make 100,000
  // lines below the heading.
  for (const [place, { day, number, name }] of rows.entries())
    for (const [account, sides] of [
      ['Commissions Receivable', '100,'],
      ['Commission Income', ',100'],
    ])
      file.push(`Journal,${day},${number},${name},Cruises 1,${account},${sides},A${1 + (place % 40)}`);
  const text = file.join('\n');
  // Names no content type: fetch sets it for a form by itself, together with the boundary between
  // the parts.
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  const value = await medianMs(3, async () => {
    const form = new FormData();
    form.append('file', new Blob([text]), 'reps.csv');
    const answer = await fetch(`${url}/api/qb-import/sales-rep-merge/preview`, { method: 'POST', headers, body: form });
    const { plan } = (await answer.json()) as { plan: { match: string }[] };
    // The plan has to hold one row for each transaction, not for each line of the file.
    if (plan.length !== fileRows || plan.some(({ match }) => match !== 'exact'))
      throw new Error('Not all were matched');
  });
  report({ what: `${fileRows} transactions of the old program matched`, value, unit: 'ms', atMost: 5000 });
  const preview = await medianMs(3, () => get(books, '/api/qb-import/booking-synthesis/preview'));
  report({ what: `${taggedCount} tagged entries made into proposals`, value: preview, unit: 'ms', atMost: 3000 });
}

/** Three entries for each trip, as an import leaves them: the commission is earned, the supplier pays, the agent is paid. */
async function fillHistory(companyId: number): Promise<void> {
  // `entry` draws the ids ahead and is computed once, so the three inserts agree on them. Number 7
  // is step 1 of trip 2, since 7 / 3 drops the remainder; it is dated 3100 - 2 - 10 = 3088 days
  // ago, debits the bank with 100 and credits the receivable. Negative amounts become credits. The
  // latest possible day is 81 days ago. A whole trip brings receivable and payable back to zero
  // and leaves 20 in the bank; the last trip has its first entry only, as 100,000 = 3 * 33,333 +
  // 1.
  await query(
    `WITH known AS (
       SELECT (SELECT array_agg(id) FROM customers WHERE company_id = $1) AS guests,
         (SELECT array_agg(id) FROM sales_reps WHERE company_id = $1) AS reps,
         (SELECT array_agg(id) FROM tracking_dimension_values WHERE company_id = $1 AND name LIKE 'Cruises%') AS suppliers,
         (SELECT min(dimension_id) FROM tracking_dimension_values WHERE company_id = $1 AND name LIKE 'Cruises%') AS dimension
     ), entry AS (
       SELECT nextval('transactions_id_seq') AS id, number, number / 3 AS trip, number % 3 AS step,
         current_date - 3100 + (number / 3) % 3000 + (number % 3) * 10 AS day
       FROM generate_series(0, $2::integer - 1) number
     ), head AS (
       INSERT INTO transactions (id, company_id, transaction_date, reference_number, total_amount, entity_type, entity_id, sales_rep_id)
       SELECT id, $1, day, 'J' || number, 100, 'customer', guests[1 + trip % 20000], reps[1 + trip % 40] FROM entry, known
     ), tag AS (
       INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
       SELECT $1, dimension, suppliers[1 + trip % 37], 'transaction', id FROM entry, known
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT $1, entry.id, day, account.id, greatest(amount, 0), greatest(-amount, 0)
     FROM entry
       JOIN (VALUES
         (0, 'Commissions Receivable', 100), (0, 'Commission Income', -100),
         (0, 'Agent Commissions Expense', 80), (0, 'Commissions Payable', -80),
         (1, 'Agency Bank', 100), (1, 'Commissions Receivable', -100),
         (2, 'Commissions Payable', 80), (2, 'Agency Bank', -80)
       ) AS line (step, name, amount) USING (step)
       JOIN accounts account ON company_id = $1 AND account_name = line.name`,
    [companyId, taggedCount],
  );
}
