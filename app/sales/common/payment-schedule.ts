// Payment schedules: the draws into which an estimate's or an invoice's total is divided.
import { toCents } from '../../frame/common/money.ts';

export interface ScheduledDraw {
  id: number;
  entity_type: 'estimate' | 'invoice';
  entity_id: number;
  label: string;
  amount: string;
  due_date: string | null;
  /** Says when the draw falls due where no date does, such as 'Upon completion'. */
  due_condition: string | null;
  status: 'pending' | 'paid';
  payment_id: number | null;
  sort_order: number;
}

/** Money that came in covers the draws in their order: one is paid when nothing of it is left. */
export function annotateDrawStatusByPayment<Draw extends Pick<ScheduledDraw, 'amount' | 'status'>>(
  draws: readonly Draw[],
  amountPaid: number | string | null,
): Draw[] {
  const paidCents = toCents(amountPaid) ?? 0;
  let dueCents = 0;
  return draws.map((draw) => {
    dueCents += toCents(draw.amount) ?? 0;
    return { ...draw, status: paidCents > 0 && dueCents <= paidCents ? 'paid' : 'pending' };
  });
}
