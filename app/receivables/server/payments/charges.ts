// What a gateway has done already when a payment or sales receipt is booked.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';

/** All amounts are in US dollars. */
export interface Charge {
  provider: 'stripe' | 'paypal';
  /** The gateway's own id, under which the money is booked only once. */
  transactionId: string;
  /** What the gateway kept. */
  feeCents: number;
  /** Without one the fee goes to "Merchant Fees": otherwise the bank would never agree with its statement. */
  feeAccountId: number | null;
  /** What the customer paid on top of the payment for that fee. */
  surchargeCents?: number;
}

/** The columns that tell of it. */
export async function chargeColumns(client: Transaction, companyId: number, charge: Charge) {
  const { provider, transactionId, feeCents, feeAccountId, surchargeCents = 0 } = charge;
  const usual = { name: 'Merchant Fees', type: 'Expense' } as const;
  const hasFee = feeCents !== 0 || surchargeCents !== 0;
  return {
    gateway_provider: provider,
    gateway_transaction_id: transactionId,
    gateway_fee: centsToDecimal(feeCents),
    fee_account_id: hasFee ? (feeAccountId ?? (await findOrCreateAccount(client, companyId, usual))) : null,
  };
}
