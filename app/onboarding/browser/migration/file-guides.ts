// How customers get each report out of their old program, and on which days it is to be run.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { completedYears, type FileKindName, importKindsByGroup } from '../../common/migration/file-kinds.ts';
import { isFullHistory, wgFormatDate } from './parts.ts';
import { wgState } from './state.ts';

/**
 * The keys also make up the type `Group`, so a group added here doesn't compile until
 * `wgKindsForJob` has a list for it.
 */
export const WG_GROUPS = [
  { key: 'lists', title: 'Lists', blurb: 'Who and what your books know.' },
  { key: 'opening', title: 'Opening balances', blurb: 'What every account held when you begin here.' },
  { key: 'transactions', title: 'Transactions', blurb: 'What happened since.' },
  { key: 'proof', title: 'Proof', blurb: 'We compare the result with these, line by line.' },
  { key: 'other', title: 'Anything else', blurb: 'Only if you think that it helps.' },
] as const;
type Group = (typeof WG_GROUPS)[number]['key'];

/** By the groups. Kinds that the server doesn't know are left out. */
export function wgKindsForJob(): Record<Group, FileKindName[]> {
  // Only the proofs that the job requires are kept, in the order written here and not in that of
  // `requiredBaseline`.
  const proof = (['trial-balance-final', 'ar-aging', 'ap-aging', 'profit-loss'] as const).filter((kind) =>
    wgState.requiredBaseline.includes(kind),
  );
  // `proof` and `other` stand after the spread, so they hold even if the import kinds bring lists
  // under the same keys.
  const groups: Record<Group, FileKindName[]> = { ...importKindsByGroup(wgState.job), proof, other: ['other'] };
  for (const key of Object.keys(groups) as Group[])
    groups[key] = groups[key].filter((kind) => wgState.fileKinds[kind] !== undefined);
  // Every group keeps its key, even when no kind is left in it, so callers can get an empty list
  // but not a missing one.
  return groups;
}

/**
 * Without a job or a cutover date there are no years to name, and the list is empty.
 */
export function wgProfitLossYears(): { start: string; end: string }[] {
  const { cutover_date: cutover, fiscal_year_end: yearEnd } = wgState.job ?? {};
  return cutover ? completedYears(cutover, todayLocal(), yearEnd) : [];
}

export function wgKindDateHint(kind: FileKindName): string {
  const date = wgFormatDate(wgState.job?.cutover_date);
  // Compares whole names, so "trial-balance-final" doesn't match here and gets its own hint on the
  // next line.
  if (['trial-balance', 'ar-aging', 'ap-aging'].includes(kind)) return `Dated ${date}`;
  if (kind === 'trial-balance-final') return 'Dated today';
  // The ending covers the journal as well as the transactions by customer and by vendor.
  if (kind.endsWith('transactions')) return isFullHistory() ? 'All dates' : `After ${date} to today`;
  // Lists and other files have no date to keep to. From here on only the profit and loss is left.
  if (kind !== 'profit-loss') return '';
  if (isFullHistory()) return 'One per year';
  // One finished year gives "One file", three give "3 files, one per year".
  const count = wgProfitLossYears().length;
  return count === 1 ? 'One file' : `${count} files, one per year`;
}

/** One export of QuickBooks Online holds several lists. */
export function wgKindLabel(kind: FileKindName): string {
  if (kind === 'customers' && wgState.job?.platform === 'quickbooks-online') return 'Customers, vendors and employees';
  // A kind that the server hasn't described is shown by its own name.
  return wgState.fileKinds[kind]?.label ?? kind;
}

interface Guide {
  steps: string[];
  tip?: string;
}

/**
 * The desktop lists differ only in the box to tick, so one function writes the steps for all of
 * them.
 */
const desktopList = (list: string): Guide => ({
  steps: [
    'Open File → Utilities → Export → Lists to IIF Files.',
    `Tick "${list}" alone and press OK.`,
    'Save the file.',
  ],
});

/**
 * Shared by the three transaction reports, the ones that get this tip.
 */
const moreThanOne = 'An export of more than 32,768 rows comes as several files. Bring all of them.';

/** Undefined for what nobody has to export. */
export function wgHowTo(kind: FileKindName): Guide | undefined {
  // Any other platform, also one that isn't known yet, gets the steps for the desktop program.
  const isOnline = wgState.job?.platform === 'quickbooks-online';
  // Puts a report's guide together: where to find it, which dates to set, how to export it. The
  // first and last step depend on the platform, while the dates come ready from the caller.
  const report = (online: string, desktop: string, dates: string, tip?: string): Guide => ({
    steps: isOnline
      ? [`Open Reports and search for "${online}".`, dates, 'Choose Export → Export to Excel.']
      : [`Open Reports → ${desktop}.`, dates, 'Choose Excel → Create New Worksheet, and save it.'],
    tip,
  });
  const date = wgFormatDate(wgState.job?.cutover_date);
  // The two programs ask for the date differently, so only the words before it change. Both trial
  // balance and aging reports use this sentence, so that they show the same day.
  const onDate = `Set ${isOnline ? 'the end of the period' : 'both dates'} to ${date}, on the accrual basis.`;
  const since = isFullHistory() ? 'Choose "All dates".' : `Choose the days after ${date} up to today.`;
  // Each year becomes a span from its first to its last day. The profit and loss joins them with
  // semicolons into one step, or speaks of each finished year if there are none.
  const years = wgProfitLossYears().map(({ start, end }) => `${wgFormatDate(start)} to ${wgFormatDate(end)}`);
  // Fixed as a pair, so that spreading it fills exactly the first two parameters of `report`.
  const balance = ['Trial Balance', 'Accountant & Taxes → Trial Balance'] as const;
  // Built anew with each call, because the platform and the dates of the job go into the
  // sentences. Vendors, items and classes have desktop steps only, since online the vendors come
  // with the customers' export.
  const guides: Partial<Record<FileKindName, Guide>> = {
    'chart-of-accounts': isOnline
      ? { steps: ['Open Settings → Chart of accounts.', 'Choose Run report.', 'Choose Export → Export to Excel.'] }
      : desktopList('Chart of Accounts'),
    customers: isOnline
      ? {
          steps: [
            'Open Settings → Export data.',
            'On the tab Lists, leave customers, vendors and employees ticked.',
            'Choose Export to Excel.',
          ],
        }
      : desktopList('Customer List'),
    vendors: desktopList('Vendor List'),
    items: desktopList('Item List'),
    classes: desktopList('Class List'),
    'trial-balance': report(...balance, onDate),
    'trial-balance-final': report(
      ...balance,
      'Set the end of the period to today, on the accrual basis.',
      'Run it after your last entry there, on the day on which you send it.',
    ),
    transactions: report('Journal', 'Accountant & Taxes → Journal', since, moreThanOne),
    'customer-transactions': report(
      'Transaction List by Customer',
      'Customers & Receivables → Transaction List by Customer',
      since,
      moreThanOne,
    ),
    'vendor-transactions': report(
      'Transaction List by Vendor',
      'Vendors & Payables → Transaction List by Vendor',
      since,
      moreThanOne,
    ),
    'ar-aging': report('A/R Aging Summary', 'Customers & Receivables → A/R Aging Summary', onDate),
    'ap-aging': report('A/P Aging Summary', 'Vendors & Payables → A/P Aging Summary', onDate),
    'profit-loss': report(
      'Profit and Loss',
      'Company & Financial → Profit & Loss Standard',
      years.length > 0 ? `Run it once for each year: ${years.join('; ')}.` : 'Run it once for each finished year.',
    ),
  };
  // "other" has no entry above, so it comes back undefined.
  return guides[kind];
}
