// The block of the settings with the details for customers who pay by Zelle, by check or by bank transfer.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, lockWhile } from '../../../frame/browser/form.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { PaymentBlock, paymentBlockFields } from '../../common/paper/payment-block.ts';
import { lockUnlessManager } from './company-papers.ts';

type BlockField = (typeof paymentBlockFields)[number];

const path = '/api/company/invoice-payment-block';
const savedShownMs = 4000;

/**
 * Keys are the columns that the server reads and writes, and their order is the order on the
 * screen. The Record type makes the compiler ask for an entry per column. The id
 * ipbAchAccountLast4 is compared again in showPaymentBlock, where it limits the input to 4
 * characters instead of 200, so rename it in both places.
 */
const fields: Record<BlockField, [id: string, label: string, isLong?: boolean]> = {
  zelle_recipient_name: ['ipbZelleRecipientName', 'Zelle: name'],
  zelle_email: ['ipbZelleEmail', 'Zelle: e-mail address'],
  zelle_phone: ['ipbZellePhone', 'Zelle: phone'],
  check_payable_to: ['ipbCheckPayableTo', 'Checks payable to'],
  check_mailing_address: ['ipbCheckMailingAddress', 'Checks mailed to', true],
  ach_bank_name: ['ipbAchBankName', 'Bank for transfers'],
  ach_routing_number: ['ipbAchRoutingNumber', 'Routing number'],
  ach_account_number_last4: ['ipbAchAccountLast4', 'Last four digits of the account'],
  ach_instructions: ['ipbAchInstructions', 'For transfers', true],
  custom_instructions: ['ipbCustomInstructions', 'Any other way', true],
};

let savedTimer: ReturnType<typeof setTimeout> | undefined;

export async function showPaymentBlock(container: HTMLElement): Promise<void> {
  draw(container, [
    switchRow({
      id: 'ipbShowOnInvoices',
      title: 'Print these details on invoices',
      hint: 'They stand below the totals as "Other Ways to Pay", and in e-mails with invoices.',
      // A change of the switch sends nothing; it is saved with the other details by the button
      // below.
      onChange: () => {},
    }),
    html`<div class="setting"><div class="form-grid payment-block">${Object.values(fields).map(
      ([id, label, isLong]) =>
        html`<label class="field ${isLong ? 'wide' : ''}"><span>${label}</span>${
          isLong
            ? html`<textarea class="form-textarea" id=${id} rows="2"></textarea>`
            : html`<input class="form-input" id=${id} autocomplete="off" maxlength=${id === 'ipbAchAccountLast4' ? 4 : 200}>`
        }</label>`,
    )}</div></div>`,
    html`<div class="save-bar writes"><span id="ipbSavedStatus" role="status"></span>
      <button type="button" class="btn" @click=${saveInvoicePaymentBlock}>Save ways to pay</button></div>`,
  ]);
  lockUnlessManager(container);
  // Loading finds its inputs by id, so they must have been drawn before this starts.
  await lockWhile(container, loadInvoicePaymentBlock());
}

export async function loadInvoicePaymentBlock(): Promise<void> {
  const block = await request<PaymentBlock>('GET', path);
  // Anything but a real true, such as a missing value, leaves the switch off.
  field('ipbShowOnInvoices').checked = block.show_on_invoices === true;
  for (const [column, [id]] of entries()) field(id).value = block[column] ?? '';
}

export async function saveInvoicePaymentBlock(): Promise<void> {
  try {
    // Sends the whole block each time, not just what changed. A detail that is empty or only
    // spaces goes out as null, which loading turns back into an empty input.
    await request('PUT', path, {
      show_on_invoices: field('ipbShowOnInvoices').checked,
      ...Object.fromEntries(entries().map(([column, [id]]) => [column, field(id).value.trim() || null])),
    });
    const status = document.getElementById('ipbSavedStatus')!;
    status.textContent = 'Saved.';
    // Without this, the timer of an earlier save would wipe the newer message: with saves at 0 and
    // 3 seconds, the second "Saved." would vanish after 1 second instead of 4.
    clearTimeout(savedTimer);
    savedTimer = setTimeout(() => (status.textContent = ''), savedShownMs);
    showNotice('Payment block settings saved', 'success');
  } catch (error) {
    showFailure(error, '', 'Failed to save');
  }
}

/**
 * Object.entries widens the keys to plain strings; the cast gives the column names back, so that
 * loading and saving can index a block with them.
 */
function entries() {
  return Object.entries(fields) as [BlockField, [id: string, label: string]][];
}
