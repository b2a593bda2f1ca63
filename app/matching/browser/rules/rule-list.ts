// The dialog with the company's matching rules: what each looks for, how often it helped, and templates for new ones.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { drawInPlace, html, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { accountLabel } from '../../../frame/browser/inputs/account-order.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { applySmoothScroll } from '../../../frame/browser/smooth-scroll.ts';
import type { ListedRule } from '../../common/matching-rules.ts';
import { onRulesChanged } from '../changes.ts';
import { tryTo } from '../refused.ts';
import { applyAllRules } from './rule-application.ts';
import { openCreateRuleModal, openRule, useRuleTemplate } from './rule-form.ts';
import { type RuleTemplate, ruleTemplates } from './rule-templates.ts';

const id = 'manageRulesModal';
const path = '/api/matching-rules';
const part = (name: string) => document.getElementById(name)!;

const modal = mountModal({
  id,
  title: 'Matching Rules',
  size: 'large',
  body: html`<div class="toolbar"><button type="button" class="btn btn-small writes" @click=${() => openCreateRuleModal()}>${icon('add')}New rule</button>
      <button type="button" class="btn btn-small btn-quiet writes" id="toggleTemplatesBtn" @click=${toggleRuleTemplates}>Show Templates</button>
      <span class="spacer"></span>
      <button type="button" class="btn btn-small writes" @click=${applyAllRules}>${icon('repeat')}Apply all rules</button></div>
    <div class="rule-templates writes hidden" id="ruleTemplatesGrid"></div>
    <div id="matchingRulesList" aria-live="polite"></div>`,
  // Runs at every opening, so the rules are read afresh each time and not kept from the last
  // visit.
  onOpen: () => {
    applySmoothScroll(modal.querySelector<HTMLElement>('.modal-body')!);
    populateRuleTemplates();
    return loadRules();
  },
});
publish({ populateRuleTemplates, toggleRuleTemplates });

export const openManageRulesModal = (): Promise<boolean> => openModal(id);

export async function loadRules(): Promise<void> {
  const list = part('matchingRulesList');
  // The accounts are loaded along with the rules though their answer isn't used:
  // describeConditions reads them from accountList.current() while drawing, and can't wait for
  // them there.
  const answers = await latest(list, Promise.all([request<ListedRule[]>('GET', path), accountList.load()]));
  // No answer means nothing is drawn, and the table stays as it was.
  if (!answers) return;
  const [rules] = answers;
  drawInPlace(list, rules.length > 0 ? rulesTable(rules) : noRules());
}

// A closed dialog needs no update, since opening it loads the rules anyway.
onRulesChanged(() => isModalOpen(id) && loadRules());

function rulesTable(rules: readonly ListedRule[]): TemplateResult {
  // Rows are keyed by the rule's id, so a rule keeps its own row, with its switch and focus, when
  // others are added or removed above it.
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Rule</th><th class="roomy">Looks for</th><th>Assigns</th>
      <th class="col-number amount roomy">Matched</th><th>Active</th><th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${repeat(rules, (rule) => rule.id, ruleRow)}</tbody></table></div>`;
}

function ruleRow(rule: ListedRule): TemplateResult {
  const { name, account_name, vendor_name, customer_name, execution_stats: stats } = rule;
  const wanted = describeConditions(rule);
  // The vendor goes before the customer, and only one of them is shown. Missing names drop out
  // together with their separator: account “Rent” with vendor “City Homes” gives “Rent · City
  // Homes”, and without a vendor or customer just “Rent”.
  const assigned = [account_name, vendor_name ?? customer_name].filter(Boolean).join(' · ');
  // Shown as the tooltip of the total, which is itself a dash while the rule has never matched.
  const recent = `${formatNumber(stats.matches_last_30d, 0)} in the last 30 days`;
  // By the time of the change event the box already holds the new state, so that is what gets
  // sent, not the opposite of rule.is_active.
  const toggle = ({ target }: Event) => toggleRuleActive(rule.id, (target as HTMLInputElement).checked);
  return html`<tr><td class="clip" title=${name}>${name}</td><td class="clip roomy" title=${wanted}>${wanted}</td>
    <td class="clip" title=${assigned}>${assigned}</td>
    <td class="amount roomy" title=${recent}>${stats.total_matched > 0 ? formatNumber(stats.total_matched, 0) : '–'}</td>
    <td><input type="checkbox" role="switch" .checked=${rule.is_active} aria-label="${name} is active" @change=${toggle}></td>
    <td class="row-actions"><button type="button" class="row-button writes" title="Edit" aria-label="Edit ${name}"
        @click=${() => openRule(rule)}>${icon('edit')}</button><button type="button" class="row-button delete writes" title="Delete"
        aria-label="Delete ${name}" @click=${() => deleteMatchingRule(rule.id, name)}>${icon('delete')}</button></td></tr>`;
}

/**
 * Puts the conditions into one line for the table cell and its tooltip. A rule for “acme” on
 * deposits reads: “acme”, money in. An expression is shown as written, without quotes, which tells
 * it from plain text.
 */
function describeConditions({ conditions, bank_account_filter_id: bankId }: ListedRule): string {
  const { description_contains, memo_contains, description_matches, line_type } = conditions;
  // A bank account that isn't among the loaded ones is left out of the description.
  const bank = bankId && accountList.current().find((account) => account.id === bankId);
  return [
    description_contains && `“${description_contains}”`,
    memo_contains && `memo “${memo_contains}”`,
    description_matches,
    line_type && (line_type === 'deposit' ? 'money in' : 'money out'),
    bank && accountLabel(bank),
  ]
    .filter(Boolean)
    .join(', ');
}

function noRules(): TemplateResult {
  return html`<div class="empty-state">${icon('filter', 'icon-large')}<strong>No rules yet</strong>
    <p>A rule gives bank lines their account as soon as they arrive. Begin with a template, or with “Always do this…” at a line.</p></div>`;
}

function populateRuleTemplates(): void {
  // Typed as a Record over the template types, so a new type won't compile until it has a label
  // here.
  const types: Record<RuleTemplate['type'], string> = { withdrawal: 'Expense', deposit: 'Income', any: 'Any' };
  // Each button passes on its index and not the template, and useRuleTemplate looks it up in the
  // same array. Both sides must keep using the same order.
  drawInPlace(
    part('ruleTemplatesGrid'),
    html`${ruleTemplates.map(
      (template, position) =>
        html`<button type="button" class="btn" @click=${() => useRuleTemplate(position)}>${icon(template.icon)}<span>${template.name}
          <small class="text-muted">${types[template.type]}</small></span></button>`,
    )}`,
  );
}

function toggleRuleTemplates(): void {
  // toggle returns true when it has just added the class, so the result says whether the templates
  // are hidden now. The button's words follow from that and can't drift from the grid.
  const isHidden = part('ruleTemplatesGrid').classList.toggle('hidden');
  part('toggleTemplatesBtn').textContent = isHidden ? 'Show Templates' : 'Hide';
}

export async function toggleRuleActive(ruleId: number, isActive: boolean): Promise<void> {
  await tryTo('Failed to update rule', async () => {
    // Only the switch is sent, so this request carries no other field of the rule, such as one
    // changed elsewhere since the list was drawn.
    await request('PATCH', `${path}/${ruleId}`, { is_active: isActive });
    showNotice(`Rule ${isActive ? 'enabled' : 'disabled'}`, 'success');
  });
  await loadRules();
}

export async function deleteMatchingRule(ruleId: number, name: string): Promise<void> {
  // Built as a template so that the rule's name is inserted as text and can't bring markup of its
  // own.
  const question = html`<p>Delete rule "${name}"?</p><p>This cannot be undone.</p>`;
  await tryTo('Failed to delete rule', async () => {
    // The list is read again only when deleteRecord reports a deletion. Otherwise the table stays
    // untouched.
    if (await deleteRecord(`${path}/${ruleId}`, 'rule', question)) await loadRules();
  });
}
