// Charges of which nobody knows yet what became of them: their answer was lost, their money is on its way, or their payer is
// still at it.
import { actAs } from '../../../frame/server/audit.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { settleCardCharge } from './card-intents.ts';
import {
  isAbandoned,
  type KeptCharge,
  keepCharge,
  type NewCharge,
  readChargesAt,
  readChargesBeside,
  readChargesFor,
  readOpenCharges,
} from './charge-store.ts';
import { settlePaypalCharge } from './paypal-orders.ts';

/** Asks the gateways about all whose requests are over. */
export async function settleOpenCharges(): Promise<void> {
  for (const charge of await readOpenCharges()) await settle(charge, false);
}

/** For records that hold something while they wait for their money: charges that only wait for a card's owner are given up. */
export async function settleChargesFor(purpose: string, ids: readonly number[]): Promise<void> {
  for (const charge of await readChargesFor(purpose, ids)) await settle(charge, true);
}

/**
 * Before the keys of a gateway go: nobody can ask it afterwards, so no card's owner may confirm a charge then. False while there
 * is one left of which it hasn't said what became.
 */
export async function settleChargesAt(companyId: number, gatewayId: number | null): Promise<boolean> {
  const charges = await readChargesAt(companyId, gatewayId);
  await Promise.all(charges.map((charge) => settle(charge, true)));
  return (await readChargesAt(companyId, gatewayId)).every(isAbandoned);
}

/**
 * Writes down what is to be charged, so that nobody else pays it meanwhile. Where others leave too little open, the gateways
 * say whether they still do.
 */
export async function claimInvoices(charge: NewCharge): Promise<KeptCharge> {
  const kept = await keepCharge(charge);
  if (kept) return kept;
  for (const other of await readChargesBeside(charge)) await settle(other, true);
  const keptNow = await keepCharge(charge);
  if (keptNow) return keptNow;
  const isBeingPaid = (await readChargesBeside(charge)).length > 0;
  throw new Refusal(
    409,
    isBeingPaid
      ? 'Nothing was charged: somebody else is paying this at the moment. Please try again in two minutes.'
      : 'Nothing was charged: less is owed now than this payment.',
    { success: false },
  );
}

async function settle(charge: KeptCharge, isInTheWay: boolean): Promise<void> {
  const actor = { id: charge.user_id ?? 0, ip: '' };
  const author = { companyId: charge.company_id, userId: charge.user_id, actor };
  const ask = charge.gateway_provider === 'stripe' ? settleCardCharge : settlePaypalCharge;
  try {
    await actAs(actor, () => ask(author, charge, isInTheWay));
  } catch (error) {
    console.warn(`[Gateway] charge ${charge.gateway_charge_id}: ${(error as Error).message}`);
  }
}
