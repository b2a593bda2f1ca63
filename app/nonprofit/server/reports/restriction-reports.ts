// Restrictions as they stood at the end of a day: all of them by type, and those of which something could be released.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { type ReportCall, readReportDate } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { type RestrictionType, restrictionTypes } from '../../common/net-assets.ts';
import type { DonorRestriction } from '../../common/restrictions.ts';
import type { FundsAvailable, RestrictionSubtotal, ScheduleOfNetAssets } from '../../common/statements.ts';
import { readRestrictions } from '../restrictions/restrictions.ts';

/**
 * The groups, their subtotals and the grand total are made from one reading of the restrictions,
 * so they agree with each other.
 */
export function scheduleHandler(call: ReportCall): Promise<ScheduleOfNetAssets> {
  const includeReleased = call.query.include_released === 'true';
  const asOf = dayOf(call);
  return reportSnapshot(async (client) => {
    // The day changes the amounts: before a release of 150 took place, the same restrictions show
    // 0 released and 740 remaining, afterwards 150 and 590.
    const asked = { day: asOf, withReleased: includeReleased };
    const restrictions = await readRestrictions(client, call.companyId, asked);
    // Sorted before the groups are made, because filtering keeps this order within each type.
    restrictions.sort((a, b) => a.name.localeCompare(b.name));
    const ofType = (type: RestrictionType) => restrictions.filter((each) => each.restriction_type === type);
    // Every type gets an entry, so a type without restrictions shows an empty group and a count of
    // 0.
    const byType = <Value>(read: (type: RestrictionType) => Value) =>
      Object.fromEntries(restrictionTypes.map((type) => [type, read(type)])) as Record<RestrictionType, Value>;
    return {
      reportingStandard: 'fasb_958',
      asOf,
      includeReleased,
      groups: byType(ofType),
      subtotals: byType((type) => subtotalOf(ofType(type))),
      grandTotal: subtotalOf(restrictions),
    };
  });
}

/**
 * Serves a single type and the grand total alike; amounts are added in cents and converted once.
 */
function subtotalOf(restrictions: readonly DonorRestriction[]): RestrictionSubtotal {
  const sum = (column: 'original_amount' | 'released_amount' | 'remaining_balance') =>
    centsToNumber(sumCents(restrictions.map((each) => each[column])));
  return {
    original: sum('original_amount'),
    released: sum('released_amount'),
    remaining: sum('remaining_balance'),
    count: restrictions.length,
  };
}

/**
 * Both reports fall back to today if the call names no day.
 */
const dayOf = (call: ReportCall): string => readReportDate(call, 'asOf') ?? todayLocal();

/** Time restrictions first, the oldest at the top. */
export function fundsAvailableHandler(call: ReportCall): Promise<FundsAvailable> {
  const asOf = dayOf(call);
  return reportSnapshot(async (client) => {
    // The position in this list is the rank. A type that isn't in it would get -1 and come out on
    // top, so permanent restrictions have to be filtered out before the sort.
    const order = ['time', 'purpose'];
    // Sorting is stable, so the reversed order survives within each type; reversing after the sort
    // would put purpose before time. Of a permanent 500 and a temporary restriction with 90 left,
    // only the 90 is listed.
    const restrictions = (await readRestrictions(client, call.companyId, { day: asOf }))
      .filter((each) => each.restriction_type !== 'permanent' && toCents(each.remaining_balance)! > 0)
      .toReversed()
      .sort((a, b) => order.indexOf(a.restriction_type) - order.indexOf(b.restriction_type));
    return {
      reportingStandard: 'fasb_958',
      asOf,
      restrictions,
      total_releasable: centsToNumber(sumCents(restrictions.map((each) => each.remaining_balance))),
      count: restrictions.length,
      note: 'This is a worklist. Each restriction requires human review of its release condition before releasing.',
    };
  });
}
