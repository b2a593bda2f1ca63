// Books of a closed year stay correctable, but a change there takes the closing back. The user decides that before, and
// hears afterwards which years have to be closed again.

import { type ConfirmOptions, confirmDialog } from '../../../frame/browser/dialogs.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';

/** Puts a question to the user, in a dialog or wherever they are at work. */
export type Ask = (question: ConfirmOptions) => Promise<boolean>;

/** What is about to happen to an entry. */
export type EntryChange = 'create' | 'edit' | 'void' | 'delete';

const words: Record<EntryChange, string> = {
  create: 'Posting an entry',
  edit: 'Changing an entry',
  void: 'Voiding an entry',
  delete: 'Deleting an entry',
};

/** Asks before a change of entries on these dates reopens a closed year. True when there is none, or the user agrees. */
export async function confirmClosedYear(
  dates: readonly string[],
  verb: EntryChange,
  ask: Ask = confirmDialog,
): Promise<boolean> {
  const years = await closedYears(dates);
  if (years.length === 0) return true;
  const names = listYears(years);
  return ask({
    title: years.length === 1 ? `Fiscal year ${names} is closed` : `Fiscal years ${names} are closed`,
    message: `${words[verb]} there reopens ${names}. Close ${years.length === 1 ? 'it' : 'them'} again afterwards.`,
    confirmText: `Reopen ${names}`,
    unasked: true,
  });
}

/** Names the years that a change has reopened, from the server's answer to it. */
export function announceReopenedYears(answer: { reopenedYears?: readonly ReopenedYear[] } | null): void {
  const years = (answer?.reopenedYears ?? []).map(({ year }) => year);
  if (years.length === 0) return;
  const [noun, pronoun] = years.length === 1 ? ['Fiscal year', 'it'] : ['Fiscal years', 'them'];
  showNotice(
    `${noun} ${listYears(years)} reopened. Close ${pronoun} again when you are done.`,
    'warning',
    null,
    10_000,
  );
}

/** Without years that are locked too: there the server refuses the change, and nothing is reopened. */
async function closedYears(dates: readonly string[]): Promise<number[]> {
  const answers = await Promise.all(
    [...new Set(dates)].map((date) =>
      request<{ closedYear: ReopenedYear | null; isLocked: boolean }>(
        'GET',
        `/api/accounting/check-closed-year?date=${encodeURIComponent(date)}`,
      ),
    ),
  );
  const years = answers.flatMap(({ closedYear, isLocked }) => (closedYear && !isLocked ? [closedYear.year] : []));
  return [...new Set(years)].sort();
}

function listYears(years: readonly number[]): string {
  return new Intl.ListFormat('en').format(years.map(String));
}
