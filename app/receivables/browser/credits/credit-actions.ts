// Taking a credit back, from the list and from its own view.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { appPrompt } from '../../../frame/browser/dialogs.ts';
import { newRequestKey } from '../../../frame/browser/request.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { CustomerCredit } from '../../common/credits.ts';

/** Voids a credit after asking. True when it was done. */
export async function voidCustomerCredit(credit: CustomerCredit): Promise<boolean> {
  // The number goes only into the question, while the two ids build the path that the void is
  // posted to.
  const { id, customer_id: customer, credit_number: number } = credit;
  return askAndSend({
    title: 'Void credit',
    message: `Void credit ${number}?\n\nThis cancels the credit, reverses it in the general ledger, and restores the balance due on any invoice it was applied to. The credit stays on record showing it was voided.`,
    confirmText: 'Void',
    danger: true,
    method: 'POST',
    path: `/api/customers/${customer}/credits/${id}/void`,
    // The reason is asked for inside this step, so it goes out in the same body as the void
    // itself.
    async send(method, path) {
      // The reason is optional: an empty answer is sent as null, not as an empty string.
      const void_reason = (await appPrompt('Why is this credit being voided? (optional)')) || null;
      // No form hands in a request key here, so each run makes its own.
      return toBooks('void')(method, path, { void_reason, request_key: newRequestKey() });
    },
  });
}
