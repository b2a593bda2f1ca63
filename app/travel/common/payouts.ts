// Payout runs as the server answers them, and what their stub says on paper.
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import { usualAgentPercent } from './shares.ts';

export interface EligibleBooking {
  id: number;
  booking_reference: string | null;
  travel_start: string | null;
  commission_period: string | null;
  gross_trip_cost: string | null;
  commission_amount: string | null;
  agent_commission_percent: string | null;
  supplier_name: string | null;
  guest_name: string | null;
  agent_owed: string;
}

export interface PayoutPreview {
  sales_rep: { id: number; name: string; initials: string | null; vendor_id: number | null };
  period_start: string | null;
  period_end: string | null;
  bookings: EligibleBooking[];
  base_payout: string;
  booking_count: number;
  total_eligible_for_rep_all_dates: number;
}

export interface PayoutRun {
  id: number;
  sales_rep_id: number;
  sales_rep_name: string | null;
  sales_rep_initials: string | null;
  period_start: string | null;
  period_end: string | null;
  payment_date: string;
  bank_account_id: number;
  bank_account_name: string | null;
  payment_method: string | null;
  reference_number: string | null;
  base_payout: string;
  adjustments_total: string;
  total_payout: string;
  transaction_id: number | null;
  status: string;
  voided_at: string | null;
  created_at: string;
}

export interface ListedRun extends PayoutRun {
  booking_count: number;
}

export interface PayoutRunDetail extends PayoutRun {
  notes: string | null;
  bank_account_number: string | null;
  /** Of the vendor through whom the agent is paid, as it stands on an envelope. */
  payee_address: string | null;
  adjustments: { id: number; description: string; amount: string; expense_account_name: string | null }[];
  bookings: EligibleBooking[];
}

export interface CreatedRun {
  id: number;
  run_id: number;
  total_payout: string;
  booking_count: number;
  reopenedYears: ReopenedYear[];
}

/** What is listed on paper: the trips of a run, its adjustments, and what they come to. */
export interface PayoutStub {
  /**
   * Texts ready to print: amounts, dates and percents are formatted already, so nothing can be
   * calculated from them any more.
   */
  title: string;
  facts: [label: string, value: string][];
  bookings: {
    date: string;
    guest: string;
    supplier: string;
    reference: string;
    commission: string;
    percent: string;
    share: string;
  }[];
  adjustments: { description: string; amount: string }[];
  totals: [label: string, amount: string][];
}

/**
 * An amount that is null is printed as zero, so a column of money has no gaps.
 */
const money = (amount: string | null) => formatMoney(toCents(amount) ?? 0);

/**
 * Prints the totals as they are stored with the run and adds up nothing itself, so the paper says
 * what the run says even if its rows were changed.
 */
export function payoutStub(run: PayoutRunDetail): PayoutStub {
  // An end without a text drops out together with the ' to ', so a run with one bound shows just
  // that date, and one with none gives an empty text.
  const period = [run.period_start, run.period_end].map(formatDateOnPaper).filter(Boolean).join(' to ');
  // Facts may be empty here, since the filter below leaves out those without a value. A method
  // 'Check' with the number '1042' becomes 'Check # 1042', and either of them can stand alone.
  const facts: [string, string | null][] = [
    ['Agent', run.sales_rep_name],
    ['Payment date', formatDateOnPaper(run.payment_date)],
    ['Months of travel', period],
    ['Paid by', [run.payment_method, run.reference_number && `# ${run.reference_number}`].filter(Boolean).join(' ')],
    ['Notes', run.notes],
  ];
  // A trip without a first day is listed under its commission month. Number() drops needless
  // zeros, so '80.00' is printed as '80%', and a missing percent shows the usual one, by which the
  // share was worked out too.
  return {
    title: run.status === 'voided' ? 'Commission Statement — VOID' : 'Commission Statement',
    facts: facts.filter((fact): fact is [string, string] => Boolean(fact[1])),
    bookings: run.bookings.map((booking) => ({
      date: formatDateOnPaper(booking.travel_start ?? booking.commission_period),
      guest: booking.guest_name ?? '',
      supplier: booking.supplier_name ?? '',
      reference: booking.booking_reference ?? '',
      commission: money(booking.commission_amount),
      percent: `${Number(booking.agent_commission_percent ?? usualAgentPercent)}%`,
      share: money(booking.agent_owed),
    })),
    adjustments: run.adjustments.map(({ description, amount }) => ({ description, amount: money(amount) })),
    totals: [
      ['Commissions', money(run.base_payout)],
      ['Adjustments', money(run.adjustments_total)],
      ['Total paid', money(run.total_payout)],
    ],
  };
}

/**
 * Looked up by the number of the month less one, so the order matters. The first three letters
 * serve as the short name.
 */
const monthNames = [
  ...['January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September', 'October', 'November'],
  'December',
];

/** 'Commission June 2026', for the memo of a check: by the months of travel, else by the day of the payment. */
export function shortCommissionMemo(
  periodStart: string | null | undefined,
  periodEnd: string | null | undefined,
  paymentDate: string | null | undefined,
): string {
  // Without a readable start the day of payment decides, and without that no month is named at
  // all.
  const first = readMonth(periodStart) ?? readMonth(paymentDate);
  if (!first) return 'Commission';
  // A missing end means a single month: a start of '2026-06-01' alone gives 'Commission June
  // 2026'.
  const last = readMonth(periodEnd) ?? first;
  const short = ({ name }: Month) => name.slice(0, 3);
  // Years are compared before names, or else May 2025 to May 2026 would pass for one month.
  // '2025-12-01' to '2026-01-31' gives 'Commission Dec 2025 – Jan 2026', and '2026-05-01' to
  // '2026-06-30' gives 'Commission May–Jun 2026'.
  if (first.year !== last.year) return `Commission ${short(first)} ${first.year} – ${short(last)} ${last.year}`;
  if (first.name === last.name) return `Commission ${first.name} ${first.year}`;
  return `Commission ${short(first)}–${short(last)} ${first.year}`;
}

interface Month {
  year: string;
  name: string;
}

/**
 * Only the beginning is matched, so '2026-05' and '2026-05-17' both read as May 2026. A month such
 * as '00' or '13' has no name in the list and gives null, as does a missing text, so callers can
 * fall back with `??`.
 */
function readMonth(text: string | null | undefined): Month | null {
  const [, year, month] = /^(\d{4})-(\d{2})/.exec(text ?? '') ?? [];
  const name = monthNames[Number(month) - 1];
  return year && name ? { year, name } : null;
}
