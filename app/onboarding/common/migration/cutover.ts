// Days on which it is easy to change the books. Any other may be chosen as well.
import { addDays } from '../../../frame/common/dates.ts';
import { fiscalYearContaining, yearEndParts } from '../../../ledger/common/fiscal-years.ts';
import type { CutoverOptions } from './answers.ts';

const lastYearLabel = 'your last completed fiscal year';

export function whiteGloveCutoverOptions(yearEnd: string | null | undefined, today: string): CutoverOptions {
  const current = fiscalYearContaining(today, yearEnd);
  // On the last day of the year, its end counts as passed.
  const ends = [current.end === today ? today : current.priorEnd];
  while (ends.length < 7) ends.push(fiscalYearContaining(ends.at(-1)!, yearEnd).priorEnd);
  const [month, day] = yearEndParts(yearEnd);
  return {
    fiscalYearEnd: `${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`,
    fiscalYearEnds: ends.map((date, index) => ({
      date,
      yearsOfHistory: index + 1,
      label: index === 0 ? lastYearLabel : `${index + 1} years of history`,
    })),
    recommended: ends[0]!,
    recommendedLabel: lastYearLabel,
    sooner: addDays(`${today.slice(0, 7)}-01`, -1),
    soonerLabel: 'last month end',
  };
}
