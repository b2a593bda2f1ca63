// How fast builders, preschools and landlords work with the books of a large firm.
import { setTimeout as delay } from 'node:timers/promises';
import { todayLocal } from '../../app/frame/common/local-dates.ts';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register, type Session } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

const jobCount = 1000;
const billCount = 100_000;
const hourCount = 300_000;
const familyCount = 300;
const leaseCount = 2000;
const runs = 15;

/**
 * One owner has three companies, one for each trade. All are filled before the books are settled
 * once, so no measurement runs beside the filling. Posting the tuition comes last, since it is the
 * one step here that adds invoices; the previews before it see a month that isn't billed yet.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const builder = await owner.createCompany();
  const landlord = await owner.createCompany();
  await fillJobs(builder);
  await fillLeases(landlord);
  const preschool = await openPreschool(owner);
  await settleBooks();

  const measure = async (what: string, atMost: number, work: () => Promise<unknown>) =>
    report({ what, value: await medianMs(runs, work), unit: 'ms', atMost });
  // Every fifth job is completed, so this list holds 800 of the 1,000; none of them is on hold.
  await measure(`Open jobs of ${jobCount} with their costs`, 100, () =>
    read(builder, '/api/construction/jobs?status=active,on_hold'),
  );
  await measure(`Rent roll of ${leaseCount} leases`, 50, () => read(landlord, '/api/pm/rent-roll'));
  await measure(`Preview of a month for ${familyCount} families`, 200, () => bill(preschool, { preview: true }));
  await billMonth(preschool);
  await closeDatabase();
  await stop();
}

async function read(books: CompanySession, path: string): Promise<void> {
  const { status, body } = await books.get(path);
  if (status !== 200) throw new Error(`${path}: ${JSON.stringify(body)}`);
}

/**
 * Serves the preview as well as the posting, for the current month: from a date such as 2027-03-14
 * the first seven characters leave 2027-03. What the caller passes in is spread last and would
 * replace the month.
 */
async function bill(books: CompanySession, how: object) {
  const { status, body } = await books.post('/api/preschool/tuition-run', { month: todayLocal().slice(0, 7), ...how });
  if (status !== 200) throw new Error(JSON.stringify(body));
  return body;
}

/** While a colleague saves invoices of their own. */
async function billMonth(books: CompanySession): Promise<void> {
  // Created before the clock starts, so that the colleague's loop has nothing to do but save
  // invoices.
  const customer_id = (await books.post('/api/customers', { customerName: 'Somebody else' })).body.id;
  let isDone = false;
  let slowestMs = 0;
  // The first invoice is sent before the tuition run begins. After each one the colleague rests
  // for 100 ms, which isn't counted in slowestMs.
  const colleague = (async () => {
    while (!isDone) {
      const start = performance.now();
      const items = [{ description: 'Rent of the hall', quantity: 1, unit_price: 50 }];
      await books.post('/api/invoices', { customer_id, invoice_date: todayLocal(), items });
      slowestMs = Math.max(slowestMs, performance.now() - start);
      await delay(100);
    }
  })();
  const start = performance.now();
  const { created } = await bill(books, { preview: false, status: 'unpaid' });
  // Read before the colleague is awaited, whose last invoice and pause would otherwise be added to
  // the tuition run.
  const seconds = (performance.now() - start) / 1000;
  isDone = true;
  // Lets the last invoice finish, so that slowestMs is final and no request is left when the
  // server stops.
  await colleague;
  // Each family has two children but gets one invoice, so 300 are expected and not 600.
  if (created.length !== familyCount) throw new Error(`Only ${created.length} invoices were created`);
  report({ what: `Tuition of ${familyCount} families, posted`, value: seconds, unit: 's', atMost: 3 });
  report({ what: "A colleague's invoice meanwhile, the slowest", value: slowestMs, unit: 'ms', atMost: 300 });
}

/** Past the forms, but with all that these would have left behind. */
async function fillJobs({ companyId }: CompanySession): Promise<void> {
  await query(
    `INSERT INTO cn_jobs (company_id, job_number, job_name, contract_amount, status)
     SELECT $1, 'JOB-' || number, 'Job ' || number, 100000, CASE WHEN number % 5 = 0 THEN 'completed' ELSE 'active' END
     FROM generate_series(1, $2::integer) number`,
    [companyId, jobCount],
  );
  // Arrays in PostgreSQL begin at 1, so 1 + number % 1000 reaches each of the 1,000 jobs and never
  // misses. Each gets 100 bills of 100, or 10,000 in costs. The supplier is a single row, so
  // joining it doesn't multiply the bills.
  await query(
    `WITH job AS (SELECT array_agg(id) AS ids FROM cn_jobs WHERE company_id = $1),
       vendor AS (INSERT INTO vendors (company_id, vendor_name) VALUES ($1, 'Supplier') RETURNING id)
     INSERT INTO bills (company_id, vendor_id, bill_number, bill_date, status, total_amount, base_currency_total, cn_job_id)
     SELECT $1, vendor.id, 'B' || number, current_date - number % 1000, 'unpaid', 100, 100, ids[1 + number % $3]
     FROM generate_series(1, $2::integer) number, job, vendor`,
    [companyId, billCount, jobCount],
  );
  // Spread in the same way: 300 entries for each job, each 8 hours at 40, which is 320, so 96,000
  // of labor a job.
  await query(
    `WITH job AS (SELECT array_agg(id) AS ids FROM cn_jobs WHERE company_id = $1)
     INSERT INTO time_entries (company_id, entry_date, hours, hourly_rate, total_amount, cn_job_id)
     SELECT $1, current_date - number % 1000, 8, 40, 320, ids[1 + number % $3] FROM generate_series(1, $2::integer) number, job`,
    [companyId, hourCount, jobCount],
  );
}

/**
 * Makes 2,000 units and 2,000 tenants and pairs them by row number, so each unit has one lease and
 * each tenant signs one. Which tenant gets which unit doesn't matter. Without the numbers the join
 * would produce every combination, four million leases.
 */
async function fillLeases(landlord: CompanySession): Promise<void> {
  const { companyId } = landlord;
  const property = (await landlord.post('/api/pm/properties', { name: 'Tower' })).body.id;
  await query(
    `WITH tenant AS (
       INSERT INTO customers (company_id, customer_name) SELECT $1, 'Tenant ' || number FROM generate_series(1, $3::integer) number
       RETURNING id
     ), unit AS (
       INSERT INTO pm_units (company_id, property_id, unit_label) SELECT $1, $2, number::text FROM generate_series(1, $3::integer) number
       RETURNING id
     )
     INSERT INTO pm_leases (company_id, unit_id, tenant_customer_id, rent_amount, lease_start)
     SELECT $1, unit.id, tenant.id, 900, current_date
     FROM (SELECT id, row_number() OVER () AS place FROM unit) unit
       JOIN (SELECT id, row_number() OVER () AS place FROM tenant) tenant USING (place)`,
    [companyId, property, leaseCount],
  );
  const account = { accountName: 'Escrow', accountType: 'Bank', isBankAccount: true };
  const trustAccount = (await landlord.post('/api/accounts', account)).body.id;
  // One deposit of 900 for each lease. The id is drawn in the inner query so that id and
  // posting_id get the same value; calling nextval for each column would give two different ones.
  await query(
    `INSERT INTO trust_ledger_entries (id, posting_id, company_id, trust_account_id, customer_id, lease_id, entry_date, entry_type, amount)
     SELECT id, id, $1, $2, tenant_customer_id, lease_id, current_date, 'deposit', 900
     FROM (SELECT nextval('trust_ledger_entries_id_seq') AS id, id AS lease_id, tenant_customer_id FROM pm_leases WHERE company_id = $1) lease`,
    [companyId, trustAccount],
  );
}

/**
 * Enrolls two children in each of 300 families, 600 in all. Their tuition is 901 and 902, so a
 * family owes 1,803 a month. They started 400 days ago, well before the month that is billed, so
 * none of them joins in the middle of it.
 */
async function openPreschool(owner: Session): Promise<CompanySession> {
  const preschool = await owner.createCompany();
  await query(
    `WITH family AS (
       INSERT INTO customers (company_id, customer_name) SELECT $1, 'Family ' || number FROM generate_series(1, $2::integer) number
       RETURNING id
     )
     INSERT INTO ps_children (company_id, family_customer_id, first_name, last_name, tuition_override, status, start_date)
     SELECT $1, family.id, 'Child ' || child, 'Smith', 900 + child, 'enrolled', current_date - 400 FROM family, generate_series(1, 2) child`,
    [preschool.companyId, familyCount],
  );
  return preschool;
}
