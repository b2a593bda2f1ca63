// How late customers really pay. Due dates alone would promise cash that comes weeks later.
import type { Runner } from '../../../frame/server/database.ts';
import type { Forecast, ForecastRun } from '../../common/forecast/forecast.ts';

const COMPANY_MIN_SAMPLE = 5;
const CUSTOMER_MIN_SAMPLE = 3;

export interface PaymentLag {
  effectiveMode: Forecast['payment_lag_mode'];
  /** For every customer without days of their own. */
  companyMedian: number;
  byCustomer: ReadonlyMap<number, number>;
  sampleSize: number;
  /** Why the history isn't used. */
  reason?: string;
}

export async function resolvePaymentLag(
  client: Runner,
  companyId: number,
  { payment_lag_mode: mode, payment_lag_days: days }: Pick<Forecast, 'payment_lag_mode' | 'payment_lag_days'>,
): Promise<PaymentLag> {
  const none = { effectiveMode: 'due_date', companyMedian: 0, byCustomer: new Map(), sampleSize: 0 } as const;
  if (mode === 'due_date') return none;
  if (mode === 'fixed') return { ...none, effectiveMode: 'fixed', companyMedian: days };
  const habits = await readHabits(client, companyId);
  const company = habits.find(({ is_company }) => is_company);
  const sampleSize = company?.invoices ?? 0;
  if (sampleSize < COMPANY_MIN_SAMPLE) {
    const reason = `Only ${sampleSize} settled invoice(s) on file — need ${COMPANY_MIN_SAMPLE} before payment history means anything. Using due dates.`;
    return { ...none, sampleSize, reason };
  }
  const own = habits.filter(({ customer_id, invoices }) => customer_id !== null && invoices >= CUSTOMER_MIN_SAMPLE);
  return {
    effectiveMode: 'historical',
    companyMedian: wholeDays(company!.median_days),
    byCustomer: new Map(own.map(({ customer_id, median_days }) => [customer_id!, wholeDays(median_days)])),
    sampleSize,
  };
}

export function lagForCustomer({ companyMedian, byCustomer }: PaymentLag, customerId: number | null): number {
  return byCustomer.get(customerId ?? 0) ?? companyMedian;
}

export function describeLag({
  effectiveMode,
  companyMedian,
  byCustomer,
  reason,
}: PaymentLag): ForecastRun['meta']['payment_lag'] {
  return {
    effective_mode: effectiveMode,
    company_median_days: companyMedian,
    customers_with_own_history: byCustomer.size,
    ...(reason && { reason }),
  };
}

interface Habit {
  customer_id: number | null;
  is_company: boolean;
  invoices: number;
  median_days: number;
}

/** An invoice counts once, with its last payment, however many parts it was paid in. */
async function readHabits(client: Runner, companyId: number): Promise<Habit[]> {
  const { rows } = await client.query<Habit>(
    `SELECT customer_id, grouping(customer_id) = 1 AS is_company, count(*)::integer AS invoices,
       percentile_cont(0.5) WITHIN GROUP (ORDER BY lag) AS median_days
     FROM (
       SELECT customer_id, max(payment_date) - due_date AS lag
       FROM invoice_payment_rows payment JOIN invoices invoice ON invoice.id = payment.invoice_id
       WHERE payment.company_id = $1 AND invoice.company_id = $1 AND due_date IS NOT NULL AND payment_date IS NOT NULL
       GROUP BY invoice.id
     ) settled
     GROUP BY GROUPING SETS ((customer_id), ())`,
    [companyId],
  );
  return rows;
}

/** Halves go up: −2.5 days are −2. */
const wholeDays = (median: number) => Math.floor(median + 0.5) + 0;
