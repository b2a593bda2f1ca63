// The place in a customer's view for what they have paid or got credited and not used yet.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { readUnusedMoney, type UnusedMoney } from './unused-money.ts';

/**
 * Draws a customer's unused credits and payments, with buttons for a credit memo, paying money
 * back and the statement. The request is tied to the element that is drawn into, and without an
 * answer what stands there is kept. Every handler carries the customer id it was drawn with, so a
 * click acts on the customer shown. The forms behind the links and buttons are imported only on a
 * click, and paying back is disabled while there is nothing unused.
 */
export async function loadCustomerFunds(customerId: number): Promise<void> {
  const place = document.getElementById('customerFunds')!;
  const funds = await latest(place, readUnusedMoney(customerId));
  if (!funds) return;
  draw(
    place,
    html`<h2>Credits and unused payments</h2>
      ${
        funds.length > 0
          ? html`<ul class="plain-list">${funds.map((money) => fundsTemplate(customerId, money))}</ul>`
          : html`<p class="text-muted text-small">None.</p>`
      }
      <div class="toolbar"><button type="button" class="btn btn-small writes" @click=${() => writeCredit(customerId)}>Credit memo</button>
        <button type="button" class="btn btn-small writes" ?disabled=${funds.length === 0} @click=${() => payBack(customerId)}>Pay back</button>
        <button type="button" class="btn btn-small" @click=${() => viewStatement(customerId)}>Statement</button></div>`,
  );
}

/**
 * A credit leads to the list of all the customer's open credits, not to that single one. Anything
 * else is opened as a payment by its own id.
 */
function fundsTemplate(customerId: number, money: UnusedMoney): Content {
  const open = async (event: Event) => {
    // Keeps the link from jumping to the top of the page and putting # in the address.
    event.preventDefault();
    if (money.type === 'credit')
      await (await import('../credits/customer-credits.ts')).openCustomerCreditsModal(customerId);
    else await (await import('../payments/payment-form.ts')).openCustomerPaymentModal(money.id);
  };
  return html`<li><a href="#" role="button" @click=${open}><span>${money.name}<small>${formatDateDisplay(money.date)}</small></span>
    <span class="amount">${formatMoney(money.leftCents)}</span></a></li>`;
}

async function writeCredit(customerId: number): Promise<void> {
  await (await import('../credits/credit-memo.ts')).openCreditMemoModal(customerId);
}

/**
 * The button for this is disabled when the list of funds is empty, so it starts only where
 * something was left when it was drawn.
 */
async function payBack(customerId: number): Promise<void> {
  await (await import('../refunds/issue-refund.ts')).openIssueRefundModal(customerId);
}

async function viewStatement(customerId: number): Promise<void> {
  await (await import('../statements/statement-view.ts')).viewCustomerStatement(customerId);
}
