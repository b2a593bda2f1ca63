// What board packs say of the close: how far each month of their period has got. Looking opens no month.

import { figureFor } from '../../../cfo/server/board-reports/board-report.ts';
import type { ReportSources } from '../../../cfo/server/report-sources.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import { database } from '../../../frame/server/database.ts';
import type { TableRow, Tone } from '../../../reports/common/board-packs/table-model.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { HistoryMonth } from '../../common/month-end.ts';
import { isFailing, monthLabel } from '../../common/month-end.ts';
import type { BuildPackReport } from '../builders/report-filters.ts';
import { runChecks } from './checks.ts';
import { readMonths } from './history.ts';
import { boundsOf, monthsBetween } from './months.ts';
import { findPeriod, loadTasks } from './periods.ts';

export interface CloseSummary {
  months: HistoryMonth[];
  lock_date: string | null;
  /** The latest month with tasks, whose checks were run. */
  focus: string | null;
  /**
   * Holds failing checks of the focus month alone, including those whose task was signed off
   * regardless.
   */
  exceptions: { task: string; summary: string; signed_off: boolean }[];
}

function getCloseSummary(
  companyId: number,
  start: string,
  end: string,
  sources?: ReportSources,
): Promise<CloseSummary> {
  // The period, its tasks and the months are read through the one client handed in here, so that
  // they describe the same state of the books.
  return reportSnapshot(async (client) => {
    const bounds = monthsBetween(start, end);
    const { rows } = await client.query<{ lock_date: string | null }>('SELECT lock_date FROM companies WHERE id = $1', [
      companyId,
    ]);
    const { lock_date } = rows[0]!;
    const months = await readMonths(client, companyId, bounds, lock_date);
    // Goes back from the month to its bounds, which runChecks and findPeriod need. In a pack for
    // January to March where March has no tasks yet, February becomes the focus. If no month has
    // tasks, the key is undefined and matches nothing.
    const focus = bounds.find(({ key }) => key === months.findLast(({ total }) => total > 0)?.key);
    if (!focus) return { months, lock_date, focus: null, exceptions: [] };
    // Relies on a month with tasks having a period row.
    const tasks = await loadTasks(client, [(await findPeriod(client, companyId, focus.end))!.id]);
    const keys = tasks.map(({ auto_check_key }) => auto_check_key);
    const { results } = await runChecks(companyId, focus, keys, sources);
    const exceptions = tasks.flatMap(({ title, auto_check_key, done_at }) => {
      const check = auto_check_key ? results[auto_check_key] : undefined;
      return isFailing(check) ? [{ task: title, summary: check!.summary, signed_off: done_at !== null }] : [];
    });
    return { months, lock_date, focus: focus.key, exceptions };
  });
}

/** Null where the period doesn't end with a month. */
export async function notClosedWarning(companyId: number, periodEnd: string): Promise<string | null> {
  const month = boundsOf(periodEnd);
  // A period ending 2024-03-15 belongs to a month ending 2024-03-31, so it gets no warning.
  if (month.end !== periodEnd) return null;
  const label = monthLabel(month.key);
  const period = await findPeriod(database, companyId, month.end);
  const rest = 'figures may still change';
  if (!period) return `${label} has not been closed (no month-end checklist started); ${rest}`;
  // One month goes in, so one is expected back. Only its task counts are used, which is why no
  // lock date is passed.
  const [{ done, total }] = (await readMonths(database, companyId, [month], null)) as [HistoryMonth];
  if (period.status !== 'reopened')
    return `The ${label} close is in progress (${done} of ${total} checklist tasks complete); ${rest}`;
  const { reopened_at: at, reopen_reason: reason } = period;
  // The moment of reopening is turned into a local day before it is formatted. Date and reason are
  // each left out when missing.
  const when = at ? ` on ${formatDateOnPaper(localDateStr(new Date(at)))}` : '';
  return `${label} was reopened${when}${reason ? ` (${reason})` : ''}; ${rest}`;
}

/**
 * The Record type makes the compiler ask for an entry here whenever HistoryMonth gains a status.
 */
const words: Record<HistoryMonth['status'], [text: string, tone: Tone]> = {
  closed: ['Closed', 'good'],
  locked: ['Locked', 'good'],
  open: ['In progress', 'warn'],
  reopened: ['Reopened', 'warn'],
  not_started: ['Not started', null],
};

export const buildCloseStatusReport: BuildPackReport = async (env) => {
  const { companyId, periodStart, periodEnd, sources, reportLabel } = env;
  const { months, exceptions, focus } = await getCloseSummary(companyId, periodStart, periodEnd, sources);
  // Locked months count as settled like closed ones, matching the 'good' tone both have in the
  // table.
  const open = months.filter(({ status }) => status !== 'closed' && status !== 'locked');
  const figure = figureFor(env);
  return {
    model: {
      title: reportLabel,
      subtitle: periodLabel(periodStart, periodEnd),
      labelHeader: 'Month',
      unit: 'text',
      columns: [
        { label: 'Status', badge: true },
        { label: 'Tasks done' },
        { label: 'Closed by' },
        { label: 'Days to close' },
      ],
      rows: [
        ...months.map(({ label, status, done, total, closed_by_name, days_to_close }): TableRow => {
          const [word, tone] = words[status];
          // A month without tasks gets an empty cell rather than "0 of 0".
          const tasks = total > 0 ? `${done} of ${total}` : null;
          // Only closed months name someone. A locked one stays blank, and 'Unknown' marks a
          // closed month whose closer has no name on record.
          const closer = status === 'closed' ? (closed_by_name ?? 'Unknown') : null;
          // Tests for null, so that a month closed in 0 days shows "0" and not a blank.
          const days = days_to_close === null ? null : String(days_to_close);
          return { kind: 'line', label, values: [word, tasks, closer, days], tones: [tone, null, null, null] };
        }),
      ],
      notes: exceptions.map(({ task, summary, signed_off }) => {
        // The focus can't be null here, since getCloseSummary returns exceptions only together
        // with one.
        return `${monthLabel(focus!)}, ${task}: ${summary}${signed_off ? ' Signed off all the same.' : ''}`;
      }),
    },
    figures: [
      figure('open_months', 'Months not closed', open.length, 'count'),
      figure('exceptions', 'Failing close checks', exceptions.length, 'count'),
    ],
    warnings:
      exceptions.length > 0
        ? [`${reportLabel}: ${countOf(exceptions.length, 'check')} of ${monthLabel(focus!)} failed.`]
        : [],
  };
};
