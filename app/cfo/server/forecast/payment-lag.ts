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

/** From the whole history, or from what was paid in some days. */
export async function resolvePaymentLag(
  client: Runner,
  companyId: number,
  { payment_lag_mode: mode, payment_lag_days: days }: Pick<Forecast, 'payment_lag_mode' | 'payment_lag_days'>,
  paidIn: { from: string; to: string } | null = null,
): Promise<PaymentLag> {
  const none = { effectiveMode: 'due_date', companyMedian: 0, byCustomer: new Map(), sampleSize: 0 } as const;
  if (mode === 'due_date') return none;
  if (mode === 'fixed') return { ...none, effectiveMode: 'fixed', companyMedian: days };
  const { company, byCustomer } = await readLags(client, companyId, paidIn);
  const sampleSize = countOf(company);
  if (sampleSize < COMPANY_MIN_SAMPLE) {
    const reason = `Only ${sampleSize} settled invoice(s) on file — need ${COMPANY_MIN_SAMPLE} before payment history means anything. Using due dates.`;
    return { ...none, sampleSize, reason };
  }
  const own = [...byCustomer].filter(([, lags]) => countOf(lags) >= CUSTOMER_MIN_SAMPLE);
  return {
    effectiveMode: 'historical',
    companyMedian: medianOf(company),
    byCustomer: new Map(own.map(([customerId, lags]) => [customerId, medianOf(lags)])),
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

/** How many invoices were paid so many days late. */
type Lags = Map<number, number>;

/** An invoice counts once, with its last payment, however many parts it was paid in. */
async function readLags(
  client: Runner,
  companyId: number,
  paidIn: { from: string; to: string } | null,
): Promise<{ company: Lags; byCustomer: Map<number, Lags> }> {
  // Counted, not sorted: there are hundreds of thousands of invoices, and few different delays.
  const { rows } = await client.query<{ customer_id: number | null; lag: number; invoices: number }>(
    `SELECT customer_id, lag, count(*)::integer AS invoices
     FROM (
       SELECT DISTINCT ON (invoice.id) customer_id, payment_date - due_date AS lag
       FROM invoice_payment_rows payment JOIN invoices invoice ON invoice.id = payment.invoice_id
       WHERE payment.company_id = $1 AND invoice.company_id = $1 AND due_date IS NOT NULL AND payment_date IS NOT NULL
         AND ($2::date IS NULL OR payment_date BETWEEN $2 AND $3)
       ORDER BY invoice.id, payment_date DESC
     ) settled GROUP BY customer_id, lag`,
    [companyId, paidIn?.from ?? null, paidIn?.to ?? null],
  );
  const [company, byCustomer] = [new Map() as Lags, new Map<number, Lags>()];
  const add = (lags: Lags, lag: number, invoices: number) => lags.set(lag, (lags.get(lag) ?? 0) + invoices);
  for (const { customer_id: id, lag, invoices } of rows) {
    add(company, lag, invoices);
    if (id === null) continue;
    const own = byCustomer.get(id) ?? new Map();
    byCustomer.set(id, add(own, lag, invoices));
  }
  return { company, byCustomer };
}

const countOf = (lags: Lags) => lags.values().reduce((sum, invoices) => sum + invoices, 0);

/** In whole days. Between two, halves go up: −2.5 days are −2. */
function medianOf(lags: Lags): number {
  const count = countOf(lags);
  const sorted = [...lags].sort(([one], [other]) => one - other);
  const at = (position: number) => {
    let index = 0;
    for (let passed = sorted[0]![1]; passed <= position; passed += sorted[index]![1]) index += 1;
    return sorted[index]![0];
  };
  return Math.floor((at(Math.floor((count - 1) / 2)) + at(Math.floor(count / 2))) / 2 + 0.5) + 0;
}
