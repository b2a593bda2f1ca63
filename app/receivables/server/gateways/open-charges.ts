// Asks the gateways what became of charges whose answer was lost or whose money was still on its way.
import { actAs } from '../../../frame/server/audit.ts';
import { settleCardCharge } from './card-charges.ts';
import { readOpenCharges } from './charge-store.ts';
import { settlePaypalCharge } from './paypal-payments.ts';

export async function settleOpenCharges(): Promise<void> {
  for (const charge of await readOpenCharges()) {
    const actor = { id: charge.user_id ?? 0, ip: '' };
    const author = { companyId: charge.company_id, userId: charge.user_id, actor };
    const settle = charge.gateway_provider === 'stripe' ? settleCardCharge : settlePaypalCharge;
    try {
      await actAs(actor, () => settle(author, charge));
    } catch (error) {
      console.warn(`[Gateway] charge ${charge.gateway_charge_id}: ${(error as Error).message}`);
    }
  }
}
