// Deals of brokers and how their commission is parted, as server and page work it out alike. Amounts in rows are decimals as text.
import { centsToNumber, sumPercentages, toCents } from '../../frame/common/money.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export const dealSides = ['listing', 'buyer', 'dual'] as const;
export const dealStatuses = { pending: 'Pending', closed: 'Closed', fell_through: 'Fell through' } as const;
export type DealStatus = keyof typeof dealStatuses;

/** A row of `re_deals`. */
export interface Deal {
  id: number;
  deal_number: string;
  property_address: string;
  side: (typeof dealSides)[number];
  customer_id: number | null;
  sales_rep_id: number | null;
  sale_price: string | null;
  commission_rate: string | null;
  /** Goes before price and rate. */
  gross_commission: string | null;
  agent_split_percent: string | null;
  referral_fee: string;
  referral_vendor_id: number | null;
  earnest_money_amount: string | null;
  contract_date: string | null;
  expected_closing_date: string | null;
  closed_date: string | null;
  notes: string | null;
  status: DealStatus;
  closing_transaction_id: number | null;
  commission_received_transaction_id: number | null;
  commission_received_date: string | null;
  /** Settles what the check was less or more than the commission. */
  difference_transaction_id: number | null;
  updated_at: string;
}

export interface DealSplit {
  gross: number | null;
  referral: number;
  agentPct: number | null;
  agentShare: number;
  brokerageNet: number | null;
}

export interface ListedDeal extends Deal {
  customer_name: string | null;
  agent_name: string | null;
  agent_initials: string | null;
  referral_vendor_name: string | null;
  /** What the client has in trust, for this deal or not. */
  escrow_balance: number;
  /** What the check lacks of the commission, or below 0 what it was more. 0 once that is settled. */
  commission_open: number;
  split: DealSplit;
}

/** After a step that posts. */
export interface DealStep {
  id: number;
  success: true;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

export type ReceivedCommission = DealStep & Pick<ListedDeal, 'commission_open'>;

export interface Pipeline {
  from: string;
  to: string;
  pending: ListedDeal[];
  closed: ListedDeal[];
  totals: {
    pending_volume: number;
    pending_gross_commission: number;
    closed_volume: number;
    closed_gross_commission: number;
    closed_brokerage_net: number;
  };
}

type Figure = string | number | null | undefined;

export interface SplitTerms {
  gross_commission?: Figure;
  sale_price?: Figure;
  commission_rate?: Figure;
  referral_fee?: Figure;
  agent_split_percent?: Figure;
}

const isGiven = (figure: Figure): figure is string | number => figure !== null && figure !== undefined && figure !== '';
const percentOf = (cents: number, percent: string | number) => sumPercentages([{ cents, percent }]);

/** The referral comes off the top, then the agent gets a share of the rest. Nothing is kept above 0. */
export function computeDealSplit(deal: SplitTerms): DealSplit {
  const { gross, referral, agentShare, net } = splitCents(deal);
  return {
    gross: gross === null ? null : centsToNumber(gross),
    referral: centsToNumber(referral),
    agentPct: isGiven(deal.agent_split_percent) ? Number(deal.agent_split_percent) : null,
    agentShare: centsToNumber(agentShare),
    brokerageNet: net === null ? null : centsToNumber(net),
  };
}

export function splitCents(deal: SplitTerms) {
  const { gross_commission, sale_price, commission_rate, agent_split_percent } = deal;
  const gross = isGiven(gross_commission)
    ? toCents(gross_commission)
    : isGiven(sale_price) && isGiven(commission_rate)
      ? percentOf(toCents(sale_price) ?? 0, commission_rate)
      : null;
  const referral = toCents(deal.referral_fee) ?? 0;
  const agentShare =
    gross !== null && isGiven(agent_split_percent) ? percentOf(gross - referral, agent_split_percent) : 0;
  return { gross, referral, agentShare, net: gross === null ? null : gross - referral - agentShare };
}
