// Restrictions as they stand: all of them by type, and those of which something could be released.
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import type { ReportCall } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { type RestrictionType, restrictionTypes } from '../../common/net-assets.ts';
import type { DonorRestriction } from '../../common/restrictions.ts';
import type { FundsAvailable, RestrictionSubtotal, ScheduleOfNetAssets } from '../../common/statements.ts';
import { readRestrictions } from '../restrictions/restrictions.ts';

export function scheduleHandler({ companyId, query }: ReportCall): Promise<ScheduleOfNetAssets> {
  const includeReleased = query.include_released === 'true';
  return reportSnapshot(async (client) => {
    const restrictions = (await readRestrictions(client, companyId, { withReleased: includeReleased })).sort((a, b) =>
      a.name.localeCompare(b.name),
    );
    const ofType = (type: RestrictionType) => restrictions.filter((each) => each.restriction_type === type);
    const byType = <Value>(read: (type: RestrictionType) => Value) =>
      Object.fromEntries(restrictionTypes.map((type) => [type, read(type)])) as Record<RestrictionType, Value>;
    return {
      reportingStandard: 'fasb_958',
      includeReleased,
      groups: byType(ofType),
      subtotals: byType((type) => subtotalOf(ofType(type))),
      grandTotal: subtotalOf(restrictions),
    };
  });
}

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

/** Time restrictions first, the oldest at the top. */
export function fundsAvailableHandler({ companyId }: ReportCall): Promise<FundsAvailable> {
  return reportSnapshot(async (client) => {
    const order = ['time', 'purpose'];
    const restrictions = (await readRestrictions(client, companyId))
      .filter((each) => each.restriction_type !== 'permanent' && toCents(each.remaining_balance)! > 0)
      .toReversed()
      .sort((a, b) => order.indexOf(a.restriction_type) - order.indexOf(b.restriction_type));
    return {
      reportingStandard: 'fasb_958',
      restrictions,
      total_releasable: centsToNumber(sumCents(restrictions.map((each) => each.remaining_balance))),
      count: restrictions.length,
      note: 'This is a worklist. Each restriction requires human review of its release condition before releasing.',
    };
  });
}
