// What is paid into a retainer and drawn from it. Nothing of it posts to the ledger, which the dialog says.

import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { request } from '../../../frame/browser/request.ts';
import { markup } from '../../../frame/common/markup.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Retainer, RetainerMove } from '../../common/retainers.ts';
import { retainersChanged } from '../changes.ts';

/**
 * Two separate tasks share the retainer's moves. openRetainerMove opens one dialog for deposits
 * and draws alike; fill keeps the retainer and the direction in `moved`, and save sends the amount
 * to the path for that direction. showRetainerHistory loads the past moves, turns them into rows
 * of text once, and gives the same rows to the table on screen and to printHistory.
 */
type MoveType = RetainerMove['transaction_type'];

const modalId = 'retainerMoveModal';
const modal = mountModal({
  id: modalId,
  title: 'Record Deposit',
  size: 'small',
  body: html`<p id="retainerMoveBalance"></p><label class="field"><span>Amount</span>
      <input class="form-input amount amount-field" id="retainerMoveAmount" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Description</span>
      <input class="form-input" id="retainerMoveText" maxlength="500" autocomplete="off"></label>
    <p class="text-muted">This only keeps the retainer's own balance. Record the money itself as a payment.</p>`,
  onOpen: fill,
  save,
});
/**
 * Has no value until fill runs for the first time. save relies on it, so it must not be called
 * before an opening.
 */
let moved: { retainer: Retainer; type: MoveType };

/**
 * Drops the dialog's result, as the refresh of the lists is already done in save.
 */
export async function openRetainerMove(retainer: Retainer, type: MoveType): Promise<void> {
  await openModal(modalId, { retainer, type });
}

function fill(content: typeof moved): void {
  moved = content;
  modal.querySelector('form')!.reset();
  // The dialog is mounted with the deposit title, so the title has to be set at each opening or a
  // draw would keep the words of the move before it.
  modal.querySelector('.modal-title')!.textContent =
    content.type === 'deposit' ? 'Record Deposit' : 'Draw From Retainer';
  // A balance that cannot be turned into cents is shown as zero.
  const balance = formatMoney(toCents(content.retainer.balance) ?? 0);
  document.getElementById('retainerMoveBalance')!.textContent = `${content.retainer.retainer_name}: ${balance} left`;
}

async function save(requestKey: string): Promise<boolean> {
  const amount = field('retainerMoveAmount');
  // The amount is entered without a sign for both directions. Whether it adds or takes away lies
  // in the type, so zero and less are refused for a draw too.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return complainAbout(amount, 'Amount is required');
  const { retainer, type } = moved;
  // The type is also the last part of the path: a draw from retainer 12 goes to
  // /api/retainers/12/draw. A new type would need a path of that name.
  await request('POST', `/api/retainers/${retainer.id}/${type}`, {
    amount: centsToDecimal(cents),
    description: field('retainerMoveText').value.trim(),
    request_key: requestKey,
  });
  showNotice(`${formatMoney(cents)} ${type === 'deposit' ? 'deposited' : 'drawn'}`, 'success');
  // Tells the lists after the request has succeeded, so they read the balance with this move in
  // it.
  await retainersChanged();
  return true;
}

export async function showRetainerHistory({ id, retainer_name: name, customer_name: client }: Retainer): Promise<void> {
  let moves: RetainerMove[] | undefined;
  try {
    // May give nothing even without an error, which is why the result is checked again below. A
    // failed request ends in a notice, and no dialog opens in either case.
    moves = await latest(showRetainerHistory, request<RetainerMove[]>('GET', `/api/retainers/${id}/transactions`));
  } catch (error) {
    showFailure(error, '', 'Failed to load retainer history');
    return;
  }
  if (!moves) return;
  const rows = moves.map(cellsOf);
  await ask<void>({ id: 'retainerHistory', title: `${name}, ${client}`, dismissed: undefined }, (answer) => ({
    body:
      rows.length > 0
        ? html`<table class="table"><tbody>${rows.map(
            ([date, type, amount, text]) =>
              html`<tr><td class="date">${date}</td><td>${type}</td><td class="amount">${amount}</td><td>${text}</td></tr>`,
          )}</tbody></table>`
        : 'No transactions yet',
    footer: html`<button type="button" class="btn" @click=${() => printHistory(`${name}, ${client}`, rows)}>Print</button>
      <button type="button" class="btn btn-primary" autofocus @click=${() => answer()}>Close</button>`,
  }));
}

/**
 * The order of the four cells is a contract: the table on screen takes them apart by position, and
 * the printed page sets them under Date, Type, Amount and Description.
 */
function cellsOf({ created_at: at, transaction_type: type, amount, description }: RetainerMove): string[] {
  // The moment of the move becomes a day in the user's own time zone. A move at 02:00 UTC falls on
  // the day before for somebody in New York.
  const day = formatDateDisplay(localDateStr(new Date(at)));
  // The sign stands with the type and not with the amount, and whatever is not a deposit is shown
  // as a draw.
  return [day, type === 'deposit' ? '+ Deposit' : '− Draw', formatMoney(toCents(amount) ?? 0), description || '—'];
}

async function printHistory(title: string, rows: readonly string[][]): Promise<void> {
  // Opened before the page is built. If there is no paper to print on, the function ends without a
  // word.
  const paper = openPaper();
  if (!paper) return;
  // A complete document of its own, so it brings its few styles along instead of counting on those
  // of the application.
  const page = markup`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Retainer History</title>
<style>body { font: 11pt/1.5 Helvetica, Arial, sans-serif; } td, th { padding: 4pt 12pt 4pt 0; text-align: left; }</style></head>
<body><h1>Retainer Transaction History</h1><p>${title}</p><table>
<tr><th>Date</th><th>Type</th><th>Amount</th><th>Description</th></tr>
${rows.map((cells) => markup`<tr>${cells.map((cell) => markup`<td>${cell}</td>`)}</tr>`)}</table></body></html>`;
  await printPage(paper, page.text);
}
