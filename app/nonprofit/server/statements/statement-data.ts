// What a donor gave in a year, as their tax return needs it: gifts of money, gifts of goods, and what they got in return.
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { Contribution, Donor } from '../../common/gifts.ts';
import { type Letterhead, orgLetterhead } from '../papers/org-paper.ts';
import { daysOfYear } from '../years.ts';

export interface StatementGift extends Contribution {
  fund_name: string | null;
  /** Of its entry. */
  txn_description: string | null;
  reference_number: string | null;
}

export interface StatementData {
  org: Letterhead;
  donor: Donor;
  year: number;
  cash: StatementGift[];
  noncash: StatementGift[];
  totalCash: number;
  /** Of each gift, at most the gift itself: a dinner that was worth more takes nothing off another gift. */
  totalGoodsServices: number;
  deductibleTotal: number;
  anyQuidProQuo: boolean;
  giftCount: number;
  /** Churches also give what has no price. */
  isChurch: boolean;
}

export async function getContributionStatementData(
  companyId: number,
  donorId: number,
  year: number,
): Promise<StatementData> {
  const org = await orgLetterhead(companyId);
  const donors = await database.query<Donor & { is_church: boolean }>(
    `SELECT donor.*, EXISTS (SELECT FROM ch_funds WHERE company_id = $2) AS is_church
     FROM donors donor WHERE id = $1 AND company_id = $2`,
    [donorId, companyId],
  );
  if (!donors.rows[0]) throw notFound('Donor not found');
  const { is_church: isChurch, ...donor } = donors.rows[0];
  const { rows: gifts } = await database.query<StatementGift>(
    `SELECT gift.*, fund.name AS fund_name, entry.description AS txn_description, entry.reference_number
     FROM contribution_details gift
     LEFT JOIN ch_funds fund ON fund.id = church_fund_id
     LEFT JOIN transactions entry ON entry.id = transaction_id
     WHERE gift.company_id = $1 AND donor_id = $4 AND contribution_date BETWEEN $2 AND $3 AND NOT gift.is_voided
     ORDER BY contribution_date, gift.id`,
    [companyId, ...daysOfYear(year), donorId],
  );
  const cash = gifts.filter((gift) => !gift.is_noncash);
  const total = sumCents(cash.map((gift) => gift.amount));
  const received = cash.reduce((sum, gift) => sum + receivedCents(gift), 0);
  return {
    org,
    donor,
    year,
    cash,
    noncash: gifts.filter((gift) => gift.is_noncash),
    totalCash: centsToNumber(total),
    totalGoodsServices: centsToNumber(received),
    deductibleTotal: centsToNumber(total - received),
    anyQuidProQuo: cash.some((gift) => gift.is_quid_pro_quo),
    giftCount: gifts.length,
    isChurch,
  };
}

function receivedCents({ is_quid_pro_quo, amount, goods_services_fmv }: Contribution): number {
  return is_quid_pro_quo ? Math.min(toCents(goods_services_fmv) ?? 0, Math.max(toCents(amount)!, 0)) : 0;
}
