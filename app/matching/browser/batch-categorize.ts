// The dialog that gives all ticked lines the same account, payee and memo.
import { html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker, customerPicker, vendorPicker } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import type { BankLineInReview } from '../common/bank-review.ts';
import { ruleText } from '../common/merchants.ts';
import type { Assignment } from './assigning.ts';
import { redrawLines } from './review-list.ts';
import { findLine, matchingState } from './review-state.ts';
import { assignAll } from './similar-lines.ts';

const id = 'batchCategorizeModal';
const select = (name: string) => document.getElementById(name) as HTMLSelectElement;

// Runs once when the module is loaded. The fields therefore outlive a closed dialog, and begin has
// to empty them at each opening.
mountModal({
  id,
  title: 'Categorize',
  subtitle: html`<span id="batchCategorizeCount"></span> selected`,
  size: 'small',
  saveText: 'Apply',
  body: html`
    <label class="field"><span>Account</span><select id="batchCategorizeAccountId"></select></label>
    <label class="field"><span>Vendor</span><select id="batchCategorizeVendorId"></select></label>
    <label class="field"><span>Customer</span><select id="batchCategorizeCustomerId"></select></label>
    <label class="field"><span>Memo</span><input class="form-input" id="batchCategorizeMemo" autocomplete="off"></label>
    <label class="checkbox"><input type="checkbox" id="batchCreateRule"> Do the same with future lines of these merchants</label>`,
  onOpen: begin,
  save,
});
// The pickers are handed select elements found by id, so these three calls must stay below
// mountModal, which brings the elements into the page.
accountPicker(select('batchCategorizeAccountId'), { placeholder: '-- Select Account --' });
vendorPicker(select('batchCategorizeVendorId'), { placeholder: '-- No vendor --' });
customerPicker(select('batchCategorizeCustomerId'), { placeholder: '-- No customer --' });

/**
 * The check for an empty selection sits before the opening, so begin and save start from at least
 * one ticked id.
 */
export async function openBatchCategorize(): Promise<void> {
  if (matchingState.selectedIds.size === 0) showNotice('Select transactions to categorize first', 'warning');
  else await openModal(id);
}

function begin(): void {
  document.getElementById('batchCategorizeCount')!.textContent = String(matchingState.selectedIds.size);
  // The suffixes complete the ids of the fields, as in batchCategorizeMemo. A choice left over
  // from the last batch would otherwise be applied to the new lines.
  for (const name of ['AccountId', 'VendorId', 'CustomerId', 'Memo']) field(`batchCategorize${name}`).value = '';
  field('batchCreateRule').checked = false;
}

/**
 * Checks the fields, updates the lines, then creates rules if wanted. It gives true once all of
 * that is done; a complaint or a line that couldn't be updated ends it early.
 */
async function save(): Promise<boolean> {
  // A picker without a choice comes out as 0 here, and 0 becomes null. The tests below can then
  // treat "nothing chosen" as falsy.
  const accountId = Number(field('batchCategorizeAccountId').value) || null;
  const vendorId = Number(field('batchCategorizeVendorId').value) || null;
  const customerId = Number(field('batchCategorizeCustomerId').value) || null;
  const memo = field('batchCategorizeMemo').value.trim();
  const createsRule = field('batchCreateRule').checked;
  if (vendorId && customerId)
    return complainAbout(field('batchCategorizeCustomerId'), 'A line has a vendor or a customer, not both.');
  // Fields left blank are omitted, as spreading null or an empty text adds no key. Vendor and
  // customer travel as a pair: choosing vendor 7 alone gives vendor 7 and customer null, while
  // choosing neither mentions neither.
  const assignment: Assignment = {
    ...(accountId && { assigned_account_id: accountId }),
    ...((vendorId || customerId) && { assigned_vendor_id: vendorId, assigned_customer_id: customerId }),
    ...(memo && { assigned_memo: memo }),
  };
  // A memo or a vendor alone is enough for the lines themselves. A rule needs an account, so
  // ticking the rule box makes the account required.
  if (Object.keys(assignment).length === 0 || (createsRule && !accountId))
    return complainAbout(field('batchCategorizeAccountId'), 'Please choose an account first.');
  // Ids whose line findLine doesn't find drop out here, so the counts below refer to lines found
  // and not to ticks.
  const lines = [...matchingState.selectedIds].flatMap((lineId) => findLine(lineId) ?? []);
  const doneCount = await assignAll(lines, assignment);
  // With 10 lines and 8 done this reports "2 of 10". No rules are created then, and the ticks
  // stay.
  if (doneCount < lines.length) {
    showNotice(`${lines.length - doneCount} of ${lines.length} transactions could not be updated`, 'error');
    return false;
  }
  // Rules come after the lines were all updated. If creating one fails, the error leaves save
  // before the ticks are cleared.
  const rules = createsRule ? await createRules(lines, assignment) : 0;
  const made = rules > 0 ? ` and ${countOf(rules, 'rule')} created` : '';
  showNotice(`${doneCount} transactions categorized${made}`, 'success');
  matchingState.selectedIds.clear();
  redrawLines();
  return true;
}

/** One for each merchant among the lines. */
async function createRules(lines: readonly BankLineInReview[], assignment: Assignment): Promise<number> {
  // The set merges lines with the same rule text, and empty texts are dropped. Three lines, two of
  // them with the same text, lead to two rules.
  const texts = new Set(lines.map((line) => ruleText(line.source_description)).filter(Boolean));
  // Sent one after the other. A failed request stops the loop, and the rules before it have been
  // created already.
  for (const text of texts)
    await request('POST', '/api/matching-rules', {
      name: `Rule: ${text}`,
      conditions: { description_contains: text },
      account_id: assignment.assigned_account_id,
      vendor_id: assignment.assigned_vendor_id,
      customer_id: assignment.assigned_customer_id,
      memo_template: assignment.assigned_memo,
    });
  return texts.size;
}
