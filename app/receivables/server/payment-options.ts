// How an invoice may be paid online, and what the card company takes for it.
import { centsToNumber, sumPercentages, toCents } from '../../frame/common/money.ts';
import { database, type Runner } from '../../frame/server/database.ts';

const restrictions = ['all', 'ach_only', 'card_only'] as const;
type Restriction = (typeof restrictions)[number];

export interface PaymentOptions {
  /** Null admits every method. */
  restrict: Restriction | null;
  /** Whether the customer pays the fee; null when neither invoice nor customer says so. */
  passFee: boolean | null;
}

/** What usual cards cost, for companies whose gateway says nothing else. */
const usualPercent = 2.9;
const usualFlat = 0.3;

/** What the invoice leaves open follows its customer. */
export async function resolveInvoicePaymentOptions(
  companyId: number,
  customerId: number | null,
  invoiceRestrict: unknown,
  invoicePassFee: unknown,
  client: Runner = database,
): Promise<PaymentOptions> {
  const restrict = readRestriction(invoiceRestrict);
  const passFee = readChoice(invoicePassFee);
  if (!customerId || (restrict !== null && passFee !== null)) return { restrict, passFee };
  const { rows } = await client.query<{ restriction: string | null; passes: boolean | null }>(
    `SELECT default_restrict_payment_methods AS restriction, default_pass_processing_fee AS passes
     FROM customers WHERE id = $1 AND company_id = $2`,
    [customerId, companyId],
  );
  return {
    restrict: restrict ?? readRestriction(rows[0]?.restriction),
    passFee: passFee ?? readChoice(rows[0]?.passes),
  };
}

export interface Gateway {
  id: number;
  default_fee_percentage: string | null;
  default_fee_flat: string | null;
}

export interface ProcessingFee {
  /** In the currency of the subtotal. */
  amount: number;
  pct: number;
  flat: number;
  gateway: Gateway | null;
}

/** By the rates of the company's first active gateway. */
export async function calculateProcessingFee(
  companyId: number,
  subtotal: number | string,
  client: Runner = database,
): Promise<ProcessingFee> {
  const { rows } = await client.query<Gateway>(
    `SELECT id, default_fee_percentage, default_fee_flat FROM payment_gateway_settings
     WHERE company_id = $1 AND is_active ORDER BY id LIMIT 1`,
    [companyId],
  );
  const gateway = rows[0] ?? null;
  const pct = Number(gateway?.default_fee_percentage) || usualPercent;
  const flat = Number(gateway?.default_fee_flat) || usualFlat;
  const percentage = sumPercentages([{ cents: toCents(subtotal) ?? 0, percent: pct }]);
  return { amount: centsToNumber(percentage + (toCents(flat) ?? 0)), pct, flat, gateway };
}

function readRestriction(value: unknown): Restriction | null {
  return restrictions.find((known) => known === value) ?? null;
}

function readChoice(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}
