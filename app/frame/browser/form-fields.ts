// Fields of dialogs with their labels, and how a record gets into them and out again. A field is named like its column.
import { centsToDecimal, toCents } from '../common/money.ts';
import { type Content, html, nothing, type TemplateResult } from './draw.ts';
import { fillForm, readForm } from './form.ts';
import { readAmountField, writeAmountField } from './inputs/amount-field.ts';

export interface FieldOptions {
  id?: string;
  name?: string;
  placeholder?: string;
  required?: boolean;
  /** As the field stands in a new form. */
  value?: string;
  /** The key of what explains the label. */
  tip?: string;
  hint?: Content;
  /** Takes a row of the grid for itself. */
  wide?: boolean;
}

const tipOf = (tip?: string) => (tip ? html`<span data-help-tip=${tip}></span>` : nothing);

export const labelled = (label: Content, control: Content, { tip, hint, wide }: FieldOptions = {}): TemplateResult =>
  html`<label class="field ${wide ? 'wide' : ''}"><span>${label}${tipOf(tip)}</span>${control}${
    hint ? html`<small class="field-hint">${hint}</small>` : nothing
  }</label>`;

export const textField = (label: Content, options: FieldOptions): TemplateResult =>
  labelled(
    label,
    html`<input class="form-input" id=${options.id ?? nothing} name=${options.name ?? nothing} autocomplete="off"
      placeholder=${options.placeholder ?? nothing} value=${options.value ?? nothing} ?required=${options.required}>`,
    options,
  );

export const notesField = (label: Content, options: FieldOptions): TemplateResult =>
  labelled(
    label,
    html`<textarea class="form-textarea" id=${options.id ?? nothing} name=${options.name ?? nothing} rows="2"></textarea>`,
    { wide: true, ...options },
  );

export const amountField = (label: Content, options: FieldOptions): TemplateResult =>
  labelled(
    label,
    html`<input class="form-input amount amount-field" id=${options.id ?? nothing} name=${options.name ?? nothing}
      inputmode="decimal" autocomplete="off" placeholder=${options.placeholder ?? nothing} ?required=${options.required}>`,
    options,
  );

/** For percentages, days and pieces. */
export const numberField = (
  label: Content,
  { min = 0, max, step = 1, ...options }: FieldOptions & { min?: number; max?: number; step?: number | 'any' },
): TemplateResult =>
  labelled(
    label,
    html`<input class="form-input amount" type="number" id=${options.id ?? nothing} name=${options.name ?? nothing} min=${min}
      max=${max ?? nothing} step=${step} value=${options.value ?? nothing} placeholder=${options.placeholder ?? nothing}
      ?required=${options.required}>`,
    options,
  );

export const dateField = (label: Content, options: FieldOptions): TemplateResult =>
  labelled(
    label,
    html`<input class="form-input" type="date" id=${options.id ?? nothing} name=${options.name ?? nothing}
      value=${options.value ?? nothing} ?required=${options.required}>`,
    options,
  );

export const choiceField = (
  label: Content,
  choices: readonly (readonly [value: string, text: string])[],
  options: FieldOptions,
): TemplateResult =>
  labelled(
    label,
    html`<select class="form-select" id=${options.id ?? nothing} name=${options.name ?? nothing}>${choices.map(
      ([value, text]) => html`<option value=${value}>${text}</option>`,
    )}</select>`,
    options,
  );

/** A select that a picker will stand in front of, which a label around both would confuse. */
export const pickerField = (
  label: Content,
  { id, name, tip, hint, required, wide }: FieldOptions & { id: string },
  choices: Content = '',
): TemplateResult =>
  html`<div class="field ${wide ? 'wide' : ''}"><label class="field-label" for=${id}>${label}${tipOf(tip)}</label>
    <select id=${id} name=${name ?? nothing} ?required=${required}>${choices}</select>${
      hint ? html`<small class="field-hint">${hint}</small>` : nothing
    }</div>`;

const amountsOf = (form: HTMLFormElement) => form.querySelectorAll<HTMLInputElement>('.amount-field[name]');

/** Fields that the record says nothing about go back to what the markup gives them. */
export function fillRecord(form: HTMLFormElement, record: object = {}): void {
  const values = record as Record<string, any>;
  fillForm(form, values);
  for (const field of amountsOf(form)) writeAmountField(field, toCents(values[field.name]));
}

/** What the form says of its record: amounts as decimals, and null for what is empty. */
export function readRecord(form: HTMLFormElement): Record<string, any> {
  const values = Object.fromEntries(
    Object.entries(readForm(form)).map(([name, value]) => [name, value === '' ? null : value]),
  );
  for (const field of amountsOf(form)) {
    const cents = readAmountField(field);
    values[field.name] = cents === null ? null : centsToDecimal(cents);
  }
  return values;
}
