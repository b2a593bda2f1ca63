// Whom a request pays, as its dialog shows it.
import { factList } from '../../../documents/browser/document-view.ts';
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import type { PaymentRequest } from '../../common/requests.ts';
import { requestPartsChanged } from '../changes.ts';
import { requestsPath, tellRequestsChanged } from './request-actions.ts';

/** Nothing where there is nothing to say. */
export function renderTamrixPayToBlock(shown: PaymentRequest): Content {
  const { pay_to_name: name, pay_to_zelle_email: email, pay_to_zelle_phone: phone } = shown;
  const isVendor = shown.pay_to_type === 'vendor';
  // A vendor's block shows even without contact data. A submitter's needs an email or a phone; a
  // name alone is not enough.
  if (!isVendor && !email && !phone) return '';
  // Saving is offered only for a vendor that is not linked to a stored one and has something to
  // save: a phone without a pay_to_vendor_id will do.
  const isUnknown = isVendor && !shown.pay_to_vendor_id && Boolean(name || email || phone);
  return html`<section><h3>${isVendor ? 'Pay to vendor' : 'Reimburse to submitter'}</h3>
    ${factList([
      ['Name', name],
      ['Zelle email', email],
      ['Zelle phone', phone],
      ['Preferred method', shown.preferred_payment_method],
    ])}
    ${
      isUnknown
        ? html`<button type="button" class="btn btn-small writes" @click=${() => openSaveAsVendorFromRequest(shown.id)}>+ Save as vendor</button>`
        : ''
    }</section>`;
}

export async function openSaveAsVendorFromRequest(id: number): Promise<void> {
  const isSaved = await askAndSend({
    title: 'Save as vendor',
    message: 'Save this payee as a vendor for future requests? You can edit details later from the Vendors page.',
    confirmText: 'Save as vendor',
    method: 'POST',
    path: `${requestsPath}/${id}/save-as-vendor`,
    done: ({ vendor }) => `Vendor "${vendor.vendor_name}" created`,
    refused: 'Could not save as vendor: ',
    // Wraps request to shorten the server's message on its way up: "Failed to save as vendor: Name
    // taken" goes on as "Name taken".
    send: async (method, path) => {
      try {
        return await request(method, path);
      } catch (error) {
        // The sentence in front says it already.
        if (error instanceof RequestError) error.message = error.message.replace('Failed to save as vendor: ', '');
        // Thrown on so that askAndSend still learns of the failure; swallowing it would look like
        // an answer without a vendor.
        throw error;
      }
    },
  });
  if (!isSaved) return;
  partiesChanged(vendorKind);
  // Saving touches the request as well as the vendors, so the desk and the parts of this request
  // are both told.
  await Promise.all([tellRequestsChanged(), requestPartsChanged(id)]);
}
