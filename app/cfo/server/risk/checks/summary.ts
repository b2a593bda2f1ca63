// Flags about the whole: few customers, old receivables, one vendor.
import {
  type Concentration,
  type ReceivablesRisk,
  type RiskFlag,
  thresholds,
  type VendorReliance,
} from '../../../common/risk/risk.ts';
import { written } from './check.ts';

/**
 * Figures that were worked out beforehand; nothing is read from the database here.
 */
export interface Measures {
  concentration: Concentration;
  receivables: ReceivablesRisk;
  vendors: VendorReliance;
}

/** A level that moves by ten points is another finding: who has explained the first one is told of it. */
const bandOf = (share: number): string => String(Math.floor(share / 10) * 10);

/** Shares of next to nothing say nothing. */
export function summaryFlags({ concentration, receivables, vendors }: Measures, materiality: number): RiskFlag[] {
  // Gives 0 where the base is below five times materiality or the share is unknown, so the
  // comparisons below need no case for null. At a materiality of 1,000, a base of 4,999 counts as
  // 0 and one of 5,000 keeps its share.
  const shareOn = (base: number, share: number | null) => (base < 5 * materiality ? 0 : (share ?? 0));
  const { total_revenue: revenue, top1, top5 } = concentration;
  // These flags belong to no entry. With `transaction_id` null, applyDismissals counts an urgent
  // one by its key, as a matter of its own.
  const whole = { date: null, transaction_id: null };
  const flags: RiskFlag[] = [];
  const ofLargest = shareOn(revenue, top1.share);
  // The customer is null when no revenue is linked to one. A share of 34.6 for customer 7 gives
  // the key 'concentration:top1:7:30'; at 41 it ends in 40, and an earlier dismissal no longer
  // covers it.
  if (ofLargest > thresholds.top1Pct && top1.customer) {
    const { id, name } = top1.customer;
    flags.push({
      key: `concentration:top1:${id}:${bandOf(ofLargest)}`,
      check: 'concentration',
      severity: 'high',
      title: `${name} is ${ofLargest.toFixed(1)}% of revenue`,
      explanation: `${name} accounted for ${written(top1.amount)} of ${written(revenue)} trailing-12-month revenue, above the ${thresholds.top1Pct}% guide. Losing or renegotiating this one relationship would move results materially.`,
      ...{ amount: top1.amount, ...whole },
    });
  }
  const ofFive = shareOn(revenue, top5.share);
  // The key names no customers, so a change among the five within the same band of ten points
  // stays the same finding.
  if (ofFive > thresholds.top5Pct)
    flags.push({
      key: `concentration:top5:${bandOf(ofFive)}`,
      check: 'concentration',
      severity: 'medium',
      title: `Top five customers are ${ofFive.toFixed(1)}% of revenue`,
      explanation: `The five largest customers produced ${written(top5.amount)} of ${written(revenue)} trailing-12-month revenue, above the ${thresholds.top5Pct}% guide.`,
      ...{ amount: top5.amount, ...whole },
    });
  const { owed, over_90, pct_over_90 } = receivables;
  // Measured against `owed`, which leaves out prepayments, and not against the net total of the
  // aging report.
  const old = shareOn(owed, pct_over_90);
  // Reaching the threshold is enough here, while the shares of customers and vendors must exceed
  // theirs.
  if (old >= thresholds.arOver90WarnPct && over_90 > 0)
    flags.push({
      key: `ar:over90:${bandOf(old)}`,
      check: 'ar_aging',
      severity: old >= thresholds.arOver90HighPct ? 'high' : 'medium',
      title: `${old.toFixed(1)}% of receivables are over 90 days past due`,
      explanation: `${written(over_90)} of ${written(owed)} open receivables is more than 90 days past due. Balances this old are collected far less often; review them for follow-up or an allowance for doubtful accounts.`,
      ...{ amount: over_90, ...whole },
    });
  // The base is spend with named vendors, as the explanation says.
  const ofVendor = shareOn(vendors.total_spend, vendors.top1.share);
  if (ofVendor > thresholds.topVendorPct && vendors.top1.vendor) {
    const { id, name } = vendors.top1.vendor;
    flags.push({
      key: `vendor:top1:${id}:${bandOf(ofVendor)}`,
      check: 'vendor_reliance',
      severity: 'medium',
      title: `${name} is ${ofVendor.toFixed(1)}% of vendor spend`,
      explanation: `${written(vendors.top1.amount)} of ${written(vendors.total_spend)} trailing-12-month spend with named vendors went to ${name}. A disruption at this supplier would reach a large part of operations.`,
      ...{ amount: vendors.top1.amount, ...whole },
    });
  }
  // Empty when nothing stands out, which is an ordinary result.
  return flags;
}
