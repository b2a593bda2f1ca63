// What stands in a form, by the names or the ids of its fields.
import { chooseStored } from './inputs/select-options.ts';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** A tick is true or false, every other field its trimmed text. */
export function readForm(form: Element): Record<string, any> {
  const values: Record<string, string | boolean> = {};
  for (const field of fieldsOf(form)) {
    if (field.type === 'checkbox') values[field.name] = (field as HTMLInputElement).checked;
    else if (field.type !== 'radio' || (field as HTMLInputElement).checked) values[field.name] = field.value.trim();
  }
  return values;
}

/** Puts a record into the form. Fields that it says nothing about go back to what the markup gives them. */
export function fillForm(form: HTMLFormElement, record: Record<string, unknown> = {}): void {
  for (const option of form.querySelectorAll('option[data-stored]')) option.remove();
  form.reset();
  fillFields(form, record);
}

/**
 * Puts a record into fields, and leaves those alone that it says nothing about. A choice that is no longer offered is kept; it is
 * called what `account_name` says beside `account_id`.
 */
export function fillFields(form: Element, record: Record<string, unknown>): void {
  for (const field of fieldsOf(form)) {
    const value = record[field.name];
    if (value === undefined) continue;
    if (field.type === 'checkbox') (field as HTMLInputElement).checked = Boolean(value);
    else if (field.type === 'radio') (field as HTMLInputElement).checked = field.value === String(value);
    else if (field instanceof HTMLSelectElement)
      chooseStored(field, value, record[`${field.name.replace(/_id$/, '')}_name`] as string);
    else field.value = String(value ?? '');
  }
}

/**
 * Tells the user at a field what is wrong with it, until they change something. Answers false, so that a `save` can return
 * it: `return complainAbout(field, 'This account is closed')`.
 */
export function complainAbout(field: Field, sentence: string): false {
  field.setCustomValidity(sentence);
  field.reportValidity();
  const { value } = field;
  const settled = new AbortController();
  const settle = () => {
    field.setCustomValidity('');
    settled.abort();
  };
  // Another field may be the one to correct.
  for (const type of ['input', 'change'])
    (field.form ?? field).addEventListener(type, settle, { signal: settled.signal });
  // Forms for something new fill the field without an event, and give the focus back.
  const settleIfFilled = () => field.value === value || settle();
  document.addEventListener('focusin', settleIfFilled, { signal: settled.signal });
  return false;
}

/** A field by its element id, for forms whose fields other code knows that way. */
export function field(id: string): HTMLInputElement {
  return document.getElementById(id) as HTMLInputElement;
}

/** The same for a select. */
export const selectOf = (id: string): HTMLSelectElement => document.getElementById(id) as HTMLSelectElement;

/** A form's lines are records of their own, so their fields are none of the form's. */
function fieldsOf(form: Element): Field[] {
  const fields = [...form.querySelectorAll<Field>('input[name], select[name], textarea[name]')];
  return form.matches('.sheet *') ? fields : fields.filter((field) => !field.matches('.sheet *'));
}

/** For fields that stand there before their values do: what is changed until then would be overwritten, or save the rest empty. */
export async function lockWhile(container: HTMLElement, filling: Promise<unknown>): Promise<void> {
  Object.assign(container, { inert: true, ariaDisabled: 'true' });
  try {
    await filling;
  } finally {
    Object.assign(container, { inert: false, ariaDisabled: null });
  }
}
