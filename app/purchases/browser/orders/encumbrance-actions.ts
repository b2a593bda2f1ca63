// Reserving budget with an order, and giving back what is still reserved. True when it was done.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { ordersChanged } from '../changes.ts';

/**
 * Both calls act on one order, so the id sits in the path: id 12 with 'encumber' gives
 * /api/purchase-orders/12/encumber.
 */
const path = (id: number, action: string) => `/api/purchase-orders/${id}/${action}`;

export async function reserveBudget(id: number): Promise<boolean> {
  try {
    const { encumbered_amount } = await request('POST', path(id, 'encumber'), {});
    showNotice(`Budget reserved — ${formatCurrency(encumbered_amount)} encumbered`, 'success');
  } catch (error) {
    // The error ends here as a notice, so callers need no catch for it and can go by the boolean
    // alone.
    showFailure(error, '', 'Failed to encumber purchase order');
    return false;
  }
  // This stands outside the try on purpose: by now the reservation is stored, and an error while
  // the lists refresh must not be reported as a failed reservation.
  await tellOthers();
  return true;
}

export async function releaseBudget(id: number): Promise<boolean> {
  const isDone = await askAndSend({
    title: 'Cancel this encumbrance?',
    message: 'The remaining reserved budget will be released back to unassigned fund balance.',
    confirmText: 'Cancel Encumbrance',
    cancelText: 'Keep it',
    method: 'POST',
    path: path(id, 'cancel-encumbrance'),
    done: ({ reversed_amount }) => `Encumbrance cancelled — ${formatCurrency(reversed_amount)} released`,
  });
  // After a refusal nothing was changed, so nobody is told to read again.
  if (isDone) await tellOthers();
  return isDone;
}

/**
 * Reserving and releasing both touch the journal and the order, so both signals go out. The one
 * for orders is awaited, which lets callers reopen the order afterwards.
 */
async function tellOthers(): Promise<void> {
  journalChanged();
  await ordersChanged();
}
