// Books of a closed year stay correctable, but a change there takes the closing back. The user decides that before, and
// hears afterwards which years have to be closed again.
import { type ConfirmOptions, confirmDialog } from '../../../frame/browser/dialogs.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { journalChanged } from './journal-changes.ts';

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

/**
 * Sends a change of the journal. Before it reopens closed years the server refuses it once and names them, since only the
 * server knows whether it changes their income. Null when the user would rather leave them closed.
 */
export async function changeJournal<Answer>(
  verb: EntryChange,
  method: string,
  path: string,
  body?: unknown,
  ask: Ask = confirmDialog,
  agreed: readonly string[] = [],
): Promise<Answer | null> {
  try {
    return await request<Answer>(method, `${path}?agreed=${agreed.join(',')}`, body);
  } catch (error) {
    const closedYears: ReopenedYear[] | undefined = error instanceof RequestError && error.body?.closedYears;
    if (!closedYears) throw error;
    if (!(await askToReopen(closedYears, verb, ask))) return null;
    const years = [...agreed, ...closedYears.map((year) => year.fiscalYearEnd)];
    return changeJournal(verb, method, path, body, ask, years);
  }
}

/** Asks once for many entries that change the income of these days. True when no year there is closed, or the user agrees. */
export async function confirmClosedYears(dates: readonly string[]): Promise<boolean> {
  const years = await findClosedYears(dates);
  return years.length === 0 || askToReopen(years, 'create', confirmDialog);
}

function askToReopen(closed: readonly ReopenedYear[], verb: EntryChange, ask: Ask): Promise<boolean> {
  const names = listYears(closed);
  const [subject, pronoun] =
    closed.length === 1 ? [`Fiscal year ${names} is`, 'it'] : [`Fiscal years ${names} are`, 'them'];
  return ask({
    title: `${subject} closed`,
    message: `${words[verb]} there reopens ${names}. Close ${pronoun} again afterwards.`,
    confirmText: `Reopen ${names}`,
    unasked: true,
  });
}

/** After a change of the journal: whoever shows its figures reads them again, and the user hears which years to close. */
export function booksChanged(answer: { reopenedYears?: readonly ReopenedYear[] }): void {
  journalChanged();
  announceReopenedYears(answer);
}

/** Names the years that a change has reopened, from the server's answer to it. */
export function announceReopenedYears(answer: { reopenedYears?: readonly ReopenedYear[] } | null): void {
  const years = answer?.reopenedYears ?? [];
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
async function findClosedYears(dates: readonly string[]): Promise<ReopenedYear[]> {
  const answers = await Promise.all(
    [...new Set(dates)].map((date) =>
      request<{ closedYear: ReopenedYear | null; isLocked: boolean }>(
        'GET',
        `/api/accounting/check-closed-year?date=${encodeURIComponent(date)}`,
      ),
    ),
  );
  const years = answers.flatMap(({ closedYear, isLocked }) => (closedYear && !isLocked ? [closedYear] : []));
  return [...new Map(years.map((year) => [year.fiscalYearEnd, year])).values()];
}

function listYears(years: readonly ReopenedYear[]): string {
  return new Intl.ListFormat('en').format([...new Set(years.map(({ year }) => String(year)))].sort());
}
