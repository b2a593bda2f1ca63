// The fields of one change of a scenario. What is typed goes straight into the draft.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { figureOf, figureText } from '../../../frame/browser/inputs/figure-field.ts';
import type { DraftChange, DraftValue } from '../../common/scenarios/draft.ts';
import type { ScenarioLookups } from '../../common/scenarios/scenarios.ts';

/**
 * The value may be a number, but it is compared with the chosen one as text, so 12 and '12' select
 * the same option.
 */
type Choice = readonly [value: string | number, text: string];

/**
 * Each control carries its property name in `data-key`, which `takeField` reads back to know where
 * to write. A new field therefore needs a key that matches the draft, and a kind of control that
 * `read` can tell apart.
 */
export function changeFields(change: DraftChange, lookups: ScenarioLookups | null): TemplateResult[] {
  // The id of the change is part of the element id, so two changes of the same type in one
  // scenario don't share ids.
  const place = (key: string) => ({ id: `cfs-${change.id}-${key}`, key });
  const labelled = (text: string, input: TemplateResult) =>
    html`<label class="field"><span>${text}</span>${input}</label>`;
  // The class `figure-field` is more than styling: `read` recognises by it that the text has to be
  // parsed as a figure.
  const figure = (key: string, text: string, hint = '') =>
    labelled(
      text,
      html`<input class="form-input amount figure-field" id=${place(key).id} data-key=${key} autocomplete="off"
        placeholder=${hint} value=${figureText(change[key] as string | number | null)}>`,
    );
  const day = (key: string, text: string) =>
    labelled(
      text,
      html`<input class="form-input" type="date" id=${place(key).id} data-key=${key} value=${change[key] ?? ''}>`,
    );
  // A chosen value of null or undefined is compared as an empty string and so selects the choice
  // with the empty value, if there is one. `chosen` can be passed in when the selection doesn't
  // come from the property named by `key`.
  const select = (key: string, text: string, choices: readonly Choice[], chosen = change[key]) =>
    labelled(
      text,
      html`<select class="form-select" id=${place(key).id} data-key=${key}>${choices.map(
        ([value, label]) =>
          html`<option value=${value} ?selected=${String(value) === String(chosen ?? '')}>${label}</option>`,
      )}</select>`,
    );
  const tick = (key: string, text: string) =>
    html`<label class="checkbox"><input type="checkbox" id=${place(key).id} data-key=${key} ?checked=${change[key] === true}> ${text}</label>`;
  // The empty choice comes first and is stored as null by `read`. While the lookups are absent it
  // is the only choice, so the form can still be drawn.
  const named = (rows: readonly { id: number; name: string }[] | undefined, none: string): Choice[] => [
    ['', none],
    ...(rows ?? []).map(({ id, name }) => [id, name] as const),
  ];
  // These two are shared by the types that run over a span. Types that need another wording build
  // their own field on `start_date` instead, so the stored key stays the same whatever the label
  // says.
  const from = day('start_date', 'From');
  const until = day('end_date', 'Until');

  switch (change.type) {
    case 'hire':
      return [
        figure('headcount', 'People'),
        figure('monthly_cost_per_head', 'Cost per person a month', 'Pay, taxes, benefits'),
        from,
        until,
      ];
    case 'price_change':
      return [figure('percent', 'Change in percent'), from, until];
    case 'lose_customer':
      return [
        select('customer_id', 'Customer', named(lookups?.customers, '')),
        from,
        tick('keep_open_invoices', 'Still pays open invoices'),
      ];
    case 'new_revenue':
      return [figure('amount_per_month', 'Amount a month'), figure('collection_days', 'Paid after days'), from, until];
    // One list covers two properties: categories are offered by key, accounts by numeric id. The
    // account wins when both are set, which matters because choosing an account leaves the earlier
    // category in the draft.
    case 'expense_change':
      return [
        select(
          'expenses',
          'Expenses',
          [
            ...(lookups?.expense_categories ?? []).map(({ key, label }) => [key, label] as const),
            ...(lookups?.expense_accounts ?? []).map(({ id, name }) => [id, name] as const),
          ],
          change.account_id ?? change.category,
        ),
        select('mode', 'Change in', [
          ['percent', 'Percent'],
          ['amount', 'Dollars a month'],
        ]),
        figure('value', 'Change by'),
        from,
        until,
      ];
    case 'loan':
      return [
        figure('amount', 'Amount'),
        day('start_date', 'Paid out on'),
        figure('annual_rate', 'Interest a year, %'),
        figure('monthly_repayment', 'Repayment a month', 'Interest only'),
        day('first_repayment_date', 'First repayment'),
      ];
    case 'delay_payment':
      return [
        figure('weeks', 'Weeks later'),
        select('vendor_id', 'Bills of', named(lookups?.vendors, 'All vendors')),
        select('account_id', 'Booked to', named(lookups?.expense_accounts, 'All accounts')),
        day('start_date', 'Due from'),
      ];
    case 'one_off':
      return [
        select('direction', 'Direction', [
          ['out', 'Paid out'],
          ['in', 'Comes in'],
        ]),
        figure('amount', 'Amount'),
        day('start_date', 'On'),
        tick('affects_profit', 'Counts in profit'),
      ];
    default:
      return nothing as never;
  }
}

/**
 * Selects under these keys hold numeric ids, which the DOM returns as text. The combined
 * `expenses` list is not among them, because `takeField` handles it before `read` is reached.
 */
const ids = new Set(['customer_id', 'vendor_id', 'account_id']);

/** Text that can't be read as a figure stays, and counts as missing. */
export function takeField(change: DraftChange, field: HTMLInputElement | HTMLSelectElement): void {
  const key = field.dataset.key!;
  const { value } = field;
  if (key === 'expenses') {
    // A numeric value is an account and other text a category: '12' gives account 12, while a word
    // gives NaN and so null. Choosing a category must also clear `account_id`, or the select would
    // go on showing the account.
    const account = Number(value) || null;
    Object.assign(change, account ? { account_id: account } : { account_id: null, category: value });
  } else change[key] = read(key, field);
}

function read(key: string, field: HTMLInputElement | HTMLSelectElement): DraftValue {
  // The order of these checks matters. A checkbox comes first because its `value` doesn't tell
  // whether it is ticked.
  if (field.matches('[type="checkbox"]')) return (field as HTMLInputElement).checked;
  // With `??` a figure of 0 is kept as a number; only null or undefined falls back to the trimmed
  // text.
  if (field.matches('.figure-field')) return figureOf(field as HTMLInputElement) ?? field.value.trim();
  if (ids.has(key)) return Number(field.value) || null;
  // An emptied start date is stored as an empty string, while other emptied fields become null.
  return field.value || (key === 'start_date' ? '' : null);
}
