// Deals: one transaction each in which the brokerage earns a commission.
import { takeNumber } from '../../../documents/server/numbers.ts';
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { decimalColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { computeDealSplit, type Deal, type DealSplit, dealSides } from '../../common/deals.ts';

/**
 * The row as the server reads it. `gross_before_closing` holds what the gross commission was
 * before `closeDeal` fixed it, and it goes back there on reopening.
 */
export type DealRow = Omit<Deal, 'updated_at'> & { updated_at: Date; gross_before_closing: string | null };

const money = { digits: 15, decimals: 2 };
const percent = { digits: 9, decimals: 4 };

/**
 * What a body may set. Status, deal number, closing date and the ids of entries are left out, as
 * numbering and the steps write those. An unknown `side` is read as null, which `withoutEmpty`
 * then drops.
 */
const columns: BodyColumns = {
  property_address: [readText],
  side: [(value) => dealSides.find((side) => side === value) ?? null],
  customer_id: [readReference],
  sales_rep_id: [readReference],
  sale_price: [decimalColumn('The sale price', money)],
  commission_rate: [decimalColumn('The commission rate', percent)],
  gross_commission: [decimalColumn('The gross commission', money)],
  agent_split_percent: [decimalColumn('The agent split', percent)],
  referral_fee: [decimalColumn('The referral fee', money)],
  referral_vendor_id: [readReference],
  earnest_money_amount: [decimalColumn('The earnest money', money)],
  contract_date: [readDay],
  expected_closing_date: [readDay],
  notes: [readText],
};

export async function createDeal(
  client: Transaction,
  author: Author,
  body: unknown,
): Promise<DealRow & { split: DealSplit }> {
  const { companyId, userId, actor } = author;
  const given = readColumns(fieldsOf(body), columns);
  if (!given.property_address) throw badRequest('Enter the property address');
  // Has to come before the insert and before `usualSplit`, which looks the agent up by id alone
  // and relies on this check for the company.
  await requireParties(client, companyId, given);
  // A split that is missing or emptied falls back to the agent's usual one, while an entered 0
  // stays 0. With a usual split of 60 and none given, the deal is stored with 60.
  const deal = await insertRow<DealRow>(client, 're_deals', companyId, {
    ...withoutEmpty(given),
    agent_split_percent: given.agent_split_percent ?? (await usualSplit(client, given.sales_rep_id)),
    deal_number: await takeNumber(client, companyId, numberingOf(todayLocal()), null),
    created_by: userId,
  });
  auditChange(
    client,
    companyId,
    actor,
    're_deal',
    deal.id,
    'create',
    `Deal ${deal.deal_number}: ${deal.property_address}`,
  );
  return { ...deal, split: computeDealSplit(deal) };
}

/** Each year begins with 0001. */
const numberingOf = (today: string) => ({
  type: 'deal',
  table: 're_deals',
  number: { column: 'deal_number', prefix: `RE-${today.slice(0, 4)}-`, beginsAnew: true },
});

/**
 * Gives null without an agent or without a usual percentage; the deal then has no agent share
 * until a split is entered.
 */
async function usualSplit(client: Transaction, repId: unknown): Promise<string | null> {
  if (!repId) return null;
  const { rows } = await client.query<{ default_commission_percent: string | null }>(
    'SELECT default_commission_percent FROM sales_reps WHERE id = $1',
    [repId],
  );
  return rows[0]?.default_commission_percent ?? null;
}

/**
 * Changes only the fields that were sent. Unlike `createDeal`, it doesn't look up the usual split,
 * so a new agent leaves the stored percentage as it is.
 */
export async function changeDeal(
  client: Transaction,
  { companyId, actor }: Author,
  id: number,
  body: unknown,
): Promise<DealRow & { split: DealSplit }> {
  const fields = fieldsOf(body);
  // The caller's `updated_at` goes along here, which the steps don't do when they hold a deal.
  const stored = await holdDeal(client, companyId, id, fields.updated_at);
  // A closed deal's figures must keep matching its posted entry. Deals that fell through can still
  // be edited.
  if (stored.status === 'closed')
    throw new Refusal(
      422,
      'Closed deals are locked — the commission journal already posted. Reverse the closing first if the figures were wrong.',
    );
  const given = readColumns(fields, columns);
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  // Null means the address was sent empty, which is refused. If it wasn't sent at all, the stored
  // one stays.
  if (given.property_address === null) throw badRequest('Enter the property address');
  await requireParties(client, companyId, given);
  const changes = { ...withoutEmpty(given), updated_at: new Date() };
  const deal = (await updateRow<DealRow>(client, 're_deals', companyId, id, changes))!;
  auditChange(client, companyId, actor, 're_deal', id, 'update', `Deal ${deal.deal_number} changed`);
  return { ...deal, split: computeDealSplit(deal) };
}

/**
 * Whatever changes an existing deal goes through here first, so its status is tested on the row
 * held in the same transaction.
 */
export const holdDeal = (client: Transaction, companyId: number, id: number, updatedAt?: unknown): Promise<DealRow> =>
  holdRecord<DealRow>(client, 're_deals', companyId, id, updatedAt, 'Deal not found');

/** What the commission check was less than the deal has posted, of a row `deal`. */
export const openCommissionSql = `CASE
  WHEN commission_received_transaction_id IS NULL OR difference_transaction_id IS NOT NULL THEN 0
  ELSE gross_commission - (
    SELECT sum(debit) FROM transaction_entries WHERE transaction_id = deal.commission_received_transaction_id
  ) END`;

/**
 * Customer, agent and referrer have to belong to the same company as the deal, or it could point
 * at the records of another one.
 */
function requireParties(client: Transaction, companyId: number, given: Columns): Promise<void> {
  const { customer_id, sales_rep_id, referral_vendor_id } = given;
  return requireOwn(client, companyId, {
    ...{ customers: [customer_id], sales_reps: [sales_rep_id], vendors: [referral_vendor_id] },
  });
}

/** These always have a value. */
function withoutEmpty({ side, referral_fee, ...given }: Columns): Columns {
  // An empty side is left out, so a change keeps the stored one. An emptied referral fee becomes
  // '0', while one that wasn't sent stays untouched: side null with fee null writes just the fee
  // '0'.
  return {
    ...given,
    ...(side ? { side } : {}),
    ...(referral_fee === undefined ? {} : { referral_fee: referral_fee ?? '0' }),
  };
}
