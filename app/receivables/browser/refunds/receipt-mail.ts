// Receipts for what was paid on an invoice: saved as a PDF, or sent to whoever wants one.
import { showMailInstructions } from '../../../documents/browser/email-dialog.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { ask } from '../../../frame/browser/dialogs.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request, requestFile } from '../../../frame/browser/request.ts';

/**
 * Both ways of handing out a receipt start from an invoice id. The download fetches the PDF and
 * saves it, and reports any failure itself instead of throwing. The mail dialog stays open until
 * sendEmailReceipt returns true or the user leaves it, so a failed attempt keeps the address and
 * the message that were typed.
 */
export async function downloadReceiptPDF(invoiceId: number | string): Promise<void> {
  try {
    saveFile(await requestFile('GET', `/api/invoices/${invoiceId}/receipt-pdf`));
    showNotice('Receipt downloaded successfully!', 'success');
  } catch (error) {
    showFailure(error, '', 'Failed to download receipt');
  }
}

/** Asks for the address, which is the customer's at first, and sends. */
export function openEmailReceiptModal(invoiceId: number | string, address: string | null = null): Promise<void> {
  return ask<void>({ id: 'emailReceiptModal', title: 'Email receipt', dismissed: undefined }, (answer) => {
    // Runs from two places: the form's submit, which brings an event, and the footer button, which
    // brings none. Without preventDefault the browser would submit the form itself and leave the
    // page.
    const send = async (event?: Event) => {
      event?.preventDefault();
      if (await sendEmailReceipt(invoiceId)) answer();
    };
    return {
      body: html`<form class="stack" @submit=${send}>
        <label class="field"><span>To</span><input class="form-input" type="email" id="emailReceiptTo" required
          autocomplete="email" value=${address ?? ''} autofocus></label>
        <label class="field"><span>Message</span>
          <textarea class="form-textarea" id="emailReceiptMessage" rows="3" placeholder="Stands above the usual text"></textarea></label></form>`,
      footer: html`<button type="button" class="btn" @click=${() => answer()}>Cancel</button>
        <button type="button" class="btn btn-primary" id="emailReceiptSendBtn" @click=${() => send()}>Send Receipt</button>`,
    };
  });
}

/** True when the dialog has done its work. */
async function sendEmailReceipt(invoiceId: number | string): Promise<boolean> {
  const to = field('emailReceiptTo');
  // The footer button calls send directly, so the browser's own check of a required, well-formed
  // address has to be asked for here.
  if (!to.reportValidity()) return false;
  const button = document.getElementById('emailReceiptSendBtn') as HTMLButtonElement;
  // Enter in the address field reaches send without a click on the button, so a disabled button
  // alone would not hold back a second sending.
  if (button.disabled) return false;
  const customMessage = field('emailReceiptMessage').value.trim() || undefined;
  try {
    const body = { toEmail: to.value.trim(), customMessage };
    const { message } = await whileBusy(button, 'Sending...', () =>
      request('POST', `/api/invoices/${invoiceId}/email-receipt`, body),
    );
    showNotice(message, 'success');
    return true;
  } catch (error) {
    // An error of another kind, or one without a body, leaves both names undefined and ends in the
    // general failure notice.
    const { errorType, instructions } = (error instanceof RequestError && error.body) || {};
    if (errorType !== 'GMAIL_APP_PASSWORD_REQUIRED' || !instructions) {
      showFailure(error, '', 'Failed to email receipt');
      return false;
    }
    // Not awaited, so that true goes back at once and the mail dialog closes while the
    // instructions are shown. Here true does not mean that a mail went out.
    void showMailInstructions(instructions);
    return true;
  }
}
