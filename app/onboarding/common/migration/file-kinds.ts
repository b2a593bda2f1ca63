// The reports that a migration needs from the old program, by the job that the customer has described.
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';

/**
 * Holds the table of report kinds and works out from a job's platform, history, detail and dates
 * which of them are needed. Reports to import come from importKindsByGroup, which
 * whiteGloveImportKinds narrows to the required ones, and reports for the proof come from
 * whiteGloveBaselineKinds. Either list can go through missingKinds to find what hasn't been
 * uploaded. The functions keep no state, and the current day is passed in.
 */
export interface FileKind {
  label: string;
  why: string;
}

/**
 * With satisfies, each entry is checked against FileKind while the keys stay literal, and
 * FileKindName is made from these keys.
 */
export const WHITE_GLOVE_FILE_KINDS = {
  'chart-of-accounts': { label: 'Chart of accounts', why: 'Your accounts keep their names and numbers.' },
  customers: { label: 'Customers', why: 'Names, addresses and terms come along.' },
  vendors: { label: 'Vendors', why: 'Names, addresses and terms come along.' },
  items: { label: 'Items', why: 'Products and services, with their prices and accounts.' },
  classes: { label: 'Classes', why: 'Only if you divide your income and expenses by class.' },
  'trial-balance': {
    label: 'Opening trial balance',
    why: 'What every account held on the migration date. Your books here begin with it.',
  },
  transactions: { label: 'Transactions', why: 'Everything that happened since, entry by entry.' },
  'customer-transactions': {
    label: 'Transactions by customer',
    why: 'It tells which payment belongs to which invoice.',
  },
  'vendor-transactions': { label: 'Transactions by vendor', why: 'It tells which payment belongs to which bill.' },
  'trial-balance-final': {
    label: 'Trial balance of today',
    why: 'When everything is here, we compare each account with it.',
  },
  'ar-aging': { label: 'Accounts receivable aging', why: 'It proves what each customer owed you.' },
  'ap-aging': { label: 'Accounts payable aging', why: 'It proves what you owed each vendor.' },
  'profit-loss': { label: 'Profit and loss', why: 'It proves the income and expenses of each finished year.' },
  other: { label: 'Anything else', why: 'Whatever you think we should have seen.' },
} satisfies Record<string, FileKind>;

export type FileKindName = keyof typeof WHITE_GLOVE_FILE_KINDS;

/**
 * Asks for an own key, so that inherited names such as "toString" don't pass as kinds.
 */
export const isFileKind = (kind: unknown): kind is FileKindName =>
  typeof kind === 'string' && Object.hasOwn(WHITE_GLOVE_FILE_KINDS, kind);

/** What a job says of itself, as far as it matters here. */
interface Described {
  platform?: string | null;
  history_depth?: string | null;
  record_detail?: string | null;
  cutover_date?: string | null;
  through_date?: string | null;
  fiscal_year_end?: string | null;
}

const isFull = (job: Described | null) => job?.history_depth === 'full';

/** The fiscal years that have ended after the first day, up to the last one. */
export function completedYears(
  after: string,
  until: string,
  yearEnd?: string | null,
): { start: string; end: string }[] {
  // With years ending on 31 December, after 2022-12-31 and until 2024-06-30, the result is 2023
  // alone: 2022 ends on the first day itself, and 2024 ends too late. Dates are compared as text,
  // which needs the form YYYY-MM-DD.
  const years: { start: string; end: string }[] = [];
  let year = fiscalYearContaining(after, yearEnd);
  // On the last day of a year the next one begins to count.
  while (year.end <= until) {
    if (year.end > after) years.push({ start: year.start, end: year.end });
    // Starting from the end itself would find the same year again, and the loop would never
    // finish.
    year = fiscalYearContaining(nextDay(year.end), yearEnd);
  }
  return years;
}

/**
 * A date without a time is parsed as UTC and written back as UTC, so the local time zone can't
 * shift the day.
 */
const nextDay = (date: string) => new Date(Date.parse(date) + 86_400_000).toISOString().slice(0, 10);

/** The reports against which the result is proved. */
export function whiteGloveBaselineKinds(job: Described | null, today: string): FileKindName[] {
  const always: FileKindName[] = ['trial-balance-final', 'ar-aging', 'ap-aging'];
  // A full history needs the profit and loss whatever the dates are, and no opening trial balance.
  if (isFull(job)) return [...always, 'profit-loss'];
  const { cutover_date: cutover, through_date: through, fiscal_year_end: yearEnd } = job ?? {};
  // The years are counted only if a cutover date is set. Without a last day they run until today.
  const hasYears = Boolean(cutover) && completedYears(cutover!, through || today, yearEnd).length > 0;
  return ['trial-balance', ...always, ...(hasYears ? (['profit-loss'] as const) : [])];
}

const desktopLists: FileKindName[] = ['chart-of-accounts', 'customers', 'vendors', 'items', 'classes'];

/** What the panel asks for, group by group. */
export function importKindsByGroup(
  job: Described | null,
): Record<'lists' | 'opening' | 'transactions', FileKindName[]> {
  const isDesktop = job?.platform === 'quickbooks-desktop';
  const byParty: FileKindName[] = ['customer-transactions', 'vendor-transactions'];
  return {
    lists: isDesktop ? desktopLists : ['chart-of-accounts', 'customers'],
    opening: isFull(job) ? [] : ['trial-balance'],
    transactions: ['transactions', ...(isDesktop && job?.record_detail === 'full' ? byParty : [])],
  };
}

/** Not every firm has items or classes, so nobody waits for these. */
export function whiteGloveImportKinds(job: Described | null): FileKindName[] {
  // Without a job nothing is required, although importKindsByGroup would still name its usual
  // kinds for null.
  if (!job) return [];
  const { lists, opening, transactions } = importKindsByGroup(job);
  // A desktop job with full record detail and standard history needs seven kinds: three lists, the
  // trial balance, the transactions and the two reports by party.
  return [...lists.filter((kind) => kind !== 'items' && kind !== 'classes'), ...opening, ...transactions];
}

/**
 * One file of a kind is enough, and the result keeps the order of the required kinds.
 */
export const missingKinds = (required: readonly FileKindName[], files: readonly { file_kind: string }[]) =>
  required.filter((kind) => !files.some((file) => file.file_kind === kind));
