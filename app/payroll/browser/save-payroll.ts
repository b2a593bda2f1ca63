// Posts wages, and asks before the same ones are posted twice.
import { formatDateDisplay, localDateStr } from '../../frame/browser/local-dates.ts';
import { confirmDialog } from '../../frame/browser/modal.ts';
import { RequestError } from '../../frame/browser/request.ts';
import { saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import type { NewPaycheck } from '../common/paychecks.ts';
import type { ImportToConfirm, RegisterPreview } from '../common/payroll-import.ts';

/** What tells that wages may be posted for the second time. */
export function describeSameRun({ import_date: posted }: NonNullable<RegisterPreview['sameRun']>): string {
  // The moment of posting is reduced to a day first, so the time doesn't show in the sentence.
  const day = formatDateDisplay(localDateStr(new Date(posted)));
  return `A payroll with the same payment date, gross and net was posted on ${day}.`;
}

/** Null when the user would rather not. */
export async function savePayroll<Saved extends { reopenedYears: ReopenedYear[] }>(
  path: string,
  payroll: ImportToConfirm | NewPaycheck,
): Promise<Saved | null> {
  try {
    return await saveToBooks<Saved>('POST', path, { ...payroll });
  } catch (error) {
    // Only a RequestError whose body carries sameRun leads to the question; any other failure
    // gives a falsy value and is thrown on.
    const sameRun: RegisterPreview['sameRun'] = error instanceof RequestError && error.body?.sameRun;
    // A payroll that already allows the same run isn't asked about again, so one call leads to at
    // most one question and two posts.
    if (!sameRun || payroll.allow_same_run) throw error;
    const agrees = await confirmDialog({
      title: 'Is this payroll in the books already?',
      message: `${describeSameRun(sameRun)} Posting it again doubles the wages.`,
      confirmText: 'Post it again',
      danger: true,
      unasked: true,
    });
    // The second attempt sends a copy with the permission set and leaves the caller's payroll
    // unchanged. If it fails, the error goes to the caller.
    return agrees ? savePayroll(path, { ...payroll, allow_same_run: true }) : null;
  }
}
