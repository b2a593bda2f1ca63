// Which of the money that customers owe is old, and how much of it will come in soon.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { AgedInvoice } from '../../../reports/common/open-documents.ts';
import { readReceivablesAging } from '../../../reports/server/lists/open-documents.ts';
import { type ReceivablesRisk, thresholds } from '../../common/risk/risk.ts';
import { lagForCustomer, resolvePaymentLag } from '../forecast/payment-lag.ts';
import { shareOf } from './concentration.ts';

/**
 * Customers listed with overdue money, largest first.
 */
const listed = 5;

/** The totals are those of the aging report, in which money that pays nothing yet stands below 0. */
export async function readReceivablesRisk(client: Runner, companyId: number, asOf: string): Promise<ReceivablesRisk> {
  const aging = await readReceivablesAging(client, { companyId, query: {}, body: undefined }, asOf);
  const { total, ...buckets } = aging.totals;
  const rows = Object.values(aging.agingBuckets).flat();
  // Rows not yet due are left out before adding up, so a customer's amount here can be less than
  // all they owe.
  const overdue = sumByCustomer(rows.filter(({ daysOverdue }) => daysOverdue > 0));
  // Added up in whole cents; `over60` includes what is over 90 days.
  const over90 = toCents(buckets.days90Plus)!;
  const over60 = over90 + toCents(buckets.days61_90)!;
  // What customers have paid ahead would make a small whole of which old invoices are several times as much.
  const owed = rows.reduce((cents, { amountDue }) => cents + Math.max(0, toCents(amountDue)!), 0);
  return {
    ...{ total, owed: centsToNumber(owed), over_60: centsToNumber(over60), pct_over_60: shareOf(over60, owed) },
    ...{ over_90: centsToNumber(over90), pct_over_90: shareOf(over90, owed), buckets },
    overdue_customers: overdue.slice(0, listed).map(({ cents, ...customer }) => {
      return { ...customer, amount: centsToNumber(cents) };
    }),
    ...(await expectCollections(client, companyId, asOf, rows)),
  };
}

/**
 * Invoices without a customer share the null key and appear as one line. A customer whose sum
 * isn't above 0 is dropped.
 */
function sumByCustomer(invoices: readonly AgedInvoice[]) {
  const sums = new Map<number | null, { id: number | null; name: string; cents: number }>();
  for (const { customerId: id, customerName, amountDue } of invoices) {
    const customer = sums.get(id) ?? { id, name: customerName ?? 'No customer', cents: 0 };
    customer.cents += toCents(amountDue)!;
    sums.set(id, customer);
  }
  return [...sums.values()].filter(({ cents }) => cents > 0).sort((one, other) => other.cents - one.cents);
}

/** Each invoice when its customer usually pays. What customers have paid ahead is taken off their oldest invoices. */
async function expectCollections(
  client: Runner,
  companyId: number,
  asOf: string,
  rows: readonly AgedInvoice[],
): Promise<Pick<ReceivablesRisk, 'expected' | 'at_risk'>> {
  const habit = { payment_lag_mode: 'historical', payment_lag_days: 0 } as const;
  const history = { from: addMonths(asOf, -thresholds.historyMonths), to: asOf };
  // Resolved once for the company; the lag of the single customer is picked from it for each
  // invoice below.
  const lag = await resolvePaymentLag(client, companyId, habit, history);
  // Negative rows, turned into positive cents that the loop over the invoices uses up.
  const paidAhead = new Map<number | null, number>();
  for (const { customerId, amountDue } of rows)
    if (amountDue < 0) paidAhead.set(customerId, (paidAhead.get(customerId) ?? 0) - toCents(amountDue)!);
  // The spans overlap: money expected on day 45 counts in the 60 and the 90 days, but not in the
  // 30.
  const ends = [30, 60, 90].map((days) => addDays(asOf, days));
  const expected = ends.map(() => 0);
  let doubtful = 0;
  const invoices = rows.filter(({ amountDue }) => amountDue > 0);
  // Most overdue first, as prepaid money must meet the oldest invoice before the others. With 500
  // paid ahead and invoices of 300 and then 400, nothing is left of the first and 200 of the
  // second.
  for (const { customerId, amountDue, dueDate, invoiceDate, daysOverdue } of invoices.toSorted(
    (one, other) => other.daysOverdue - one.daysOverdue,
  )) {
    const used = Math.min(paidAhead.get(customerId) ?? 0, toCents(amountDue)!);
    if (used > 0) paidAhead.set(customerId, paidAhead.get(customerId)! - used);
    const cents = toCents(amountDue)! - used;
    // Too old to be counted on: what is left of it goes to `at_risk` and into none of the three
    // spans. Prepaid money has been taken off already, so it lowers this sum too.
    if (daysOverdue > thresholds.doubtfulDays) {
      doubtful += cents;
      continue;
    }
    // Without a due date the lag runs from the invoice date. A day that is already past lies
    // before all three ends, so an overdue invoice that isn't doubtful counts in each span.
    const day = addDays(dueDate ?? invoiceDate, lagForCustomer(lag, customerId));
    ends.forEach((end, index) => {
      if (day <= end) expected[index]! += cents;
    });
  }
  const [next_30, next_60, next_90] = expected.map(centsToNumber) as [number, number, number];
  return { expected: { next_30, next_60, next_90 }, at_risk: centsToNumber(doubtful) };
}
