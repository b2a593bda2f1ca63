// The shares of a rule that divides a line over several accounts.
import { drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import type { SplitAllocation } from '../../common/bank-review.ts';

const container = () => document.getElementById('splitRowsContainer')!;
/**
 * Read from the page at each call, in the order shown. The rows themselves hold the shares, so
 * there is no second list to keep in step.
 */
const rows = () => [...container().querySelectorAll<HTMLElement>('.split-row')];
/**
 * The name completes a class: “account-id” finds .split-account-id. That one is a select, but
 * callers read its value just as they do an input's.
 */
const partOf = (row: Element, name: string) => row.querySelector<HTMLInputElement>(`.split-${name}`)!;

export function splitSection(): TemplateResult {
  return html`<label class="checkbox"><input type="checkbox" id="newRuleEnableSplit" @change=${toggleSplitSection}> Split the amount over several accounts</label>
    <div class="stack hidden" id="splitAllocationSection"><div class="stack" id="splitRowsContainer"></div>
      <div class="toolbar"><button type="button" class="btn btn-small btn-quiet" @click=${() => addSplitRow()}>${icon('add')}Add row</button>
        <span class="spacer"></span><span id="splitTotalBadge" role="status"></span></div></div>`;
}

/** Rows stay while they are hidden, so that a slip of the mouse loses nothing. */
export function toggleSplitSection(): void {
  const isOn = field('newRuleEnableSplit').checked;
  document.getElementById('splitAllocationSection')!.classList.toggle('hidden', !isOn);
  // Two blank rows, because a split needs at least two accounts. Rows that are still there from
  // before are kept instead.
  if (isOn && rows().length === 0) for (let count = 0; count < 2; count++) addSplitRow();
}

export function fillSplits(splits: readonly SplitAllocation[]): void {
  // The form is reused, so the previous rule's rows go first. The new rows must be in place before
  // toggleSplitSection runs, or it would add two blank ones to a rule that has shares.
  container().replaceChildren();
  for (const split of splits) addSplitRow(split);
  field('newRuleEnableSplit').checked = splits.length > 0;
  toggleSplitSection();
  updateSplitTotal();
}

export function addSplitRow(split?: SplitAllocation): void {
  // Refers to the row that is assigned below, which works because it runs only on a click. The
  // total is counted after the row has gone.
  const remove = () => {
    row.remove();
    updateSplitTotal();
  };
  const row = drawInto(
    container(),
    html`<div class="split-row"><select class="split-account-id" aria-label="Account"></select>
      <input class="form-input split-percentage" type="number" min="0" max="100" step="0.01" placeholder="%" aria-label="Percentage"
        .value=${String(split?.percentage ?? '')} @input=${updateSplitTotal}>
      <input class="form-input split-memo" placeholder="Memo (optional)" aria-label="Memo" .value=${split?.memo ?? ''}>
      <button type="button" class="row-button" title="Remove" aria-label="Remove" @click=${remove}>${icon('close')}</button></div>`,
  );
  const select = row.querySelector('select')!;
  accountPicker(select, { placeholder: 'Search account...' });
  // Set after the picker is attached, as the select is drawn without any options of its own.
  select.value = String(split?.account_id ?? '');
}

/**
 * A blank or unreadable share counts as 0, so one unfinished row doesn't turn the total into NaN.
 */
const sumOfShares = () => rows().reduce((sum, row) => sum + (Number(partOf(row, 'percentage').value) || 0), 0);
/**
 * Shares have two decimals, so three of 33.33 come to 99.99 and must pass. The limit lies a little
 * above 0.01 to allow for floating-point error. Three of 33.3 make 99.9 and fail.
 */
const isWhole = (total: number) => Math.abs(total - 100) < 0.0101;

export function updateSplitTotal(): void {
  const total = sumOfShares();
  const badge = document.getElementById('splitTotalBadge')!;
  badge.textContent = `Total: ${total.toFixed(1)}%`;
  badge.className = isWhole(total) ? 'text-success' : 'text-danger';
}

/** None where the amount isn't split. Null after the user was told what is missing. */
export function getSplitAllocations(): SplitAllocation[] | null {
  if (!field('newRuleEnableSplit').checked) return [];
  const splits: SplitAllocation[] = [];
  for (const row of rows()) {
    const [account, percentage, memo] = ['account-id', 'percentage', 'memo'].map((name) => partOf(row, name));
    // A row with neither account nor share is passed over, even if it has a memo.
    if (!account!.value && !percentage!.value) continue;
    if (!account!.value) return complain(account!, 'Please choose an account for this share.');
    // Written as a negation so that blank, zero, negative and unreadable shares are all caught.
    if (!(Number(percentage!.value) > 0)) return complain(percentage!, 'Please give this account a share.');
    splits.push({
      account_id: Number(account!.value),
      percentage: Number(percentage!.value),
      memo: memo!.value.trim(),
    });
  }
  // With no rows left both checks are skipped and the result is empty, as for a rule without a
  // split.
  const first = rows()[0];
  if (first && splits.length < 2) return complain(partOf(first, 'percentage'), 'A split needs at least two accounts.');
  if (first && !isWhole(sumOfShares())) return complain(partOf(first, 'percentage'), 'The shares must come to 100%.');
  return splits;
}

/**
 * Returns null so that a caller can complain and give up in one statement.
 */
function complain(input: HTMLInputElement, sentence: string): null {
  complainAbout(input, sentence);
  return null;
}
