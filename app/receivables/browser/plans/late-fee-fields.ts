// What being late costs, the same for payment plans and for terms.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';

/**
 * Draws the inputs for a late fee and reads them back in the shape the server takes. The prefix
 * starts the id of each input, so the form for terms ('term') and the form for plans ('plan') can
 * stand on one page without sharing ids. Drawing and reading must get the same prefix, or the
 * fields are not found.
 */
export function lateFeeFields(prefix: string): Content {
  return html`<div class="form-grid">
    <label class="field"><span>Late fee</span><select class="form-select" id="${prefix}LateFeeType"><option value="">None</option>
      <option value="flat">Amount</option><option value="percentage">Percent of what is late</option></select></label>
    <label class="field"><span>Fee</span>
      <input class="form-input amount amount-field" id="${prefix}LateFeeAmount" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Days of grace</span>
      <input class="form-input amount" type="number" id="${prefix}GraceDays" min="0" step="1" value="0"></label>
  </div>`;
}

/** Without a kind of fee there is none, whatever stands beside it. */
export function readLateFee(prefix: string) {
  const type = field(`${prefix}LateFeeType`).value || null;
  // An empty or zero fee leaves the amount null, even when a kind is chosen.
  const cents = readAmountField(field(`${prefix}LateFeeAmount`));
  return {
    late_fee_type: type,
    late_fee_amount: type && cents ? centsToDecimal(cents) : null,
    grace_period_days: Number(field(`${prefix}GraceDays`).value) || 0,
  };
}
