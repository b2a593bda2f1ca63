// Sending documents by e-mail: who else gets a copy, and what to do when the mail account refuses.
import { ask, messageDialog } from '../../frame/browser/dialogs.ts';
import { type Content, html } from '../../frame/browser/draw.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';

export interface Copies {
  /** Further addresses as typed, set apart by commas. */
  cc: string;
  bccSelf: boolean;
}

/** Asks who gets a copy; null when the user would rather not send. */
export function showEmailSendDialog(
  title: string,
  recipient: string,
  hint = 'Add CC recipients (optional, comma-separated)',
): Promise<Copies | null> {
  return ask<Copies | null>({ id: 'emailSendDialog', title, dismissed: null }, (answer, dialog) => {
    const send = (event?: Event) => {
      event?.preventDefault();
      const [cc, bccSelf] = dialog().querySelectorAll('input');
      if (cc!.reportValidity()) answer({ cc: cc!.value.trim(), bccSelf: bccSelf!.checked });
    };
    return {
      body: html`<form class="stack" @submit=${send}><p class="dialog-message">${recipient}</p>
        <label class="field"><span>Copy to</span>
          <input class="form-input" type="email" multiple autocomplete="email" placeholder=${hint}></label>
        <label class="checkbox"><input type="checkbox"> Send me a blind copy</label></form>`,
      footer: html`<button type="button" class="btn" @click=${() => answer(null)}>Cancel</button>
        <button type="button" class="btn btn-primary" autofocus @click=${() => send()}>Send</button>`,
    };
  });
}

export interface Sending {
  title: string;
  /** The line that names who gets it. */
  recipient: string;
  /** Whose contacts get a copy by themselves, and which of their marks says so. */
  contacts?: { customerId: number | null; mark: 'receives_invoices' | 'receives_estimates' };
  /** The route that sends. */
  path: string;
  /** What the user is told afterwards. */
  sent: string;
  failure: string;
}

/** Asks for copies and sends. True once the document is on its way, or stands in the user's own mail program. */
export async function sendDocument({ title, recipient, contacts, path, sent, failure }: Sending): Promise<boolean> {
  const copies = await showEmailSendDialog(title, recipient + (contacts ? await nameCopies(contacts) : ''));
  if (!copies) return false;
  const body = { cc: copies.cc || undefined, bcc_self: copies.bccSelf };
  try {
    const answer = await showProgress('Sending…', request('POST', path, body));
    if (answer?.method === 'mailto') {
      window.location.href = answer.mailto_link;
      // Where no mail program answers to links, nothing else would be seen to happen.
      showNotice('The text stands in your mail program. Add the PDF there, and send it.', 'info', null, 15_000);
    } else showNotice(sent, 'success');
    if (answer?.refused) showNotice(`No copy could be delivered to ${answer.refused.join(', ')}`, 'warning');
    return true;
  } catch (error) {
    const { errorType, instructions } = (error instanceof RequestError && error.body) || {};
    if (errorType === 'GMAIL_APP_PASSWORD_REQUIRED' && instructions) await showMailInstructions(instructions);
    else showFailure(error, '', failure);
    return false;
  }
}

/** Nobody should read along without the sender knowing. */
async function nameCopies({ customerId, mark }: NonNullable<Sending['contacts']>): Promise<string> {
  if (!customerId) return '';
  const { contacts } = await request('GET', `/api/customers/${customerId}/contacts`).catch(() => ({ contacts: [] }));
  const readers = contacts.filter((contact: any) => contact[mark] && !contact.is_primary && contact.email);
  return readers.length > 0 ? `\nCopy to: ${readers.map((contact: any) => contact.email).join(', ')}` : '';
}

/** How the company's mail account gets a password for programs. */
export function showMailInstructions(instructions: string | readonly string[]): Promise<void> {
  const steps: Content =
    typeof instructions === 'string'
      ? instructions
      : html`<ol>${instructions.map((step) => html`<li>${step}</li>`)}</ol>`;
  return messageDialog('Your mail account needs an app password', steps);
}
