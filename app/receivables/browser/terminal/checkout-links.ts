// Payment pages at Stripe that anybody with the link or its code can pay at.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { CheckoutLink } from '../../common/gateways.ts';
import { onCheckoutLinksChanged } from '../changes.ts';
import { warnOfLinkSales } from '../places.ts';
import { copyCheckoutLinkUrl } from './copy-address.ts';

/**
 * Lists the checkout links and offers to copy, show, deactivate or delete them. Reading the list
 * also triggers a warning above it when there are links, with its text supplied from outside
 * through warnOfLinkSales. The form and the QR code are imported on demand. Deactivating and
 * deleting both finish in warnAndTell, which passes on what the server has to say.
 */
const linkList = mountRecordList<CheckoutLink>('checkout-links', {
  records: 'checkout links',
  follows: [onCheckoutLinksChanged],
  columns: [
    { title: 'Title', show: (link) => link.title },
    { title: 'Customer', className: 'roomy', show: (link) => link.customer_name ?? '' },
    { title: 'Address', className: 'roomy', show: (link) => link.stripe_link_url ?? '' },
    {
      title: 'Amount',
      className: 'col-amount',
      leads: true,
      // A fixed link without an amount shows an empty cell; any other type has no amount of its
      // own and shows 'Open'.
      show: (link) => (link.amount_type === 'fixed' ? (link.amount ?? '') : html`Open`),
    },
    { title: 'Status', className: 'col-status roomy', show: statusBadge },
  ],
  nameOf: (link) => link.title,
  read: async () => {
    const rows = await request<CheckoutLink[]>('GET', '/api/checkout-links');
    // Deliberately not awaited: the rows are returned without waiting for the warning's text.
    if (rows.length > 0) void showWarning();
    return { rows };
  },
  open: showCode,
  rowActions: [
    { text: 'Copy address', icon: 'copy', reads: true, run: (link) => copyCheckoutLinkUrl(link.stripe_link_url ?? '') },
    { text: 'QR code', icon: 'eye', reads: true, run: showCode },
    { text: 'Deactivate', icon: 'void', isOffered: (link) => link.is_active, run: deactivateCheckoutLink },
    { text: 'Delete', icon: 'delete', run: deleteCheckoutLink },
  ],
  create: {
    text: 'New link',
    icon: 'add',
    // The form signals its own success through checkoutLinksChanged, which is how a new link gets
    // into this list.
    run: async () => (await import('./checkout-link-form.ts')).openCreateCheckoutLinkModal(),
  },
  empty: {
    icon: 'link',
    title: 'No checkout links yet',
    text: 'Make a page where people pay by card, and share its address or its code. What they pay reaches your books with the sales that are imported from Stripe.',
  },
});

/**
 * Made once and put before the list, hidden at first. showWarning later changes just its class and
 * content, so repeated readings do not pile up warnings.
 */
const warning = document.createElement('div');
warning.className = 'message message-warning hidden';
document.querySelector('#checkoutLinksContent .record-list')!.before(warning);

async function showWarning(): Promise<void> {
  // The content is optional: if nobody has supplied it, the call is skipped, the text is undefined
  // and the box stays hidden.
  const text = await warnOfLinkSales.content?.();
  warning.classList.toggle('hidden', !text);
  draw(warning, text);
}

export async function loadCheckoutLinks(): Promise<void> {
  await linkList.load();
}

function statusBadge({ is_active: isActive }: CheckoutLink) {
  return isActive
    ? html`<span class="status status-paid">Active</span>`
    : html`<span class="status status-void">Switched off</span>${nothing}`;
}

/**
 * Serves both opening a row and its 'QR code' action. The title is passed along so that the modal
 * can carry it before the server has answered.
 */
async function showCode({ id, title }: CheckoutLink): Promise<void> {
  await (await import('./checkout-link-code.ts')).showCheckoutLinkQr(id, title);
}

/**
 * The link is switched off, not removed. The action is offered for active links alone, while
 * deleting is offered whatever the state.
 */
async function deactivateCheckoutLink({ id }: CheckoutLink): Promise<boolean> {
  return askAndSend({
    title: 'Deactivate link',
    message: 'Deactivate this checkout link? Customers will no longer be able to use it.',
    confirmText: 'Deactivate',
    method: 'PATCH',
    path: `/api/checkout-links/${id}/deactivate`,
    done: warnAndTell,
  });
}

async function deleteCheckoutLink({ id, title }: CheckoutLink): Promise<boolean> {
  const question = `Delete checkout link "${title}"? This cannot be undone.`;
  return deleteRecord(`/api/checkout-links/${id}`, 'link', question, { done: warnAndTell });
}

/**
 * Used as the last step of both changes. A change can succeed and still bring a warning, which
 * gets a notice of its own here, while the message is returned for the caller to show.
 */
function warnAndTell({ message, warning }: { message: string; warning?: string }): string {
  if (warning) showNotice(warning, 'warning', null, 15_000);
  return message;
}
