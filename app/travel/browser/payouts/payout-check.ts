// The paper check of a payout run, with its trips on the stubs.
import { buildCheckPrintWindow, findStartSlot } from '../../../checks/browser/printing/check-print.ts';
import { prepareCheckSettings } from '../../../checks/browser/printing/check-settings.ts';
import type { PrintedCheck } from '../../../checks/common/printed-check.ts';
import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { type Markup, markup } from '../../../frame/common/markup.ts';
import { type PayoutRunDetail, payoutStub, shortCommissionMemo } from '../../common/payouts.ts';

/** Asks whether to print the check now. True when it went to print. */
export async function travelPrintCheckForPayout(runId: number): Promise<boolean> {
  // Run and settings are read before the dialog opens, so the click on "Print check" can start the
  // printing without waiting for them. The settings are prepared for the printing; their result
  // isn't used here.
  const [run] = await Promise.all([
    request<PayoutRunDetail>('GET', `/api/travel/payouts/${runId}`),
    prepareCheckSettings(),
  ]);
  const check = {
    ...{ date: run.payment_date, payee: run.sales_rep_name, payeeAddress: run.payee_address, amount: run.total_payout },
    memo: shortCommissionMemo(run.period_start, run.period_end, run.payment_date),
    ...{ checkNumber: run.reference_number, stub: stubMarkup(run) },
  };
  // Is set only by "Print check". After "Not now" or a dismissed dialog it stays undefined, and
  // the function answers false.
  let printing: Promise<boolean> | undefined;
  await ask<void>({ id: 'payoutCheckDialog', title: 'Print check', dismissed: undefined }, (answer) => ({
    body: html`<p class="dialog-message">The payout is posted. Print the paper check now?</p>`,
    footer: html`<button type="button" class="btn btn-quiet" @click=${() => answer()}>Not now</button><span class="spacer"></span>
      <button type="button" class="btn btn-primary" autofocus @click=${() => {
        // Browsers open the window only in a click.
        printing = print(check);
        answer();
      }}>Print check</button>`,
  }));
  return (await printing) ?? false;
}

/**
 * Without a start slot nothing is printed and the answer is false. The comparison is with null, so
 * a slot numbered 0 would still print.
 */
async function print(check: PrintedCheck): Promise<boolean> {
  const startSlot = await findStartSlot();
  if (startSlot !== null) await buildCheckPrintWindow({ ...check, startSlot });
  return startSlot !== null;
}

/** A stub has room for so many lines. */
const linesAtMost = 11;

function stubMarkup(run: PayoutRunDetail): Markup {
  const { bookings, adjustments, totals } = payoutStub(run);
  // Bookings come before adjustments, so when room runs out the adjustments are the first to be
  // left off.
  const lines = [
    ...bookings.map(({ date, guest, supplier, share }) => [[date, guest, supplier].filter(Boolean).join(' · '), share]),
    ...adjustments.map(({ description, amount }) => [description, amount]),
  ];
  // The closing "and … more" takes a line itself, hence the + 1. Eleven lines all fit; of twelve,
  // ten are shown, followed by "and 2 more", which makes eleven again.
  const rest = lines.length > linesAtMost ? lines.length - linesAtMost + 1 : 0;
  const shown = rest > 0 ? lines.slice(0, linesAtMost - 1) : lines;
  // Only the last of the totals is printed, so `payoutStub` has to return at least one. It covers
  // the lines left off as well.
  const total = totals.at(-1)!;
  return markup`<div class="check-stub-head"><b>${run.sales_rep_name}</b><span>${run.reference_number}</span></div>
    <table>${shown.map(([text, amount]) => markup`<tr><td>${text}</td><td class="amount">${amount}</td></tr>`)}
    ${rest > 0 && markup`<tr><td>and ${rest} more, see the statement</td><td></td></tr>`}
    <tr class="total"><td>${total[0]}</td><td class="amount">${total[1]}</td></tr></table>`;
}
