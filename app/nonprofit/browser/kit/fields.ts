// Fields of dialogs and tabs that are known by their ids, and what they say as the server takes it.
import { type Content, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import * as fields from '../../../frame/browser/form-fields.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';

/** What a field says, or null. */
export const textOf = (id: string): string | null => field(id).value.trim() || null;
export const idOf = (id: string): number | null => Number(field(id).value) || null;
/** The day that a field says, or today. */
export const dayOf = (id: string): string => field(id).value || todayLocal();

/** An amount as the server takes it; null for an empty field. */
export function amountOf(id: string): string | null {
  const cents = readAmountField(field(id));
  return cents === null ? null : centsToDecimal(cents);
}

export const labelled = (label: Content, control: Content, tip?: string): TemplateResult =>
  fields.labelled(label, control, { tip });

export const textField = (label: string, id: string, placeholder = ''): TemplateResult =>
  fields.textField(label, { id, placeholder });

export const amountField = (label: string, id: string, required = false, placeholder = ''): TemplateResult =>
  fields.amountField(label, { id, required, placeholder });

export const dateField = (label: string, id: string, value = todayLocal(), tip?: string): TemplateResult =>
  fields.dateField(label, { id, value, tip });

export const pickerField = (label: string, id: string, options: Content = '', tip?: string): TemplateResult =>
  fields.pickerField(label, { id, tip }, options);

/** The way out and the filled button of a form. */
export const formFoot = (saveText: string, more: Content = ''): TemplateResult =>
  html`${more}<span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">${saveText}</button>`;
