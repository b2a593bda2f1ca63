// What a customer has paid or got credited and not used yet.
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { CustomerCredit } from '../../common/credits.ts';
import type { CustomerPayment } from '../../common/payments.ts';

/**
 * One shape for both sources, so that a form can offer them in a single list. The ids come from
 * two separate lists: tell entries apart by `type` and `id` together.
 */
export interface UnusedMoney {
  type: 'credit' | 'payment';
  id: number;
  name: string;
  date: string;
  /** In US dollars. */
  leftCents: number;
}

/**
 * Both lists are read at once, and if either request fails, the whole call fails.
 */
export async function readUnusedMoney(customerId: number): Promise<UnusedMoney[]> {
  const [credits, payments] = await Promise.all([
    request<CustomerCredit[]>('GET', `/api/customers/${customerId}/credits`),
    request<CustomerPayment[]>('GET', `/api/customers/${customerId}/payments`),
  ]);
  // Credits come first, then payments, not sorted by date. Voided payments are dropped, and so is
  // whatever has nothing left: an amount that gives no cents counts as 0 and falls out with the
  // used-up ones.
  return [
    ...credits.map((credit) => ({
      type: 'credit' as const,
      id: credit.id,
      name: `Credit ${credit.credit_number}`,
      date: credit.credit_date,
      leftCents: toCents(credit.remaining_balance) ?? 0,
    })),
    ...payments
      .filter((payment) => !payment.voided_at)
      .map((payment) => ({
        type: 'payment' as const,
        id: payment.id,
        name: `Payment ${payment.payment_number}`,
        date: payment.payment_date,
        leftCents: toCents(payment.unapplied_amount) ?? 0,
      })),
  ].filter(({ leftCents }) => leftCents > 0);
}
