// Payments that customers make in portals and on public pages, where nobody of the company is at work.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { GatewayProvider } from '../../common/gateways.ts';
import { type GatewayPayment, recordGatewayInvoicePayment } from '../payments/gateway-payments.ts';
import type { GatewayRow } from './gateway-row.ts';
import { subscriptionDepositAccountId } from './gateway-settings.ts';

type Amount = number | string;

/**
 * Books a payment of one invoice that a gateway has confirmed, once for each of the gateway's ids. When it throws, nothing
 * was written, and the caller keeps the charge with `logPortalPaymentNotBooked`.
 */
export async function recordPortalGatewayPayment(
  companyId: number,
  invoiceId: number,
  amount: Amount,
  gateway: Pick<GatewayRow, 'deposit_to_account_id' | 'fee_expense_account_id'>,
  gatewayProvider: GatewayProvider,
  gatewayTransactionId: string,
  fee: Amount | null,
  method: string,
  memo: string | null,
): Promise<GatewayPayment> {
  const userId = await findCreator(companyId);
  return journalTransaction(async (client) => {
    const depositAccountId = await subscriptionDepositAccountId(client, companyId, gateway);
    if (depositAccountId === null)
      throw badRequest(
        'no deposit account is set on the payment gateway and the company has no Undeposited Funds account',
      );
    return recordGatewayInvoicePayment(client, {
      companyId,
      invoiceId,
      amount,
      paymentDate: todayLocal(),
      depositAccountId,
      fee: fee ?? 0,
      feeAccountId: gateway.fee_expense_account_id,
      gatewayProvider,
      gatewayTransactionId,
      method,
      reference: gatewayTransactionId,
      memo,
      userId,
    });
  });
}

/** The company's owner, else its member with the most power. */
export async function findCreator(companyId: number): Promise<number | null> {
  const { rows } = await database.query<{ id: number | null }>(
    `SELECT COALESCE(created_by, (
       SELECT user_id FROM company_users WHERE company_id = $1 ORDER BY role_id NULLS LAST, user_id LIMIT 1
     )) AS id FROM companies WHERE id = $1`,
    [companyId],
  );
  return rows[0]?.id ?? null;
}
