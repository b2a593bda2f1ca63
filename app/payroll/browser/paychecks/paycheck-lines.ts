// The lines of a paycheck in its form: what is withheld, what the employer owes besides, and to which account each goes.
import { type Content, drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import type { AccountChoice, LineDefaults, PaycheckLine, PaycheckSetup, StandardLine } from '../../common/paychecks.ts';

/**
 * The body in the middle stays empty for the deductions that the form appends. They thus stand
 * below the standard withholdings and above what the employer owes.
 */
export function linesTemplate(setup: PaycheckSetup): Content {
  const rows = (kind: StandardLine['kind']) =>
    setup.lines.filter((line) => line.kind === kind).map((line) => standardRow(setup, line));
  return html`<table class="table">
    <thead><tr><th>Withheld from the employee</th><th class="col-amount amount">Amount</th><th>Owed on</th>
      <th class="col-line"></th></tr></thead>
    <tbody>${rows('withholding')}</tbody>
    <tbody id="pcOtherBody"></tbody>
    <tbody><tr><th colspan="4" scope="rowgroup">Owed by the employer on top</th></tr>${rows('employer')}</tbody></table>`;
}

/** A deduction that the user names. */
export function deductionRow(
  setup: PaycheckSetup,
  label: string,
  cents: number | null,
  accountId: number | null,
  onRemoved: () => void,
): HTMLElement {
  // The row has data-kind but neither data-key nor data-label. It is therefore summed as a
  // withholding, and readLines gives it the key "other" and the typed name.
  const row = drawInto<HTMLElement>(
    document.createElement('tbody'),
    html`<tr data-kind="withholding"><td><input class="form-input" name="label" .value=${label} autocomplete="off"
        aria-label="Deduction" placeholder="e.g. Local tax, SDI, Health insurance"></td>
      ${amountTemplate('Amount of the deduction', cents)}
      <td><select class="form-select" aria-label="Account of the deduction">${liabilityOptions(setup, setup.other_deduction)}</select></td>
      <td class="line-number"><button type="button" class="line-button" title="Remove" aria-label="Remove">${icon('close')}</button></td></tr>`,
  );
  chooseAccount(row.querySelector('select')!, accountId);
  row.querySelector('button')!.addEventListener('click', () => {
    // The row leaves the table before the callback runs, as the callback sums up the rows still
    // there.
    row.remove();
    onRemoved();
  });
  return row;
}

/** The first choice creates the standard account, as long as the company has none. */
export function expenseOptions({ expense_accounts: accounts }: PaycheckSetup, defaults: LineDefaults): Content {
  return accountOptions(accounts, defaults, !accounts.some(({ id }) => id === defaults.default_account_id));
}

function liabilityOptions({ liability_accounts: accounts }: PaycheckSetup, defaults: LineDefaults): Content {
  // The standard liability account is looked for by name, regardless of case and outer spaces,
  // whereas expenseOptions goes by the id. A company that already has an account of that name is
  // not offered a new one.
  const name = defaults.default_account_name.toLowerCase();
  return accountOptions(accounts, defaults, !accounts.some((each) => each.account_name.trim().toLowerCase() === name));
}

/** Chooses an account where the list has it. */
export function chooseAccount(
  select: HTMLSelectElement | HTMLInputElement,
  accountId: number | null | undefined,
): void {
  // Assigning a value that no option has would leave the select without a choice, so the list is
  // searched first. Null, undefined, 0 and an unlisted id keep the present choice.
  const options = (select as HTMLSelectElement).options;
  if (accountId && [...options].some(({ value }) => value === String(accountId))) select.value = String(accountId);
}

/**
 * Rows come in document order, and "withholding" includes the deductions named by the user.
 */
export function rowsOf(form: Element, kind: PaycheckLine['kind']): HTMLElement[] {
  return [...form.querySelectorAll<HTMLElement>(`tr[data-kind="${kind}"]`)];
}

/** In cents; nothing typed is nothing owed. */
export function rowAmount(row: HTMLElement): number {
  return readAmountField(row.querySelector('.amount-field')!) ?? 0;
}

/**
 * Withholdings come before employer taxes, and rows without an amount are included with 0.
 * Standard rows take their label from data-label, others from the trimmed input. The "(new)"
 * option has an empty value and gives null as the account.
 */
export function readLines(form: Element): PaycheckLine[] {
  return [...rowsOf(form, 'withholding'), ...rowsOf(form, 'employer')].map((row) => ({
    kind: row.dataset.kind as PaycheckLine['kind'],
    key: row.dataset.key ?? 'other',
    label: row.dataset.label ?? row.querySelector<HTMLInputElement>('[name="label"]')!.value.trim(),
    amount: centsToNumber(rowAmount(row)),
    account_id: Number(row.querySelector('select')!.value) || null,
  }));
}

function standardRow(setup: PaycheckSetup, line: StandardLine): TemplateResult {
  const { kind, key, label } = line;
  // The data attributes are how the form finds this row again: the kind for the sums, the kind and
  // key for prefilling, the label for saving.
  return html`<tr data-kind=${kind} data-key=${key} data-label=${label}><td data-text>${label}</td>${amountTemplate(label, null)}
    <td><select class="form-select" aria-label="Account of ${label}">${liabilityOptions(setup, line)}</select></td><td></td></tr>`;
}

/**
 * Null leaves the field empty so that the placeholder shows. rowAmount finds the input by its
 * class amount-field, so that class must stay.
 */
function amountTemplate(label: string, cents: number | null): TemplateResult {
  return html`<td><input class="form-input amount amount-field" inputmode="decimal" placeholder="0.00" autocomplete="off"
    aria-label=${label} .value=${cents === null ? '' : centsToDecimal(cents)}></td>`;
}

function accountOptions(accounts: readonly AccountChoice[], defaults: LineDefaults, isNew: boolean): Content {
  // The option with the default id is marked as selected. If none is marked, the browser shows the
  // first option, which is the "(new)" one where it is offered. A numbered account reads like
  // "2210 - Name".
  const { default_account_id: chosenId, default_account_name: name } = defaults;
  return [
    isNew ? html`<option value="">${name} (new)</option>` : null,
    accounts.map(
      ({ id, account_number: number, account_name: each }) =>
        html`<option value=${id} ?selected=${id === chosenId}>${number ? `${number} - ${each}` : each}</option>`,
    ),
  ];
}
