// Says in the workspace when lines that an earlier statement has proved were changed since: the difference looks for them
// among the open ones, where they are not.
import { draw, html } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { request } from '../../frame/browser/request.ts';
import type { ChangedLines, OpenLine } from '../common/sessions.ts';
import { openTransactionInRegister } from './register-opener.ts';
import { formatReconBalance, reconciling } from './session-state.ts';

/**
 * Fetches the changed lines of the account being reconciled and draws them into the given place:
 * their date, their total and a button for each that opens it in the register. The answer is
 * dropped when latest gives undefined or when another account was chosen during the request. A
 * null answer hides the place.
 */
export async function showChangedLines(place: HTMLElement): Promise<void> {
  const { account } = reconciling;
  if (!account) return;
  const path = `/api/bank-accounts/${account.id}/changed-lines`;
  const answer = await latest(place, request<{ changed: ChangedLines | null }>('GET', path));
  if (answer === undefined || reconciling.account !== account) return;
  const { changed } = answer;
  place.classList.toggle('hidden', changed === null);
  draw(
    place,
    changed &&
      html`Lines that were reconciled by ${formatDateDisplay(changed.statement_date)} have changed since:
        <strong>${formatReconBalance(changed.amount)}</strong> ${changed.lines.map(lineLink)}`,
  );
}

function lineLink({ transaction_id: id, transaction_date: date, payee_name: payee, description }: OpenLine) {
  // The payee wins over the description, and empty parts are dropped, so a line with neither is
  // called by its date alone.
  const text = [formatDateDisplay(date), payee || description].filter(Boolean).join(' ');
  return html`<button type="button" class="btn-link" @click=${() => openTransactionInRegister(id)}>${text}</button> `;
}
