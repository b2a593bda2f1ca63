// The block of the settings with the company's own accounts at Stripe and PayPal.

import { lockUnlessManager } from '../../../documents/browser/paper/company-papers.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { PaymentGateway } from '../../common/gateways.ts';
import { onGatewaysChanged } from '../changes.ts';
import { modeBadge } from './active-gateway.ts';
import { providerNames } from './provider-names.ts';

/**
 * Remembered so that a reload after a change, which is handed no container, knows where to draw.
 */
let place: HTMLElement;

/**
 * The container has to be set before the reading, whose answer is drawn into it.
 */
export async function showGatewaySettings(container: HTMLElement): Promise<void> {
  place = container;
  await loadPaymentGateways();
}

/**
 * Runs on showing, after a deletion and whenever the gateways are announced as changed. When
 * `latest` answers nothing, the block stays as it is.
 */
export async function loadPaymentGateways(): Promise<void> {
  const gateways = await latest(loadPaymentGateways, request<PaymentGateway[]>('GET', '/api/payment-gateways'));
  if (gateways) displayPaymentGateways(gateways);
}

// Registered once, when the module loads. This is how a save in the form reaches the list.
onGatewaysChanged(loadPaymentGateways);

/**
 * The offer to add one stays while there are fewer gateways than provider names. With two names it
 * shows for none or one gateway and goes away at two.
 */
function displayPaymentGateways(gateways: readonly PaymentGateway[]): void {
  draw(
    place,
    html`${gateways.length > 0 ? gateways.map(gatewayRow) : nothing}
      ${
        gateways.length < Object.keys(providerNames).length
          ? html`<div class="setting"><span><strong>Take cards and PayPal</strong><p>Customers pay invoices online, and you charge cards
              at the counter. The money goes to your own account at Stripe or PayPal.</p></span>
              <button type="button" class="btn writes" @click=${() => openAddGatewayModal()}>${icon('add')}Add payment gateway</button></div>`
          : nothing
      }`,
  );
  // Has to follow each drawing, since it works on the buttons that were just drawn.
  lockUnlessManager(place);
}

function gatewayRow(gateway: PaymentGateway): Content {
  const { gateway_provider: provider, default_fee_percentage: percent, default_fee_flat: flat } = gateway;
  const name = providerNames[provider];
  // A missing percentage or flat fee counts as zero, so the text has both parts. It is shown only
  // for an active gateway.
  const fee = `${Number(percent) || 0}% + ${formatMoney(toCents(flat) ?? 0)}`;
  return html`<div class="setting"><span><strong>${name} ${modeBadge(gateway)}</strong>
      <p>${gateway.is_active ? `Active, fee ${fee}` : 'Switched off'}</p></span>
    <span class="toolbar writes"><button type="button" class="btn" aria-label="Edit ${name}"
        @click=${() => openAddGatewayModal(gateway)}>${icon('edit')}Edit</button>
      <button type="button" class="btn btn-quiet text-danger" aria-label="Delete ${name}"
        @click=${() => deletePaymentGateway(gateway)}>Delete</button></span></div>`;
}

/**
 * Fetches the form on the first click. Its answer is dropped, because the list is refreshed by the
 * announced change.
 */
async function openAddGatewayModal(gateway?: PaymentGateway): Promise<void> {
  await (await import('./gateway-form.ts')).openAddGatewayModal(gateway);
}

async function deletePaymentGateway({ id, gateway_provider: provider }: PaymentGateway): Promise<void> {
  const isGone = await deleteRecord(
    `/api/payment-gateways/${id}`,
    'payment gateway',
    `Are you sure you want to delete the ${providerNames[provider]} gateway?\n\nThis cannot be undone.`,
    { done: 'Payment gateway deleted successfully' },
  );
  // Nothing here announces the deletion, so the list is read again directly, and only if the
  // record is really gone.
  if (isGone) await loadPaymentGateways();
}
