// Many people enter, pay, correct, move, credit and delete the same bills at once, and void checks that pay them. Afterwards
// every bill knows what was paid on it, no payment pays more than it took, and the ledger owes each vendor the same.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer } from '../../../tools/testing/session.ts';

/**
 * Twelve clients take thirty steps each, so one pass through the crowd makes up to 360 attempts on
 * the books of a single company.
 */
const clients = 12;
const stepsEach = 30;

const user = await (await startTestServer()).register();

test('bills, payments, credits and ledger agree whatever many clients do at once', async () => {
  const books = await user.createCompany();
  const bank = (await books.post('/api/accounts', { accountName: 'Operating', accountType: 'Bank' })).body.id;
  const vendorIds: number[] = [];
  for (const vendor_name of ['Northern Paper', 'Lamp & Co'])
    vendorIds.push((await books.post('/api/vendors', { vendor_name })).body.id);
  // Shared by all clients: a step's name goes in once any client has had it accepted, and repeats
  // change nothing.
  const outcomes = new Set<string>();
  // The step names are known only inside work, because each client builds its own table. The list
  // stays empty until the first client has got that far, and later clients set it to the same
  // names.
  let names: string[] = [];

  // The seed settles a client's draws, but not its whole course: the lists it picks from depend on
  // what the other clients have done by then.
  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // An empty list has nothing at any index, so pick then gives undefined in spite of its type.
    // The steps below test for that before they send anything.
    const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
    // Draws whole cents from 1 to 6000 and divides afterwards, so an amount lies between 0.01 and
    // 60.00 and is never zero.
    const amount = () => (random(6000) + 1) / 100;
    const vendor_id = () => pick(vendorIds);
    const listed = async (path: string) => (await books.get(path)).body as any[];
    const header = () => ({
      payment_date: '2026-03-20',
      payment_account_id: bank,
      reference_number: String(random(900)),
    });

    // Most steps first read a list and then write to something picked from it. Between the two
    // calls another client may pay, move or delete the same thing, and that is the collision
    // wanted here. A step returns undefined when it finds nothing to work on.
    const steps: Record<string, () => Promise<Answer | undefined>> = {
      bill: () => {
        const items = [{ description: 'Paper', quantity: 1, unit_price: amount() }];
        return books.post('/api/bills', { vendor_id: vendor_id(), bill_date: '2026-03-05', items });
      },
      pay: async () => {
        const id = vendor_id();
        const open = (await listed(`/api/bills?status=open&vendor_id=${id}`)).slice(0, 1 + random(3));
        const credits = await listed(`/api/vendor-credits?status=open&vendor_id=${id}`);
        const allocations = open.map((bill) => {
          // Counts in whole cents, since a difference of decimals is rarely exact: 0.3 - 0.1 gives
          // 0.19999999999999998, which becomes 20 cents by rounding.
          const left = Math.round((bill.total_amount - bill.amount_paid) * 100);
          // One draw in three pays half, the others pay all that is left. With 25 cents left, half
          // is 12 cents; with 1 cent left the shift gives 0, so the maximum keeps the part at
          // 0.01.
          return { bill_id: bill.id, amount: (random(3) ? left : Math.max(1, left >> 1)) / 100 };
        });
        // Adding decimals can leave a tail, such as 0.30000000000000004 for 0.1 + 0.2, so the
        // amount is sent with two places. Half of the time 5.00 is added on top, which no bill
        // takes up and which the apply and void steps can find later.
        const sum = allocations.reduce((total, each) => total + each.amount, 0);
        // The cent of credit goes to a bill that the same call also pays. If that bill is paid in
        // full, both together ask for one cent more than was left.
        const credit_applications =
          credits[0] && open[0] && random(2) ? [{ credit_id: credits[0].id, bill_id: open[0].id, amount: 0.01 }] : [];
        return books.post('/api/bill-payments/batch', {
          vendor_id: id,
          ...header(),
          amount: (sum + random(2) * 5).toFixed(2),
          allocations,
          credit_applications,
        });
      },
      credit: () =>
        books.post('/api/vendor-credits', { vendor_id: vendor_id(), credit_date: '2026-03-10', amount: amount() }),
      applyCredit: async () => {
        const credit = pick(await listed('/api/vendor-credits?status=open'));
        const bill = credit && pick(await listed(`/api/bills?status=open&vendor_id=${credit.vendor_id}`));
        // Offers the whole rest of the credit, even where the bill has less left to pay.
        return (
          bill &&
          books.post(`/api/vendor-credits/${credit.id}/apply`, { bill_id: bill.id, amount: credit.remaining_amount })
        );
      },
      deleteCredit: async () => {
        const credit = pick(await listed('/api/vendor-credits'));
        return credit && books.delete(`/api/vendor-credits/${credit.id}`);
      },
      move: async () => {
        const payment = pick(await listed('/api/bill-payments'));
        const target = payment && pick(await listed(`/api/bills?status=open&vendor_id=${payment.vendor_id}`));
        // Without a target the minimum is NaN, but the next line returns before that text could be
        // sent.
        const amount = payment && Math.min(payment.amount, target?.total_amount - target?.amount_paid).toFixed(2);
        return target && books.post(`/api/bill-payments/${payment.id}/move`, { target_bill_id: target.id, amount });
      },
      release: async () => {
        const payment = pick(await listed('/api/bill-payments'));
        return payment && books.post(`/api/bill-payments/${payment.id}/unapply`, {});
      },
      apply: async () => {
        const id = vendor_id();
        const waiting = pick(await listed(`/api/vendors/${id}/unapplied-payments`));
        const bill = pick(await listed(`/api/bills?status=open&vendor_id=${id}`));
        if (!waiting || !bill) return undefined;
        // Asks for the lesser of what the payment has over and what the bill lacks: 5.00 over and
        // 12.30 lacking make "5.00".
        const amount = Math.min(waiting.unapplied, bill.total_amount - bill.amount_paid).toFixed(2);
        const { transaction_id } = waiting;
        return books.post(`/api/bills/${bill.id}/apply-unapplied-payment`, { transaction_id, amount });
      },
      void: async () => {
        const waiting = pick(await listed(`/api/vendors/${vendor_id()}/unapplied-payments`));
        return waiting && books.post(`/api/transactions/${waiting.transaction_id}/void`, {});
      },
      edit: async () => {
        const payment = pick(await listed('/api/bill-payments'));
        // The new amount is drawn without regard to the old one or to the bill, so an edit may
        // raise the payment, lower it or ask for too much.
        const allocations = payment && [{ id: payment.id, amount: amount() }];
        return (
          payment && books.put(`/api/bill-payments/transaction/${payment.transaction_id}`, { ...header(), allocations })
        );
      },
      remove: async () => {
        const payment = pick(await listed('/api/bill-payments'));
        // Takes by turns of chance the two ways to delete: one payment by its own id, or by the
        // transaction it belongs to.
        const path = random(2) ? payment?.id : `by-transaction/${payment?.transaction_id}`;
        return payment && books.delete(`/api/bill-payments/${path}`);
      },
      correctBill: async () => {
        const bill = pick(await listed('/api/bills'));
        return bill && books.put(`/api/bills/${bill.id}`, { discount_amount: random(3) });
      },
      deleteBill: async () => {
        const bill = pick(await listed('/api/bills'));
        return bill && books.delete(`/api/bills/${bill.id}`);
      },
    };
    names = Object.keys(steps);
    for (let step = 0; step < stepsEach; step += 1) {
      // The first four steps only enter and pay bills, so that the others find something to work
      // on. Later one step in four is still kept for these two, which makes them a little over a
      // third of all later steps.
      const name = step < 4 || random(4) === 0 ? pick(['bill', 'pay']) : pick(Object.keys(steps));
      const answer = await steps[name]!();
      if (!answer) continue;
      // A refusal is a proper answer here, because the list a step read may be out of date when it
      // writes. Only a status of 500 or more fails the test.
      assert.ok(answer.status < 500, `${name}: ${JSON.stringify(answer.body)}`);
      if (answer.status < 300) outcomes.add(name);
    }
  };
  // The function names the steps that no client has yet got accepted. It must be evaluated late,
  // as both names and outcomes fill up while the crowd works.
  await letCrowdWork(clients, work, () => names.filter((name) => !outcomes.has(name)));
  const owed = await readPayables(books.companyId);
  // Settled vendors are dropped before comparing, because deepEqual wants the same names on both
  // sides. A vendor with any balance must therefore appear in the payables with exactly that
  // amount.
  const vendors = (await books.get('/api/vendors')).body.filter((vendor: any) => vendor.balance !== 0);
  assert.deepEqual(Object.fromEntries(vendors.map((vendor: any) => [vendor.vendor_name, vendor.balance])), owed);
});
