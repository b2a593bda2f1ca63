// The form for a matching rule: which bank lines it is for, and what they get.

import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice, showOffer } from '../../../frame/browser/notice.ts';
import { accountPicker, customerPicker, vendorPicker } from '../../../frame/browser/picker.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import type { LinkedBankAccount } from '../../common/bank-review.ts';
import { compileExpression, type ListedRule, type RuleConditions } from '../../common/matching-rules.ts';
import { ruleText } from '../../common/merchants.ts';
import { rulesChanged } from '../changes.ts';
import { findLine } from '../review-state.ts';
import { applyAllRules } from './rule-application.ts';
import { ruleTemplates } from './rule-templates.ts';
import styles from './rules.css' with { type: 'text' };
import {
  addSplitRow,
  fillSplits,
  getSplitAllocations,
  splitSection,
  toggleSplitSection,
  updateSplitTotal,
} from './split-rows.ts';

const id = 'createRuleModal';
const expressionHint = 'Regular expression pattern. Case-insensitive. Leave blank to use simple text matching above.';

/** What the form begins with. */
interface RuleDraft extends Partial<Omit<ListedRule, 'conditions'>> {
  /**
   * Optional here, as a draft may come without conditions. Spreading undefined in fill then simply
   * adds no fields.
   */
  conditions?: RuleConditions;
}

addStyles(styles);

/**
 * The name of each input is the key by which fill hands it a value and save reads it back, so
 * renaming one changes what is sent to the server. The bank account select starts without options,
 * which fill draws at each opening.
 */
const modal = mountModal({
  id,
  title: 'Matching Rule',
  size: 'large',
  saveText: 'Save rule',
  body: html`
    <label class="field"><span>Name</span><input class="form-input" id="newRuleName" name="name" maxlength="200" required autocomplete="off"></label>
    <h3>For bank lines whose</h3>
    <div class="form-grid">
      <label class="field"><span>Description contains</span>
        <input class="form-input" id="newRuleDescriptionContains" name="description_contains" autocomplete="off"></label>
      <label class="field"><span>Memo contains</span>
        <input class="form-input" id="newRuleMemoContains" name="memo_contains" autocomplete="off"></label>
      <label class="field"><span>Bank account is</span><select class="form-select" id="newRuleBankAccountFilter" name="bank_account_filter_id"></select></label>
      <label class="field"><span>Money goes</span><select class="form-select" name="line_type"><option value="">In or out</option>
        <option value="withdrawal">Out</option><option value="deposit">In</option></select></label>
    </div>
    <label class="field"><span>Description matches <span id="regexValidationIcon"></span></span>
      <input class="form-input" id="newRuleRegex" name="description_matches" autocomplete="off" spellcheck="false"
        aria-describedby="regexValidationMsg" @input=${({ target }: Event) => validateRegexField(target as HTMLInputElement)}>
      <small id="regexValidationMsg"></small></label>
    <h3>Assign</h3>
    <div class="form-grid">
      <label class="field"><span>Account</span><select name="account_id"></select></label>
      <label class="field"><span>Vendor</span><select name="vendor_id"></select></label>
      <label class="field"><span>Customer</span><select name="customer_id"></select></label>
      <label class="field"><span>Memo</span><input class="form-input" name="memo_template" autocomplete="off"></label>
    </div>
    ${splitSection()}
    <label class="checkbox"><input type="checkbox" name="auto_confirm"> Accept matching lines without asking</label>
    <details><summary>Order of rules</summary><div class="form-grid">
      <label class="field"><span>Priority</span><input class="form-input" type="number" step="1" name="priority"></label>
      <label class="field"><span>Group</span><input class="form-input" name="rule_group" autocomplete="off"></label></div>
      <label class="checkbox"><input type="checkbox" name="stop_on_match"> Later rules add nothing to what this one has matched</label></details>`,
  onOpen: fill,
  save,
});
/**
 * The form is mounted once and used for every rule, so the pickers are attached here a single time
 * and fill only changes values.
 */
const form = modal.querySelector('form')!;
const select = (name: string) => form.querySelector<HTMLSelectElement>(`select[name="${name}"]`)!;

accountPicker(select('account_id'));
vendorPicker(select('vendor_id'), { placeholder: 'No vendor' });
customerPicker(select('customer_id'), { placeholder: 'No customer' });
publish({
  addSplitRow,
  getSplitAllocations,
  populateRuleBankAccountDropdown,
  toggleSplitSection,
  updateSplitTotal,
  useRuleTemplate,
  validateRegexField,
});

/** The rule that is being changed; null while a new one is written. */
let editedId: number | null = null;

/**
 * The rule's id travels with it into fill, which is what makes the later save a change and not a
 * new rule.
 */
export const openRule = (rule: ListedRule): Promise<boolean> => openModal(id, rule);

/** Opens the form, for the merchant of a bank line where one is given, and resolves once it is filled. */
export async function openCreateRuleModal(lineId?: number | string): Promise<boolean> {
  const line = lineId === undefined ? undefined : findLine(lineId);
  // Both a missing id and an id that findLine doesn't know end here, with a form for a new rule
  // that has only the defaults.
  if (!line) return openModal(id, {});
  // Where ruleText leaves nothing of the description, the bank's full text is used, so that the
  // name and the condition have something to go on.
  const text = ruleText(line.source_description) || line.source_description;
  // No id is passed, so saving creates a rule. The sign of the amount picks the direction: -42.50
  // gives withdrawal, while 42.50 and 0 give deposit. What the line has already been assigned
  // becomes the proposal for the rule.
  return openModal(id, {
    name: `Rule: ${text}`,
    conditions: { description_contains: text, line_type: Number(line.source_amount) < 0 ? 'withdrawal' : 'deposit' },
    account_id: line.assigned_account_id,
    vendor_id: line.assigned_vendor_id,
    customer_id: line.assigned_customer_id,
    memo_template: line.assigned_memo,
  } satisfies RuleDraft);
}

export async function useRuleTemplate(position: number): Promise<void> {
  const template = ruleTemplates[position];
  // A position outside the list opens nothing.
  if (!template) return;
  const accounts = await accountList.load();
  // The first account whose name fits the template's expression is proposed, and null leaves the
  // choice to the user. A template of type “any” adds no line_type at all, so the form stays at
  // “In or out”.
  await openModal(id, {
    name: template.name,
    conditions: {
      description_matches: template.matches,
      ...(template.type !== 'any' && { line_type: template.type }),
    },
    account_id: accounts.find((account) => template.account.test(account.account_name))?.id ?? null,
  } satisfies RuleDraft);
}

async function fill(rule: RuleDraft = {}): Promise<void> {
  // Set at every opening, before anything is awaited, so that the id of a rule edited earlier
  // can't turn a new rule into a change of the old one.
  editedId = rule.id ?? null;
  const bankAccounts = await request<LinkedBankAccount[]>('GET', '/api/linked-bank-accounts');
  // Two things are kept away from fillForm: the bank account, whose select has no current options
  // yet, and the splits, which are rows and not a single field. The rows are built from the rule's
  // actions below, and its own split_allocations are dropped.
  const {
    conditions,
    bank_account_filter_id: filterId,
    split_allocations: _,
    ...columns
  } = { split_allocations: null, ...rule };
  // Later spreads win, so the two defaults hold only for a draft that doesn't bring its own value:
  // a saved priority of 5 stays 5. The conditions are laid flat beside the columns, because the
  // form has one level of names.
  fillForm(form, { stop_on_match: true, priority: 0, ...columns, ...conditions });
  populateRuleBankAccountDropdown(bankAccounts, filterId);
  fillSplits(rule.actions?.split_allocations ?? []);
  // A value set by code fires no input event, so without this call the mark and message of the
  // previous rule would remain.
  validateRegexField(field('newRuleRegex'));
}

export function populateRuleBankAccountDropdown(
  accounts: readonly LinkedBankAccount[],
  selectedId: number | string | null = null,
): void {
  const filter = field('newRuleBankAccountFilter');
  draw(filter, [
    html`<option value="">Any bank account</option>`,
    ...accounts.map(
      ({ id: accountId, name, account_number: number }) =>
        html`<option value=${accountId}>${number ? `${number} - ${name}` : name}</option>`,
    ),
  ]);
  // Ids are compared as text because they may come as numbers or strings. Null, or an account that
  // isn't offered, selects “Any bank account”.
  const isOffered = accounts.some((account) => String(account.id) === String(selectedId));
  filter.value = isOffered ? String(selectedId) : '';
}

/** Says while somebody types whether the expression can be read. The server evaluates the same dialect. */
export function validateRegexField(input: HTMLInputElement): boolean {
  const pattern = input.value.trim();
  // Three states follow from this. Blank gives null, which counts as valid and shows the hint. A
  // readable expression gets a tick. Something like “fee(” carries an error, gets a cross and
  // makes the method return false.
  const compiled = pattern === '' ? null : compileExpression(pattern);
  const error = compiled && 'error' in compiled ? compiled.error : null;
  const message = document.getElementById('regexValidationMsg')!;
  document.getElementById('regexValidationIcon')!.textContent = compiled ? (error === null ? '✓' : '✗') : '';
  message.textContent = compiled
    ? error === null
      ? 'Valid regex pattern'
      : `Invalid regex: ${error}`
    : expressionHint;
  message.className = compiled ? (error === null ? 'text-success' : 'text-danger') : 'text-muted';
  // The attribute is removed rather than set to false, so that a corrected or emptied field
  // carries no trace of the earlier error.
  if (error === null) input.removeAttribute('aria-invalid');
  else input.setAttribute('aria-invalid', 'true');
  return error === null;
}

/**
 * Runs all checks before the first request and stops at the first one that fails, pointing to the
 * field concerned. The conditions are taken out of the flat form values here, the reverse of what
 * fill does.
 */
async function save(): Promise<boolean> {
  const { description_contains, memo_contains, description_matches, line_type, ...columns } = readForm(form);
  if (!validateRegexField(field('newRuleRegex')))
    return complainAbout(field('newRuleRegex'), 'This expression can’t be read.');
  const conditions = { description_contains, memo_contains, description_matches, line_type };
  // One condition is enough, and the bank account counts as one although it is sent as a column.
  // Without this check a rule could be saved that names no lines at all.
  if (!Object.values(conditions).some(Boolean) && !columns.bank_account_filter_id)
    return complainAbout(field('newRuleDescriptionContains'), 'Please say which lines the rule is for.');
  const splits = getSplitAllocations();
  // Null means that the user has already been told what is wrong with a share. An empty array is
  // truthy, so a rule without a split goes on.
  if (!splits) return false;
  // A vendor or customer alone will do: the account is only asked for when there is nothing else
  // to assign.
  if (!columns.account_id && splits.length === 0 && !columns.vendor_id && !columns.customer_id)
    return complainAbout(select('account_id'), 'Please choose what matching lines get.');
  const body = { ...columns, conditions, split_allocations: splits };
  if (editedId === null) await request('POST', '/api/matching-rules', body);
  else await request('PUT', `/api/matching-rules/${editedId}`, body);
  const done = editedId === null ? 'Rule created' : 'Rule saved';
  // Awaited before the message, so those who listen for changed rules have been told by the time
  // the user reads that it is saved.
  await rulesChanged();
  // The rules dialog has its own button for applying all rules, so a plain notice is enough there.
  // Elsewhere the notice carries that action itself.
  if (isModalOpen('manageRulesModal')) showNotice(done, 'success');
  // Lines that wait already get it when somebody says so.
  else showOffer(done, 'success', 'Apply to waiting lines', applyAllRules);
  return true;
}
