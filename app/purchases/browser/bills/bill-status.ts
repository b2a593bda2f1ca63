// What a bill's status means to whoever reads it.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { toCents } from '../../../frame/common/money.ts';
import { describeStatus } from '../../../sales/browser/invoices/invoice-status.ts';
import type { ListedBill } from '../../common/bills.ts';

type StatedBill = Pick<ListedBill, 'status' | 'total_amount' | 'amount_paid' | 'due_date'>;

/** The same marks as those of invoices, in the words of who pays. */
export function getBillStatusBadge(bill: StatedBill): TemplateResult {
  const [look, text] = describeStatus({ ...bill, status: bill.status || 'unpaid' });
  return html`<span class="status status-${look}">${look === 'pending' ? 'Unpaid' : text}</span>`;
}

export const isVoid = ({ status }: Pick<ListedBill, 'status'>): boolean =>
  ['void', 'voided', 'cancelled'].includes(status?.toLowerCase());

/** What is still to be paid, in the bill's own currency. */
export function balanceCents(bill: Pick<ListedBill, 'status' | 'total_amount' | 'amount_paid'>): number {
  return isVoid(bill) ? 0 : (toCents(bill.total_amount) ?? 0) - (toCents(bill.amount_paid) ?? 0);
}

export const isPayable = (bill: Pick<ListedBill, 'status' | 'total_amount' | 'amount_paid'>): boolean =>
  bill.status !== 'draft' && balanceCents(bill) > 0;
