// The fields of an obligation, in its own form and in that of a modification which adds one. Their ids begin with a prefix.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Obligation } from '../../common/revenue/contracts.ts';
import { obligationMethodNames, optionsOf } from './revenue-words.ts';

/**
 * Draws, fills, toggles and reads one set of obligation fields for whichever form embeds them. The
 * prefix is the only link between these functions: each id is the prefix plus a fixed name, so a
 * form has to pass the same prefix to all of them, and a second form needs another one. The fields
 * must be in the document before they are filled or read. The method decides which dates are
 * visible, both after filling and whenever the user changes it.
 */
export function obligationFields(prefix: string): TemplateResult {
  // The id joins prefix and name, so "mod" and "StartDate" give "modStartDate", the same id that
  // filling and reading look up.
  const date = (name: string, title: string) =>
    html`<label class="field"><span>${title}</span><input class="form-input" type="date" id="${prefix}${name}"></label>`;
  return html`<div class="form-grid">
      <label class="field wide"><span>Name</span><input class="form-input" id="${prefix}Name" maxlength="255" autocomplete="off"></label>
      <label class="field wide"><span>Description</span><textarea class="form-textarea" id="${prefix}Description" rows="2"></textarea></label>
      <label class="field"><span>Standalone selling price</span><input class="form-input amount amount-field" id="${prefix}SSP" inputmode="decimal"
        autocomplete="off"></label>
      <label class="field"><span>Allocated amount</span><input class="form-input amount amount-field" id="${prefix}Allocated" inputmode="decimal"
        autocomplete="off"></label>
      <label class="field wide"><span>Method</span><select class="form-select" id="${prefix}Method"
        @change=${() => showObligationDates(prefix)}>${optionsOf(obligationMethodNames)}</select></label>
    </div>
    <div class="form-grid" id="${prefix}RatableDates">${date('StartDate', 'Start date')}${date('EndDate', 'End date')}</div>
    <div class="form-grid" id="${prefix}DeliveryDateField">${date('DeliveryDate', 'Delivery date')}</div>`;
}

/** Without an obligation the fields are for a new one. */
export function fillObligationFields(prefix: string, obligation: Obligation | null): void {
  // The keys are the endings of the ids, so renaming one means renaming the field in the template
  // as well. A new obligation starts out as ratable.
  const texts = {
    Name: obligation?.name,
    Description: obligation?.description,
    Method: obligation?.recognition_method ?? 'ratable',
    StartDate: obligation?.start_date,
    EndDate: obligation?.end_date,
    DeliveryDate: obligation?.delivery_date,
  };
  // Missing values are written as empty text, which also clears what an obligation edited earlier
  // has left behind.
  for (const [name, text] of Object.entries(texts)) field(prefix + name).value = text ?? '';
  writeAmountField(field(`${prefix}SSP`), toCents(obligation?.ssp_amount));
  writeAmountField(field(`${prefix}Allocated`), toCents(obligation?.allocated_amount));
  // Comes last because it reads the method that the loop has just set. Setting a value from code
  // fires no change event, so the dates would not follow by themselves.
  showObligationDates(prefix);
}

/** What is delivered at once has one date, all else a term. Dates that are out of sight keep their values. */
export function showObligationDates(prefix: string): void {
  // Exactly one of the two blocks is visible: point_in_time shows the delivery date, any other
  // method the start and end dates.
  const isDelivered = field(`${prefix}Method`).value === 'point_in_time';
  document.getElementById(`${prefix}RatableDates`)!.classList.toggle('hidden', isDelivered);
  document.getElementById(`${prefix}DeliveryDateField`)!.classList.toggle('hidden', !isDelivered);
}

/** As the server takes them. */
export function readObligationFields(prefix: string) {
  // Blank text becomes null, so callers can test for a missing name with a plain falsy check.
  const text = (name: string) => field(prefix + name).value.trim() || null;
  // Unlike text, an amount that yields no value is sent as zero and not as null.
  const amount = (name: string) => centsToDecimal(readAmountField(field(prefix + name)) ?? 0);
  // All three dates are read whatever the method is, so a date entered before the method was
  // switched is still part of the result.
  return {
    name: text('Name'),
    description: text('Description'),
    ssp_amount: amount('SSP'),
    allocated_amount: amount('Allocated'),
    recognition_method: text('Method'),
    start_date: text('StartDate'),
    end_date: text('EndDate'),
    delivery_date: text('DeliveryDate'),
  };
}
