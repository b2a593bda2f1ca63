// A builder's job: numbered, tagged with costs, billed by applications for payment, and its retainage released.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { drawPayApp } from './billing/g703.ts';

/**
 * The tests share this server and one company, so jobs, bills and hours of an earlier test are
 * still there in a later one.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId } = books;
const year = todayLocal().slice(0, 4);

/**
 * For steps that have to succeed: a failure stops the test at once and shows the path and the
 * answer. Calls that may be refused use books directly.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
};
const owner = (await send('/api/customers', { customerName: 'Harbour Hotel' })).id;
/**
 * Gives the whole answer and not only its body, so that a refusal can be checked too.
 */
const newJob = (more: object = {}) =>
  books.post('/api/construction/jobs', { job_name: 'Extension', customer_id: owner, ...more });
const costing = async (id: number) => (await books.get(`/api/construction/jobs/${id}/costing`)).body;

test('jobs are numbered anew each year, whatever others are called', async () => {
  // A number of an older year, with a count of 57 that must not carry over into this year.
  await query("INSERT INTO cn_jobs (company_id, job_number, job_name) VALUES ($1, 'JOB-2019-0057', 'Old')", [
    companyId,
  ]);
  // Three jobs are opened at once, and the two without a number must still get different ones. The
  // suffix A is no count and moves nothing. The numbers are sorted because it isn't fixed which
  // request comes first.
  const opened = await Promise.all([newJob(), newJob(), newJob({ job_number: `JOB-${year}-A` })]);
  assert.deepEqual(opened.map(({ body }) => body.job_number).toSorted(), [
    `JOB-${year}-0001`,
    `JOB-${year}-0002`,
    `JOB-${year}-A`,
  ]);
  await newJob({ job_number: 'Lot 900' });
  // Numbering goes on from the highest count of the year: after 0100 comes 0101, although 0003 is
  // still free. Lot 900 doesn't follow the pattern and has no influence.
  await newJob({ job_number: `JOB-${year}-0100` });
  assert.equal((await newJob()).body.job_number, `JOB-${year}-0101`);
  await expectRefusal(newJob({ job_number: 'Lot 900' }), 400, 'The number Lot 900 is taken by another job');
});

test('a job changes by what the body says, and keeps what it can’t be without', async () => {
  const { body: job } = await newJob({ contract_amount: 1000, retainage_percent: 0 });
  const change = (body: object) => books.patch(`/api/construction/jobs/${job.id}`, body);
  // An emptied percentage reads back as 0, while the contract amount may really be missing and
  // stays null.
  const changed = (await change({ status: 'on_hold', retainage_percent: '', contract_amount: null })).body;
  assert.deepEqual([changed.status, changed.retainage_percent, changed.contract_amount], ['on_hold', '0', null]);
  // The job number isn't among the fields that a change accepts, so a body with nothing else has
  // nothing to update.
  await expectRefusal(change({ job_number: 'X' }), 400, 'No fields to update');
  await expectRefusal(change({ customer_id: 999_999 }), 404, 'Customer not found');
  await expectRefusal(change({ status: 'gone' }), 400, /^The status must be one of/);
  await expectRefusal(change({ retainage_percent: 101 }), 400, 'The retainage is a percentage from 0 to 100');
  await expectRefusal(books.post('/api/construction/jobs', { job_name: ' ' }), 400, 'job_name is required');
  // The search finds part of a name in either case. The earlier jobs are called Extension as well,
  // so it is the status that leaves just this one.
  assert.deepEqual(
    (await books.get('/api/construction/jobs?status=on_hold&q=exten')).body.map((each: any) => each.id),
    [job.id],
  );
});

test('bills and a crew’s week cost the job, by cost code', async () => {
  assert.ok((await send('/api/construction/cost-codes/seed-defaults', {})).created > 10);
  assert.equal((await send('/api/construction/cost-codes/seed-defaults', {})).created, 0);
  await expectRefusal(
    books.post('/api/construction/cost-codes', { code: '03-000', name: 'Again' }),
    409,
    'That cost code already exists.',
  );
  const codes = (await books.get('/api/construction/cost-codes')).body;
  const concrete = codes.find((each: any) => each.code === '03-000').id;
  const job = (await newJob()).body;
  const vendor = (await send('/api/vendors', { vendorName: 'Concrete Ltd.' })).id;
  // Enters a bill of 500, tags it with the job and the concrete code, and returns its id.
  const bill = async (body: object) => {
    const items = [{ description: 'Slab', quantity: 1, unit_price: 500 }];
    const { id } = await send('/api/bills', { vendor_id: vendor, bill_date: todayLocal(), items, ...body });
    await books.patch(`/api/bills/${id}/job-cost`, { cn_job_id: job.id, cn_cost_code_id: concrete });
    return id;
  };
  // Three bills of 500 follow. The first costs 500 dollars, the one in euros at a rate of 0.5
  // costs 1,000, and the void one costs nothing, which makes 1,500.
  const tagged = await bill({});
  await bill({ currency: 'EUR', exchange_rate: 0.5 });
  await query("UPDATE bills SET status = 'void' WHERE id = $1", [await bill({})]);
  const hours: number[] = [];
  // Eight hours at 50 cost 400, and eight without a rate cost 0.
  for (const hourly_rate of [50, null])
    hours.push(
      (await send('/api/time-entries', { entry_date: todayLocal(), hours: 8, hourly_rate, billable: false })).timeEntry
        .id,
    );
  const untagged = async () => (await books.get('/api/time-entries?cn_job_id=none&limit=50')).body.timeEntries.length;
  assert.equal(await untagged(), 2);
  // No cost code is given, so these hours end up in the group without one, shown as a dash.
  assert.deepEqual((await books.patch('/api/time-entries/job-cost', { ids: hours, cn_job_id: job.id })).body, {
    updated: 2,
  });
  assert.equal(await untagged(), 0);
  const { cost_by_code, totals } = await costing(job.id);
  assert.deepEqual(
    cost_by_code.map((each: any) => [each.code, each.cost, each.entry_count]),
    [
      ['03-000', '1500.00', 3],
      ['—', '400.00', 2],
    ],
    'Bills count in dollars, void ones cost nothing',
  );
  // Nothing is billed yet, so the margin is 0 − 1,900. Without a contract amount there is no
  // remainder, which is null and not 0.
  assert.deepEqual([totals.cost_to_date, totals.margin_to_date, totals.remaining_to_bill], [1900, -1900, null]);
  const entries = async (code: number | '') =>
    (await books.get(`/api/construction/jobs/${job.id}/costs?cost_code_id=${code}`)).body;
  // Both entries have the same date, so the higher id comes first: the hours without a rate, which
  // were entered last.
  assert.deepEqual(
    (await entries('')).map((each: any) => [each.kind, each.details, each.cost]),
    [
      ['hours', '8 h', '0'],
      ['hours', '8 h', '400.00'],
    ],
  );
  // The void bill is still listed among the three, although it costs nothing.
  assert.equal((await entries(concrete)).length, 3);
  // An empty body takes both tags off. The bill then shows up among those without a job, and the
  // cost falls from 1,900 to 1,400.
  await books.patch(`/api/bills/${tagged}/job-cost`, {});
  assert.equal((await books.get('/api/bills?cn_job_id=none&limit=50')).body.bills[0].id, tagged);
  assert.equal((await costing(job.id)).totals.cost_to_date, 1400);
  await expectRefusal(books.patch('/api/time-entries/job-cost', { ids: [999_999] }), 404, 'Time entry not found');
});

// The steps build on each other: two applications, a release, its deletion and a second release,
// whose sums must agree with the ledger at the end.
test('a job is billed to the cent, its retainage once, and what it has billed is its revenue', async () => {
  const { id } = (await newJob({ contract_amount: 20_000, retainage_percent: 10 })).body;
  const apply = (lines: object[], more: object = {}) =>
    books.post(`/api/construction/jobs/${id}/pay-apps`, { period_to: `${year}-01-31`, lines, ...more });
  const release = () => books.post(`/api/construction/jobs/${id}/release-retainage`, {});
  const remove = (invoice: { id: number }) => books.delete(`/api/invoices/${invoice.id}`);
  const template = async () => (await books.get(`/api/construction/jobs/${id}/pay-apps/next-template`)).body.lines;
  // The 2,000 were billed before the first application here, so they count toward the line but not
  // toward what this job bills.
  const concrete = { description: 'Concrete', scheduled_value: 15_000, previous_billed: 2000 };

  await expectRefusal(release(), 422, 'No retainage has been withheld on this job.');
  await expectRefusal(apply([{ description: ' ' }]), 400, 'Add at least one line');
  await expectRefusal(apply([{ materials_stored: 5 }]), 400, /^Describe the work of each line/);
  await expectRefusal(apply([{ description: 'Plans', scheduled_value: 10 }]), 400, /^Nothing is billed/);
  // The refused applications have left nothing behind.
  assert.deepEqual(await template(), []);

  // Work of 12,000.17 and materials of 345.50 make 12,345.67. Ten percent is 1,234.567, withheld
  // as 1,234.57, which leaves 11,111.10 due.
  const first = (
    await apply([{ ...concrete, this_period: 12_000.17, materials_stored: 345.5 }, { description: 'Roof' }])
  ).body;
  assert.deepEqual([first.net_due, first.retainage_withheld], [11_111.1, 1234.57]);
  const [line] = await template();
  // The next application starts from 2,000 + 12,000.17 + 345.50 = 14,345.67, so stored materials
  // count as billed before.
  assert.deepEqual([line.previous_billed, line.this_period, line.materials_stored], [14_345.67, 0, 0]);
  // Number 1 is taken by now, as it would be for a form opened before the first application was
  // saved.
  const stale = apply([{ ...concrete, this_period: 1 }], { application_number: 1 });
  await expectRefusal(stale, 409, /the next one is number 2\. Open the form again/);
  // What was withheld stays withheld, whatever is agreed later.
  await books.patch(`/api/construction/jobs/${id}`, { retainage_percent: 5 });
  const second = (await apply([{ ...line, this_period: 100 }])).body;
  assert.deepEqual([second.pay_app.application_number, second.retainage_withheld], [2, 5]);
  const page = (await readPdf(await drawPayApp(companyId, second.pay_app.id))).join('\n');
  // The page adds 1,234.57 at ten percent and 5.00 at five. Five percent of the whole 12,445.67
  // would come to 622.28 instead.
  assert.match(page, /3\. Retainage \$1,239\.57/);
  assert.match(page, /CURRENT PAYMENT DUE \(4 less 5\) \$95\.00/);

  // The edits below send the item anew, so they need the account that it already has.
  const [{ account_id }] = (await books.get(`/api/invoices/${second.invoice.id}`)).body.items;
  const edit = (unit_price: number, tax_rate = 0) =>
    books.put(`/api/invoices/${second.invoice.id}`, {
      items: [{ description: 'Concrete', quantity: 1, unit_price, tax_rate, account_id }],
    });
  await expectRefusal(edit(90), 400, /bills application 2 of job .* comes to \$95\.00\. .*delete the invoice/);
  assert.equal((await edit(95, 5)).status, 200, 'Tax may be added');
  // The tax comes off again, so the invoice is back at 95.00 for the sums that follow.
  assert.equal((await edit(95)).status, 200);

  await expectRefusal(remove(first.invoice), 400, new RegExp(`Delete invoice ${second.invoice.invoice_number} first`));
  // Two releases at once: one goes through and the other finds it done.
  const answers = await Promise.all([release(), release()]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 422]);
  const released = answers.find(({ status }) => status === 200)!.body;
  assert.equal(released.amount, 1239.57);
  await expectRefusal(apply([{ ...line, this_period: 1 }]), 422, /To bill more work, delete that invoice first/);
  await expectRefusal(remove(second.invoice), 400, /the release of the retainage builds on that/);
  const [listed] = (await books.get('/api/construction/jobs')).body.filter((job: any) => job.id === id);
  // The billed sum is 12,345.67 + 100, before retainage and without the 2,000 from earlier.
  // Nothing is held once it is released.
  assert.deepEqual(
    [listed.retainage_released, listed.retainage_release_invoice_id, listed.retainage_held, listed.billed_to_date],
    [true, released.invoice.id, '0', '12445.67'],
  );

  // When its invoice goes, the release goes too: the retainage is held again and can be released a
  // second time.
  await remove(released.invoice);
  assert.equal((await costing(id)).totals.retainage_held, 1239.57, 'The deleted draft frees what it billed');
  const again = (await release()).body;
  // The three invoices ask for 11,111.10 + 95.00 + 1,239.57 = 12,445.67, so revenue meets the
  // billed sum only when the release is sent as well.
  for (const { invoice } of [first, second, again]) await send(`/api/invoices/${invoice.id}/send`, {});
  assert.equal((await readBalances(companyId))['Contract Revenue'], (await costing(id)).totals.billed_to_date);
  await checkReceivables(companyId);
});
