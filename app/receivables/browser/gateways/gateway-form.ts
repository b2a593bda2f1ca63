// The form for the company's account at a payment service. Secret keys go one way: the server never answers them.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ConnectionTest, GatewayProvider, PaymentGateway } from '../../common/gateways.ts';
import { gatewaysChanged } from '../changes.ts';
import { takesMoney } from '../deposit-accounts.ts';

/**
 * Mounting and opening have to name the same modal, so the id is written once.
 */
const modalId = 'gatewayConfigModal';

/**
 * Mounting happens while the module loads, because the lines below look up elements of this body.
 * The handlers named here are function declarations and so can be used before they appear; the
 * constants they read are set by the time anybody opens the form.
 */
const modal = mountModal({
  id: modalId,
  title: 'Add Payment Gateway',
  body: html`<label class="field"><span>Provider</span><select class="form-select" id="gatewayProvider" required
        @change=${updateGatewayFields}><option value="">Select provider...</option><option value="stripe">Stripe</option>
        <option value="paypal">PayPal</option></select></label>
    <div class="stack hidden" id="gatewayFields">
      <label class="field"><span id="gatewayPublicLabel"></span>
        <input class="form-input" id="gatewayPublicKey" autocomplete="off" spellcheck="false" required></label>
      <label class="field"><span id="gatewaySecretLabel"></span>
        <input class="form-input" type="password" id="gatewaySecretKey" autocomplete="new-password">
        <span class="field-hint" id="gatewaySecretHint"></span></label>
      <label class="checkbox"><input type="checkbox" id="gatewayTestMode"> <span id="gatewayTestLabel"></span></label>
      <div class="form-grid">
        <label class="field"><span>Fee in percent</span>
          <input class="form-input amount figure-field" id="gatewayFeePercentage" inputmode="decimal" placeholder="2.9" autocomplete="off"></label>
        <label class="field"><span>Fee for each payment</span>
          <input class="form-input amount figure-field" id="gatewayFeeFlat" inputmode="decimal" placeholder="0.30" autocomplete="off"></label>
        <div class="field"><label class="field-label" for="gatewayDepositAccount">Money goes to</label>
          <select id="gatewayDepositAccount"></select><span class="field-hint">Left empty: Undeposited Funds</span></div>
        <div class="field"><label class="field-label" for="gatewayFeeAccount">Fees are booked to</label>
          <select id="gatewayFeeAccount"></select><span class="field-hint">Left empty: Merchant Fees</span></div>
      </div>
    </div>
    <label class="checkbox"><input type="checkbox" id="gatewayActive"> Active</label>`,
  footer: html`<button type="button" class="btn btn-quiet" id="gatewayTest" @click=${testGatewayConnection}>Test connection</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save: saveGatewayConfig,
});

/**
 * The order within each entry matters, since `updateGatewayFields` takes the three words apart by
 * position. The record type makes the compiler ask for an entry when a provider is added.
 */
const words: Record<GatewayProvider, [publicKey: string, secretKey: string, testMode: string]> = {
  stripe: ['Publishable key', 'Secret key', 'Test mode'],
  paypal: ['Client id', 'Client secret', 'Sandbox'],
};
/**
 * These can be looked up only after the modal is mounted.
 */
const [provider, secret] = [field('gatewayProvider'), field('gatewaySecretKey')];
/**
 * The gateway being changed, or null while a new one is added. `fill` sets it on each opening; it
 * decides whether the secret is required and whether saving sends a PUT or a POST.
 */
let edited: PaymentGateway | null = null;

// Fees may go to an account whose type contains "expense" in any case: "Other Expense" passes,
// "Income" does not. The deposit account follows the rule shared through `takesMoney`.
for (const [id, where] of [
  ['gatewayDepositAccount', takesMoney],
  ['gatewayFeeAccount', ({ account_type: type }: Account) => /expense/i.test(type)],
] as const)
  accountPicker(document.getElementById(id) as HTMLSelectElement, { placeholder: 'Select account...', where });

/**
 * Without a gateway the form gets null, which `fill` reads as a new one.
 */
export function openAddGatewayModal(gateway?: PaymentGateway): Promise<boolean> {
  return openModal(modalId, gateway ?? null);
}

/**
 * Puts the form into the state of one gateway or of an empty one. The order counts: reset first,
 * then the accounts, then the values, and the labels last.
 */
async function fill(gateway: PaymentGateway | null): Promise<void> {
  edited = gateway;
  // The reset also empties the secret key, which nothing below fills in, so a key typed in an
  // earlier opening does not stay behind.
  modal.querySelector('form')!.reset();
  modal.querySelector('.modal-title')!.textContent = gateway ? 'Edit Payment Gateway' : 'Add Payment Gateway';
  // A select can only take a value for which it has an option, so the accounts have to be there
  // before the two account fields are set.
  await accountList.load();
  provider.value = gateway?.gateway_provider ?? '';
  // The stored key would reach the other service.
  provider.disabled = gateway !== null;
  field('gatewayPublicKey').value = gateway?.api_key_public ?? '';
  // Only an explicit `true` clears the box, so a new gateway starts in test mode.
  field('gatewayTestMode').checked = gateway?.is_live_mode !== true;
  // Only an explicit `false` clears the box, so a new gateway starts active.
  field('gatewayActive').checked = gateway?.is_active !== false;
  // A stored "2.90" shows as 2.9. Null and zero both become an empty field, where the placeholder
  // is seen and not a stored fee.
  field('gatewayFeePercentage').value = String(Number(gateway?.default_fee_percentage) || '');
  field('gatewayFeeFlat').value = String(Number(gateway?.default_fee_flat) || '');
  field('gatewayDepositAccount').value = String(gateway?.deposit_to_account_id ?? '');
  field('gatewayFeeAccount').value = String(gateway?.fee_expense_account_id ?? '');
  // Setting a select's value from code fires no change event, so the labels have to be brought up
  // to date by hand. This reads `edited` and the provider, which are both set by now.
  updateGatewayFields();
}

function updateGatewayFields(): void {
  const chosen = provider.value as GatewayProvider | '';
  document.getElementById('gatewayFields')!.classList.toggle('hidden', chosen === '');
  // PayPal has nothing to ask without a payment.
  document.getElementById('gatewayTest')!.classList.toggle('hidden', chosen !== 'stripe');
  // Without a provider the three words fall back to empty strings, while the fields that would
  // show them are hidden.
  const [publicKey = '', secretKey = '', testMode = ''] = chosen ? words[chosen] : [];
  document.getElementById('gatewayPublicLabel')!.textContent = publicKey;
  document.getElementById('gatewaySecretLabel')!.textContent = secretKey;
  document.getElementById('gatewayTestLabel')!.textContent = `${testMode}: no money moves`;
  document.getElementById('gatewaySecretHint')!.textContent = edited ? 'Left empty, the stored one stays' : '';
  // A new gateway needs a secret; for a stored one the field may stay empty.
  secret.required = edited === null;
}

/**
 * A request that fails throws before the notice, so neither the notice nor the announcement of a
 * change follows.
 */
async function saveGatewayConfig(): Promise<boolean> {
  const [percent, flat] = [field('gatewayFeePercentage'), field('gatewayFeeFlat')];
  // The checkbox says test and the record says live, so the value is turned round. For fees and
  // accounts `|| null` makes an empty field and a zero the same: a fee of 0 is sent as null.
  const body = {
    gateway_provider: provider.value,
    api_key_public: field('gatewayPublicKey').value.trim(),
    api_key_secret: secret.value.trim(),
    is_live_mode: !field('gatewayTestMode').checked,
    default_fee_percentage: Number(figureOf(percent)) || null,
    default_fee_flat: Number(figureOf(flat)) || null,
    deposit_to_account_id: Number(field('gatewayDepositAccount').value) || null,
    fee_expense_account_id: Number(field('gatewayFeeAccount').value) || null,
    is_active: field('gatewayActive').checked,
  };
  const { message } = edited
    ? await request('PUT', `/api/payment-gateways/${edited.id}`, body)
    : await request('POST', '/api/payment-gateways', body);
  showNotice(message, 'success');
  // The settings block listens for this and reads its list again.
  await gatewaysChanged();
  return true;
}

/** Asks whose key it is. Nothing is saved. */
async function testGatewayConnection(): Promise<void> {
  // The test uses the key typed in the form. Even for a stored gateway an empty field stops here,
  // because the page never has the stored key.
  const api_key_secret = secret.value.trim();
  if (!api_key_secret) {
    complainAbout(secret, 'Please enter your secret/API key first');
    return;
  }
  showNotice('Testing connection...', 'info');
  try {
    // Only the provider and the secret are sent, so the test says nothing about the public key.
    const body = { gateway_provider: provider.value, api_key_secret };
    const answer = await request<ConnectionTest>('POST', '/api/payment-gateways/test-connection', body);
    // A refused key comes back as an ordinary answer with `connected` false and its own error
    // text; a request that itself fails ends in the catch below.
    if (!answer.connected) showNotice(answer.error, 'error');
    else {
      const mode = answer.test_mode ? 'Test Mode' : 'Live Mode';
      // An account without a name is shown by its id.
      showNotice(`Connected! Account: ${answer.account_name ?? answer.account_id} (${mode})`, 'success');
    }
  } catch (error) {
    showFailure(error, '', 'Error testing connection');
  }
}
