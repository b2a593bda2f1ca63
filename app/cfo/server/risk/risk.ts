// Where a company is exposed: few customers, old receivables, few vendors, and entries that somebody should look at.
import { addDays } from '../../../frame/common/dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import {
  checkLabels,
  type RiskCheck,
  type RiskFlag,
  type RiskReview,
  severities,
  thresholds,
} from '../../common/risk/risk.ts';
import { monthsBack } from '../account-figures.ts';
import { readBeginning } from '../kpis/kpis.ts';
import { type CheckContext, materialityOf, windowOf } from './checks/check.ts';
import { duplicateBills } from './checks/duplicate-bills.ts';
import { journalsToControlAccounts, roundNumbers, weekendPostings } from './checks/entries.ts';
import { summaryFlags } from './checks/summary.ts';
import { rareAccounts, vendorOutliers } from './checks/unusual.ts';
import { readConcentration } from './concentration.ts';
import { readReceivablesRisk } from './receivables.ts';
import { readVendorReliance } from './vendors.ts';

const longestWindow = 365;

/** From the report cache while the books stay as they are. */
export function readRisk(companyId: number, asOf: string, windowDays: number): Promise<RiskReview> {
  // Date and window are both in the key because either changes the result. Anything else that is
  // to shape the review must go into the key as well, or one caller would get what was computed
  // for another.
  return cachedReport(companyId, 'cfo-risk', async (client) => ({
    key: `risk2_${asOf}_${windowDays}`,
    compute: () => computeRisk(client, companyId, asOf, { windowDays }),
  }));
}

/** Whole days up to a year; anything else is what is usual. */
export function readWindowDays(value: unknown): number {
  // Numbers outside the range are not moved to its edge: 0, -5 and 400 all give the default, while
  // "90.7" gives 90. Missing or unreadable input becomes NaN, which fails both comparisons and
  // ends at the default too.
  const days = Math.trunc(Number(value));
  return days >= 1 && days <= longestWindow ? days : thresholds.windowDaysDefault;
}

export async function computeRisk(
  client: Runner,
  companyId: number,
  asOf: string,
  { windowDays = thresholds.windowDaysDefault as number } = {},
): Promise<RiskReview> {
  // The day after the same day a year earlier, so that day is not counted twice: as of 2026-06-15
  // the period starts on 2025-06-16.
  const ttm = { from: addDays(monthsBack(asOf, 12), 1), to: asOf };
  const concentration = await readConcentration(client, companyId, ttm);
  const receivables = await readReceivablesRisk(client, companyId, asOf);
  const vendors = await readVendorReliance(client, companyId, ttm);
  // Has to follow concentration, whose revenue it is worked out from, and come before the checks
  // and the summary, which both measure amounts against it.
  const materiality = materialityOf(concentration.total_revenue);
  const window = windowOf(asOf, windowDays);
  const { found, skipped } = await runChecks({ client, companyId, window, materiality });
  const summary = summaryFlags({ concentration, receivables, vendors }, materiality);
  // Summary flags join the lists of the single checks under their own check, so the limit, the
  // sorting and the counts below treat both kinds alike.
  for (const flag of summary) found.set(flag.check, [...(found.get(flag.check) ?? []), flag]);
  const { basis } = await readReportCompany(client, companyId);
  // Each list is cut to its limit before all flags are sorted together, so the order in which a
  // check returns its flags decides which of them survive. The counts per check are taken from the
  // uncut lists and can be higher than what is shown. Skipped checks are left out of the counts,
  // since a zero would read as nothing found.
  return {
    ...{ asOf, window: { ...window, days: windowDays }, ttm, materiality, thresholds },
    hasData: (await readBeginning(client, companyId, asOf)).hasData,
    companyAccountingMethod: basis,
    ...{ methods, concentration, receivables, vendors },
    flags: [...found.values()].flatMap((flags) => flags.slice(0, thresholds.maxFlagsPerCheck)).sort(byUrgency),
    checks: (Object.keys(checkLabels) as RiskCheck[])
      .filter((key) => !skipped.includes(key))
      .map((key) => ({ key, label: checkLabels[key], found: found.get(key)?.length ?? 0 })),
    checksSkipped: skipped,
  };
}

async function runChecks(context: CheckContext) {
  // The checks run one after another on the same client, each awaited before the next begins.
  const found = new Map<RiskCheck, RiskFlag[]>([
    ['duplicate_bill', await duplicateBills(context)],
    ['journal_to_control', await journalsToControlAccounts(context)],
    ['vendor_outlier', await vendorOutliers(context)],
    ['round_number', await roundNumbers(context)],
    ['weekend_holiday', await weekendPostings(context)],
  ]);
  const rare = await rareAccounts(context);
  // An empty list is truthy and means that the check ran and found nothing. Only a missing result
  // counts as skipped.
  if (rare) found.set('rare_account', rare);
  return { found, skipped: rare ? [] : (['rare_account'] as RiskCheck[]) };
}

/**
 * Each comparison is reached only when the one before gives 0. It relies on severities being
 * listed from the most urgent down. Amounts count without their sign, and the key settles what is
 * left, so equal flags do not change places between two runs.
 */
function byUrgency(one: RiskFlag, other: RiskFlag): number {
  return (
    severities.indexOf(one.severity) - severities.indexOf(other.severity) ||
    Math.abs(other.amount) - Math.abs(one.amount) ||
    one.key.localeCompare(other.key, 'en')
  );
}

/**
 * The limits are filled in from the shared thresholds, so that the explanation changes together
 * with the rules it describes.
 */
const methods: RiskReview['methods'] = {
  concentration: `Shares of all revenue of the last 12 months. A single customer above ${thresholds.top1Pct}%, or five above ${thresholds.top5Pct}%, are marked. The HHI adds up the squared shares: from ${thresholds.hhiModerate} on revenue is moderately concentrated, above ${thresholds.hhiHigh} highly.`,
  aging:
    'Open invoices by days past due, as on the receivables aging report. Money that customers have paid ahead is taken off.',
  expected: `Each open invoice is expected when its customer usually pays, going by the last ${thresholds.historyMonths} months. What is more than ${thresholds.doubtfulDays} days past due is not expected.`,
  vendors: `What was bought from named vendors in the last 12 months, goods for stock included. A vendor above ${thresholds.topVendorPct}% is marked. A category depends on a single vendor who has ${thresholds.singleVendorPct}% of it.`,
  flags:
    'Rules look for duplicate bills, round amounts, postings on days off, rarely used accounts, unusual amounts, and journal entries to cash, receivables and payables. Entries that were voided are left out.',
};
