// Withholdings that older imports put on an account for sales tax: the overview says so, and one entry sets it right.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { booksChanged } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { Misposting } from '../../common/payroll-reports.ts';

/**
 * Finds payroll withholding that was credited to sales tax, and posts a correction once the user
 * agrees. checkPayrollMisposting asks the server and puts a banner on top of the overview; the
 * button in it runs repairPayrollMisposting, which asks again, lists the entries in a dialog and
 * posts to the same path. No state is kept between the two, so the dialog rests on a fresh answer
 * and not on what the banner said.
 */
const path = '/api/repair/payroll-tax-misposting';
/**
 * The dialog lists this many entries and only counts the rest: of 15 entries it shows 12, followed
 * by "...and 3 more".
 */
const listedAtMost = 12;

/** Puts a banner first into the overview where something is to be repaired. A failed check shows nothing. */
export async function checkPayrollMisposting(
  overview = document.getElementById('payrollOverviewView')!,
): Promise<void> {
  const found = await request<Misposting>('GET', path).catch(() => null);
  if (!found || found.affected === 0) return;
  // The check runs again with each load of the overview, so an earlier banner has to go first, or
  // two would carry the same id.
  document.getElementById('payrollMispostBanner')?.remove();
  const entries = found.affected === 1 ? 'entry' : 'entries';
  const banner = drawInto<HTMLElement>(
    overview,
    html`<section class="message message-warning stack" id="payrollMispostBanner">
      <strong>Payroll withholding was posted to sales tax</strong>
      <p>${found.affected} payroll ${entries} totalling ${money(found.total_misposted)} credited employee tax withholding to a
        sales tax account instead of payroll taxes payable. That overstates sales tax owed and understates your payroll
        liabilities.</p>
      <p>Fixing this posts a reclassifying journal entry dated today. Your original entries are left exactly as they are, so
        anything you have already filed or reconciled still matches.</p>
      <div><button type="button" class="btn writes" @click=${repairPayrollMisposting}>Review &amp; post the correction</button></div>
    </section>`,
  );
  // prepend moves an element that is already in the document, so the banner ends up first wherever
  // drawInto had put it.
  overview.prepend(banner);
}

export async function repairPayrollMisposting(): Promise<void> {
  try {
    // Asked anew because the entries may have been corrected since the banner was drawn.
    const found = await request<Misposting>('GET', path);
    if (found.affected === 0) {
      showNotice('Nothing to repair', 'info');
      return;
    }
    const title = 'Correct payroll withholding';
    if (!(await confirmDialog({ title, message: questionOf(found), confirmText: 'Post the correction' }))) return;
    // The key is made after the user agrees, so each confirmed correction carries one of its own.
    const repaired = await request<{ message: string; reopenedYears?: ReopenedYear[] }>('POST', path, {
      request_key: newRequestKey(),
    });
    showNotice(repaired.message, 'success');
    booksChanged(repaired);
  } catch (error) {
    showFailure(error, '', 'Repair failed');
  }
}

/**
 * Builds the question as plain lines joined by line breaks, where an empty string makes a blank
 * line. An optional part spreads an empty array when it doesn't apply and so leaves no gap.
 */
function questionOf({ affected, total_misposted: total, entries, reconciled_count: reconciled }: Misposting): string {
  const listed = entries
    .slice(0, listedAtMost)
    .map((line) => `  ${line.transaction_date.slice(0, 10)}  ${money(line.credit)}  -> ${line.account_name}`);
  return [
    `Post a reclassifying entry for ${money(total)}?`,
    '',
    `${affected} entries will be corrected:`,
    ...listed,
    ...(entries.length > listedAtMost ? [`  ...and ${entries.length - listedAtMost} more`] : []),
    '',
    'This posts ONE new journal entry dated today. It does not change any existing transaction.',
    ...(reconciled > 0
      ? ['', `${reconciled} of these sit on reconciled entries - another reason we are not editing them.`]
      : []),
  ].join('\n');
}

/**
 * Takes amounts as numbers or as text; one for which toCents gives null is shown as zero.
 */
function money(amount: number | string): string {
  return formatMoney(toCents(amount) ?? 0);
}
