// What an invoice's status means to whoever reads it. Only what needs somebody gets a ground.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { parseLocalDate, todayLocal } from '../../../frame/browser/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';

interface StatedInvoice {
  status: string;
  total_amount: string | number | null;
  amount_paid: string | number | null;
  due_date?: string | null;
}

type Look = 'paid' | 'void' | 'draft' | 'partial' | 'overdue' | 'soon' | 'pending';

export function getInvoiceStatusBadge(invoice: StatedInvoice): TemplateResult {
  const [look, text] = describeStatus(invoice);
  return html`<span class="status status-${look}">${text}</span>`;
}

/**
 * The cases are tried from top to bottom and the first that fits decides, so money received
 * outranks the due date: a partly paid invoice reads Partial even when it is late.
 */
export function describeStatus({ status, total_amount, amount_paid, due_date }: StatedInvoice): [Look, string] {
  const paidCents = toCents(amount_paid) ?? 0;
  // Comes before the amounts are compared. A void invoice with a total of 0 would otherwise read
  // Paid, because 0 >= 0.
  if (status === 'void' || status === 'voided') return ['void', 'Void'];
  if (status === 'paid' || paidCents >= (toCents(total_amount) ?? 0)) return ['paid', 'Paid'];
  if (status === 'cancelled') return ['void', 'Cancelled'];
  if (status === 'draft') return ['draft', 'Draft'];
  if (paidCents > 0) return ['partial', 'Partial'];
  const days = due_date ? daysUntil(due_date) : null;
  // Without a due date there is nothing to count down to. 4 days ahead is still Pending, 3 gives
  // "Due in 3d", and -2 gives "Overdue (2d)".
  if (days === null || days > 3) return ['pending', 'Pending'];
  if (days < 0) return ['overdue', `Overdue (${-days}d)`];
  return ['soon', days === 0 ? 'Due Today' : `Due in ${days}d`];
}

/**
 * Positive before the day, 0 on it and negative after it. The date must be one that can be parsed.
 */
function daysUntil(date: string): number {
  const [day, today] = [parseLocalDate(date)!, parseLocalDate(todayLocal())!];
  // A day on which the clocks change has 23 or 25 hours.
  return Math.round((day.getTime() - today.getTime()) / 86_400_000);
}
