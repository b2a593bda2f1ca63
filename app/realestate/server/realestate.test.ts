// A broker's deal from contract to check, and a flat from the deposit to the cleaned carpet.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { checkTrust } from '../../../tools/testing/trust.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { computeDealSplit } from '../common/deals.ts';

/**
 * One server and one company serve the tests below, which run in order and leave their records
 * behind. Later tests therefore compare balances before and after, or look for their own records,
 * instead of expecting an empty ledger.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Realty Group');
const { companyId } = books;
const year = todayLocal().slice(0, 4);

/**
 * For calls that must succeed: a failure stops the test with the path and the answer. Calls that
 * may be refused use books.post directly, so that their status can be checked.
 */
const send = async (path: string, body: object = {}) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
};
const read = async (path: string) => (await books.get(path)).body;
const bank = async (accountName: string) =>
  (await send('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true })).id;
const customer = async (customerName: string) => (await send('/api/customers', { customerName })).id;
const [operating, escrow] = [await bank('Operating'), await bank('Escrow')];
// From here on Escrow is a trust account while Operating stays the firm's own, a difference that
// several refusals below depend on.
await send('/api/trust/accounts', { account_id: escrow });

test('the referral comes off the top, then the agent gets a share', () => {
  // First case: 3% of 400,000 is 12,000, less 1,200 leaves 10,800, of which 70% is 7,560 and the
  // rest 3,240. In the second a given gross commission beats price and rate. In the third there is
  // no rate, so gross and net are unknown, not zero. In the last the referral exceeds the
  // commission, and both sides share the shortfall of 100; the split reports this, and closing a
  // deal refuses it.
  const cases: [terms: object, split: object][] = [
    [
      { sale_price: '400000', commission_rate: '3', referral_fee: '1200', agent_split_percent: '70' },
      { gross: 12_000, referral: 1200, agentPct: 70, agentShare: 7560, brokerageNet: 3240 },
    ],
    [
      { gross_commission: 6000, sale_price: 1, commission_rate: 1, referral_fee: 500, agent_split_percent: 50 },
      { gross: 6000, referral: 500, agentPct: 50, agentShare: 2750, brokerageNet: 2750 },
    ],
    [
      { sale_price: 100, referral_fee: 5, agent_split_percent: 50 },
      { gross: null, referral: 5, agentPct: 50, agentShare: 0, brokerageNet: null },
    ],
    [
      { gross_commission: 100, referral_fee: 200, agent_split_percent: 50 },
      { gross: 100, referral: 200, agentPct: 50, agentShare: -50, brokerageNet: -50 },
    ],
  ];
  for (const [terms, split] of cases) assert.deepEqual(computeDealSplit(terms), split);
});

test('a deal posts its commission once, and its last step can be taken back', async () => {
  const client = await customer('Ann Buyer');
  const agent = (await send('/api/sales-reps', { name: 'Joe Agent', initials: 'JA', default_commission_percent: 70 }))
    .id;
  const referrer = (await send('/api/vendors', { vendorName: 'Far Away Realty' })).id;
  const terms = { sale_price: 400_000, commission_rate: 3, referral_fee: 1200, referral_vendor_id: referrer };
  await expectRefusal(books.post('/api/realestate/deals', terms), 400, 'Enter the property address');
  const deal = await send('/api/realestate/deals', {
    ...terms,
    ...{ property_address: '1 Main St', customer_id: client, sales_rep_id: agent, side: 'buyer' },
  });
  assert.deepEqual([deal.deal_number, deal.split.agentShare], [`RE-${year}-0001`, 7560]);
  const path = `/api/realestate/deals/${deal.id}`;
  // Closing and receipt carry a date in the current year, and both are sent as raw posts because
  // they are raced or refused below.
  const close = () => books.post(`${path}/close`, { closed_date: `${year}-01-02` });
  const receive = (body: object = {}) =>
    books.post(`${path}/receive-commission`, { deposit_account_id: operating, receipt_date: `${year}-01-02`, ...body });
  const reopen = () => books.post(`${path}/reopen`, {});
  await expectRefusal(receive(), 422, 'Close the deal first — the receivable posts at closing.');
  await expectRefusal(reopen(), 422, 'Only closed deals can be reopened.');

  // Both requests start at once. The one that comes second must find the deal closed already and
  // be refused, or the commission would post twice.
  const closings = await Promise.all([close(), close()]);
  assert.deepEqual(closings.map(({ status }) => status).toSorted(), [200, 422]);
  await expectRefusal(books.patch(path, { notes: 'x' }), 422, /^Closed deals are locked/);
  await expectRefusal(books.post(`${path}/fall-through`, {}), 422, 'Deal already closed — cannot mark fell-through.');
  await expectRefusal(receive({ deposit_account_id: escrow }), 400, /holds no clients' money/);
  await expectRefusal(receive({ amount: -1 }), 400, 'amount must be positive');
  const receipts = await Promise.all([receive(), receive()]);
  assert.deepEqual(receipts.map(({ status }) => status).toSorted(), [200, 422]);
  // An account that has not been posted to may be missing from the balances, hence the fallback to
  // 0.
  const commissions = async () => {
    const balances = await readBalances(companyId);
    return ['Operating', 'Commissions Receivable', 'Real Estate Commission Income', 'Commissions Payable'].map(
      (name) => balances[name] ?? 0,
    );
  };
  // The receivable is back to 0 as the money arrived in Operating. Payable are 8,760, the agent's
  // 7,560 and the referrer's 1,200, which nobody has paid yet.
  assert.deepEqual(await commissions(), [12_000, 0, 12_000, 8760]);

  const { transaction_id } = receipts.find(({ status }) => status === 200)!.body;
  // Both name the receipt they want to take back. The second must get a 409 and not go on to undo
  // the closing, which by then is the last step.
  const reopenings = await Promise.all([1, 2].map(() => books.post(`${path}/reopen`, { transaction_id })));
  assert.deepEqual(reopenings.map(({ status }) => status).toSorted(), [200, 409], 'Two people take back one step');
  assert.deepEqual(await commissions(), [0, 12_000, 12_000, 8760], 'First the receipt');
  // Without a transaction id, reopening takes back whatever step is last, here the closing.
  await reopen();
  assert.deepEqual(await commissions(), [0, 0, 0, 0], 'then the closing');
  // The deal is open again, so its figures can change: 3% of 500,000 is 15,000.
  const changed = (await books.patch(path, { sale_price: 500_000 })).body;
  assert.equal(changed.split.gross, 15_000, 'The price counts again');
  // A referral fee of 20,000 is more than the 15,000 earned. The change itself is accepted, and
  // closing is what refuses it.
  await books.patch(path, { referral_fee: 20_000 });
  await expectRefusal(close(), 422, /come to more than the commission/);
  const { hint } = await send(`${path}/fall-through`);
  assert.equal(hint, 'If earnest money is held in trust, refund it from the Deposits tab.');
  await expectRefusal(close(), 422, `Deal RE-${year}-0001 fell through.`);
});

test('the pipeline adds up what is pending, and what closed in the period', async () => {
  const deal = (property_address: string, gross_commission: number) =>
    send('/api/realestate/deals', { property_address, gross_commission, sale_price: 1000 });
  // Deal A is closed and B stays pending. The deal of the test before fell through, so it adds
  // nothing to either total.
  const [first] = [await deal('A', 10), await deal('B', 20)];
  await send(`/api/realestate/deals/${first.id}/close`, { closed_date: `${year}-01-01` });
  // The period includes its last day, as the deal closed on January 1 and the report ends there.
  // Ending it a day earlier leaves the list of closed deals empty.
  const { totals, closed } = await read(`/api/realestate/reports/pipeline?to=${year}-01-01`);
  assert.deepEqual([totals.pending_gross_commission, totals.closed_gross_commission, closed.length], [20, 10, 1]);
  assert.equal((await read(`/api/realestate/reports/pipeline?to=${Number(year) - 1}-12-31`)).closed.length, 0);
  // Takes two statuses in one parameter and finds the address B by a small b.
  const listed = await read('/api/realestate/deals?status=pending,closed&q=b');
  assert.deepEqual(
    listed.map((each: any) => each.property_address),
    ['B'],
  );
});

test('a commission that was paid short or over stays open until its difference is settled', async () => {
  // The receivable account is renamed between closing and receipt. The later steps must go on
  // using that account, not open a new one under the usual name.
  const [usual, renamed] = ['Commissions Receivable', 'Owed by Title Companies'];
  const rename = (from: string, to: string) =>
    query('UPDATE accounts SET account_name = $3 WHERE company_id = $1 AND account_name = $2', [companyId, from, to]);
  // What earlier tests left in these accounts is the starting point, so the checks see changes
  // alone.
  const { [usual]: owed = 0, 'Real Estate Commission Income': earned = 0 } = await readBalances(companyId);
  // Reads the receivable under its new name, so it is of use only while the account is renamed.
  const moved = async () => {
    const after = await readBalances(companyId);
    return [(after[renamed] ?? 0) - owed, (after['Real Estate Commission Income'] ?? 0) - earned];
  };
  const open = async (id: number) =>
    (await read('/api/realestate/deals')).find((each: any) => each.id === id).commission_open;
  // A commission of 1,000 is paid once 50 short and once 20.50 over; the rest is negative when too
  // much came in.
  for (const [amount, rest] of [
    [950, 50],
    [1020.5, -20.5],
  ] as const) {
    const { id } = await send('/api/realestate/deals', { property_address: 'Short St', gross_commission: 1000 });
    const step = (name: string, body: object = {}) => send(`/api/realestate/deals/${id}/${name}`, body);
    const settle = () => books.post(`/api/realestate/deals/${id}/settle-difference`, {});
    await step('close');
    // The whole commission is still owed here, but until a receipt has posted there is no
    // difference to settle.
    await expectRefusal(settle(), 422, 'The commission of this deal has no difference to settle.');
    await rename(usual, renamed);
    const received = await step('receive-commission', { deposit_account_id: operating, amount });
    // The rest shows in the answer, in the list of deals and in the ledger alike, while income
    // stays at the full 1,000.
    assert.deepEqual([received.commission_open, await open(id), await moved()], [rest, rest, [rest, 1000]]);
    const answers = await Promise.all([settle(), settle()]);
    assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 422]);
    // Settling clears the receivable against income, which ends at what was really paid: 1,000
    // less 50 is 950, and 1,000 plus 20.50 is 1,020.50.
    assert.deepEqual([await open(id), await moved()], [0, [0, amount]]);
    await step('reopen');
    assert.deepEqual([await open(id), await moved()], [rest, [rest, 1000]], 'The last step goes first');
    // Three reopenings undo three steps in reverse: the settlement above, then the receipt and the
    // closing here.
    await step('reopen');
    await step('reopen');
    assert.deepEqual(await moved(), [0, 0]);
    // Done after the last reading, which looks for the new name, and before the next round, whose
    // closing starts from the usual one.
    await rename(renamed, usual);
  }
});

test('a flat is let to one tenant at a time, and each month’s rent is billed once', async () => {
  // The list holds a repeat, a leading space and a blank, of which two units must remain.
  const property = await send('/api/pm/properties', { name: 'Maple Court', units: ['1A', ' 1B', '1A', ''] });
  await expectRefusal(
    books.post('/api/pm/properties', { name: 'Maple Court' }),
    409,
    'A property with that name already exists.',
  );
  const unit = { property_id: property.id, unit_label: '1A' };
  await expectRefusal(books.post('/api/pm/units', unit), 409, 'That unit already exists on this property.');
  const units = await read(`/api/pm/units?property_id=${property.id}`);
  assert.deepEqual(
    units.map((each: any) => each.unit_label),
    ['1A', '1B'],
  );
  const tenant_customer_id = await customer('Tom Tenant');
  // The due day 31 does not exist in February, which the invoice below relies on. Extra fields
  // override the defaults.
  const let_ = (more: object = {}) =>
    books.post('/api/pm/leases', {
      ...{ unit_id: units[0].id, tenant_customer_id, rent_amount: 950, rent_due_day: 31, lease_start: '2026-01-01' },
      ...more,
    });
  await expectRefusal(let_({ rent_amount: '' }), 400, /^unit_id, tenant_customer_id, rent_amount/);
  // Two leases for one flat at the same moment: the lock on the unit lets one through, and the
  // other meets the active lease.
  const both = await Promise.all([let_(), let_()]);
  assert.deepEqual(both.map(({ status }) => status).toSorted(), [201, 422]);
  const lease = both.find(({ status }) => status === 201)!.body;

  const bill = (month: string) => books.post(`/api/pm/leases/${lease.id}/rent-invoice`, { month });
  await expectRefusal(bill('2026-2'), 400, /^Enter the month as YYYY-MM/);
  const { invoice } = (await bill('2026-02')).body;
  await expectRefusal(bill('2026-02'), 409, `Rent for 2026-02 is on invoice ${invoice.invoice_number} already.`);
  const stored = await read(`/api/invoices/${invoice.id}`);
  // The due date is the last day of February 2026, not a day in March.
  assert.deepEqual([stored.due_date, stored.total_amount], ['2026-02-28', '950.00']);
  assert.equal(stored.tracking_assignments[0].value_name, 'Maple Court');
  await books.delete(`/api/invoices/${invoice.id}`);
  assert.equal((await bill('2026-02')).status, 200, 'A deleted draft frees its month');
  // The blank lease end is accepted and the due day, which was not sent, keeps its 31.
  const raised = (await books.patch(`/api/pm/leases/${lease.id}`, { rent_amount: 1000, lease_end: '' })).body;
  assert.deepEqual([raised.rent_amount, raised.rent_due_day], ['1000.00', 31]);
  const [listed] = await read('/api/pm/properties');
  assert.deepEqual([listed.unit_count, listed.active_leases, listed.monthly_rent], [2, 1, 1000]);
  // Nothing was collected for this lease, so moving out needs neither a trust account nor an
  // amount, yet it still ends the lease.
  const move = () => books.post(`/api/pm/leases/${lease.id}/refund-deposit`, {});
  assert.deepEqual((await move()).body.refunded, 0, 'Without a deposit nobody needs a trust account');
  await expectRefusal(move(), 422, 'This lease has ended already.');
  // The ended lease no longer blocks the flat, so the same terms now succeed.
  assert.equal((await let_()).status, 201);
});

test('a move-out settles the lease’s own deposit, and every dollar of it is found again', async () => {
  const property = await send('/api/pm/properties', { name: 'Oak House', units: ['1', '2'] });
  const units = await read(`/api/pm/units?property_id=${property.id}`);
  const tenant = await customer('Tina Tenant');
  const leases: any[] = [];
  // One tenant rents both flats, so the ledger of that customer mixes two deposits, and the code
  // has to tell them apart.
  for (const { id } of units)
    leases.push(
      await send('/api/pm/leases', {
        ...{ unit_id: id, tenant_customer_id: tenant, rent_amount: 1, lease_start: '2026-01-01' },
        security_deposit_amount: 800,
      }),
    );
  const money = { trust_account_id: escrow, customer_id: tenant, entry_date: '2026-01-02' };
  // This money names no lease. It must count for the tenant but never as part of a deposit.
  await send('/api/trust/deposit', { ...money, amount: 5000, source_of_funds: 'Earnest money' });
  const collect = (lease: any, body: object = {}) =>
    books.post(`/api/pm/leases/${lease.id}/collect-deposit`, { ...money, ...body });
  await expectRefusal(collect(leases[0], { trust_account_id: operating }), 400, /^Not a trust account/);
  // No amount is sent, so the 800 agreed in the lease is what gets collected.
  for (const lease of leases) assert.equal((await collect(lease)).status, 200);
  const [roll] = (await read('/api/pm/rent-roll')).filter((each: any) => each.id === leases[0].id);
  // The tenant has 5,000 and twice 800 in trust, 6,600 in total, of which 800 belong to this
  // lease.
  assert.deepEqual([roll.deposit_held, roll.lease_deposit], [6600, 800]);

  const settle = (more: object) =>
    books.post(`/api/pm/leases/${leases[0].id}/refund-deposit`, {
      trust_account_id: escrow,
      entry_date: '2026-06-30',
      ...more,
    });
  const carpet = { deductions: [{ description: 'Carpet cleaning', amount: 120.5 }] };
  await expectRefusal(settle(carpet), 400, /^Choose the firm's own bank account/);
  // One cent over the lease's 800 is refused, although the tenant has far more in trust.
  await expectRefusal(
    settle({ deductions: [{ amount: 800.01 }], operating_account_id: operating }),
    422,
    /^\$800\.00 are held for this lease/,
  );
  const before = await readBalances(companyId);
  // Two move-outs at once must pay out a single time. The winner keeps 120.50 and refunds 679.50,
  // together the 800 held.
  const answers = await Promise.all(
    [1, 2].map(() => settle({ ...carpet, operating_account_id: operating, check_number: '77' })),
  );
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 422]);
  const { deductions_kept, refunded } = answers.find(({ status }) => status === 200)!.body;
  assert.deepEqual([deductions_kept, refunded], [120.5, 679.5]);
  const after = await readBalances(companyId);
  // Rounded to cents, because subtracting floating-point balances can leave tiny remainders.
  const moved = (name: string) => Math.round(((after[name] ?? 0) - (before[name] ?? 0)) * 100) / 100;
  // The trust account and the liability fall by the same 800. Of that, 120.50 reaches the firm's
  // own bank and is booked as recovered cleaning cost.
  assert.deepEqual(
    ['Escrow', 'Funds Held in Trust - Escrow', 'Operating', 'Damage & Cleaning Recovery'].map(moved),
    [-800, -800, 120.5, 120.5],
  );
  // The settlement must carry the building's tag, so that the recovery appears in the reports of
  // Oak House.
  const { rows: tags } = await query(
    `SELECT value.name FROM tracking_assignments tag JOIN tracking_dimension_values value ON value.id = value_id
       JOIN transactions entry ON entry.id = tag.entity_id
     WHERE tag.entity_type = 'transaction' AND transaction_type = 'Deposit Settlement' AND entry.company_id = $1`,
    [companyId],
  );
  assert.deepEqual(tags, [{ name: 'Oak House' }]);
  const roll_ = await read('/api/pm/rent-roll?include_ended=true');
  const deposits = leases.map(({ id }) => roll_.find((each: any) => each.id === id).lease_deposit);
  assert.deepEqual(deposits, [0, 800], 'The other flat’s deposit stays');

  // The carpet was fine: the settlement is voided in the trust ledger, and made anew.
  const { rows: kept } = await query(
    'SELECT id FROM trust_ledger_entries WHERE lease_id = $1 ORDER BY id DESC LIMIT 1',
    [leases[0].id],
  );
  // Voiding this one entry brings back the whole settlement, deduction and refund: the next
  // move-out returns the full 800.
  await send('/api/trust/void', { entry_id: kept[0]!.id, reason: 'Carpet was fine' });
  const anew = await send(`/api/pm/leases/${leases[0].id}/refund-deposit`, {
    ...{ trust_account_id: escrow, entry_date: '2026-07-01', moved_out_date: '2026-07-01' },
  });
  assert.equal(anew.refunded, 800);
  const [ended] = (await read('/api/pm/rent-roll?include_ended=true')).filter((each: any) => each.id === leases[0].id);
  // The lease had ended on June 30 and keeps that day, although the new settlement sends July 1.
  assert.deepEqual([ended.lease_deposit, ended.moved_out_date], [0, '2026-06-30']);
  await expectRefusal(settle({}), 422, 'This lease has ended already.');

  // What went back past the lease is not paid out twice.
  await send('/api/trust/refund', { ...money, amount: 5300, entry_date: '2026-07-01' });
  // The trust balance was 5,800, and 5,300 went back without naming a lease, so 500 remain. The
  // second lease paid in 800 but can claim no more than that balance.
  const rest = await send(`/api/pm/leases/${leases[1].id}/refund-deposit`, { trust_account_id: escrow });
  assert.equal(rest.refunded, 500);
  // Closes with a check of the trust records and of the receivables for the whole company, after
  // voids, refunds and settlements.
  await checkTrust(companyId);
  await checkReceivables(companyId);
});

test('what a tenant got back past the lease never comes out of the next flat’s deposit', async () => {
  const property = await send('/api/pm/properties', { name: 'Elm Row', units: ['1', '2'] });
  const units = await read(`/api/pm/units?property_id=${property.id}`);
  const tenant = await customer('Mia Mover');
  const money = { trust_account_id: escrow, customer_id: tenant };
  // Leases the flat and collects 1,000 on the same day. The amount is sent along, as these leases
  // agree no deposit.
  const moveIn = async (place: number, day: string) => {
    const { id } = await send('/api/pm/leases', {
      ...{ unit_id: units[place].id, tenant_customer_id: tenant, rent_amount: 1, lease_start: day },
    });
    await send(`/api/pm/leases/${id}/collect-deposit`, { ...money, amount: 1000, entry_date: day });
    return id;
  };
  const moveOut = (id: number, entry_date: string) =>
    books.post(`/api/pm/leases/${id}/refund-deposit`, { trust_account_id: escrow, entry_date });
  // The roll sorts by building and unit label, so the first number is flat 1 and the second flat
  // 2.
  const deposits = async () => {
    const roll = await read('/api/pm/rent-roll?include_ended=true');
    return roll.filter((each: any) => each.tenant_name === 'Mia Mover').map((each: any) => each.lease_deposit);
  };

  const first = await moveIn(0, '2026-02-01');
  // The last day of January is one day before the money came in, and a deposit cannot be settled
  // before it was paid.
  await expectRefusal(moveOut(first, '2026-01-31'), 422, /^The deposit was paid in on Feb 1, 2026/);
  await send('/api/trust/refund', { ...money, amount: 1000, entry_date: '2026-03-01' });
  // The refund emptied the tenant's balance, so of the 1,000 paid for the first lease nothing is
  // left to return.
  assert.equal((await moveOut(first, '2026-03-01')).body.refunded, 0);
  const second = await moveIn(1, '2026-04-01');
  // The balance is 1,000 again and the running lease claims it first. For the ended one, 1,000
  // less the 1,000 of the later lease leaves 0.
  assert.deepEqual(await deposits(), [0, 1000]);
  await expectRefusal(moveOut(first, '2026-04-02'), 422, 'This lease has ended already.');
  // The second deposit comes back in full, untouched by what was refunded before it was paid in.
  assert.equal((await moveOut(second, '2026-05-01')).body.refunded, 1000);
  await checkTrust(companyId);
});
