// The question before an entry is changed that a completed reconciliation has cleared: every later statement of the
// account would be off by the difference.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ReconciledLock } from '../../common/reconciled-lock.ts';

export type ReconciledChange = 'edit' | 'delete' | 'void';

const notLocked: ReconciledLock = { locked: false, entries: [] };
const verbs: Record<ReconciledChange, string> = { edit: 'CHANGE', delete: 'DELETE', void: 'VOID' };

/** Counts as not locked when that can't be found out: the question is a warning, and the server has its own rules. */
export async function checkReconciledLock(transactionId: number | null | undefined): Promise<ReconciledLock> {
  if (!transactionId) return notLocked;
  try {
    return await request<ReconciledLock>('GET', `/api/transactions/${transactionId}/reconciled-lock`);
  } catch (error) {
    console.warn('Reconciled-lock check failed (allowing edit):', error);
    return notLocked;
  }
}

/** To be asked before an entry is changed. True when it is not reconciled, or the user wants the change all the same. */
export async function confirmReconciledEdit(
  transactionId: number | null | undefined,
  action: ReconciledChange = 'edit',
): Promise<boolean> {
  const { locked, entries } = await checkReconciledLock(transactionId);
  if (!locked) return true;
  return confirmDialog({
    title: 'THIS TRANSACTION HAS ALREADY BEEN RECONCILED',
    message: [
      'It was cleared on:',
      ...entries.map(describeLine),
      '',
      `If you ${verbs[action] ?? verbs.edit} it, the reconciled balance for that account changes and every statement you reconcile after this one will be off by the difference.`,
      '',
      'Only continue if you intend to re-reconcile the affected period.',
      '',
      'Continue anyway?',
    ].join('\n'),
    confirmText: 'Continue',
    danger: true,
  });
}

function describeLine({ accountName, netAmount, reconciledDate }: ReconciledLock['entries'][number]): string {
  const day = reconciledDate ? formatDateDisplay(reconciledDate) : 'a completed reconciliation';
  return `   • ${accountName} — ${formatCurrency(netAmount)}, reconciled ${day}`;
}
