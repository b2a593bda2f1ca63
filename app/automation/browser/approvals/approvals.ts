// Journal entries that wait for a reviewer, what was decided, and who has to be asked. The accountant's workspace has the
// same panel once more, whose ids begin with "at".
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { addStyles, type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import { type ApprovalRules, mayDecide, rankedRoles } from '../../../ledger/common/approval-rules.ts';
import type { DecidedEntry, PendingEntry, SubmittedEntry } from '../../common/approvals.ts';
import styles from './approvals.css' with { type: 'text' };

// Shows the journal entries that wait for approval and those already decided, and lets a reviewer
// decide and change the rules. The same functions serve two panels, told apart by a prefix on
// their element ids. The rules are loaded first, since they settle who sees the decision buttons
// and what an empty list says. A decision carries the state of the entry as it was last loaded,
// and afterwards both lists are loaded again in each panel on the page. The rules and the shown
// entries are module state that both panels share.
addStyles(styles);

const view = 'je-approvals';
const pendingId = 'pendingApprovalsArea';
const historyId = 'approvalHistoryArea';

type Panel = '' | 'at';

/**
 * The empty panel keeps an id as it is; "at" with pendingApprovalsArea gives
 * atPendingApprovalsArea. Markup and lookups both have to go through here or they miss each other.
 */
const idIn = (panel: Panel, id: string) => (panel ? panel + capitalizeFirst(id) : id);

/** As they were shown: a decision is about what the reviewer has seen. */
const shownEntries = new Map<number, PendingEntry>();
/**
 * Stands in until the settings are loaded and again when loading them fails.
 */
const usualRules: ApprovalRules = { require_je_approval: false, je_approval_min_role: 'manager' };
/**
 * Replaced as a whole, never changed in place, so usualRules keeps its values.
 */
let rules = usualRules;

mountView(view, {
  actions: html`<button type="button" class="btn" @click=${toggleApprovalSettings}>${icon('settings')}Settings</button>`,
  body: approvalPanel(''),
});
registerView(view, { onShow: loadMainPanel });
onJournalChanged(whileShown(view, () => loadPanels()));

async function loadMainPanel(): Promise<void> {
  // Has to finish before the lists are drawn, because the pending table and its empty state read
  // the rules. The two lists don't depend on each other and load side by side.
  await loadApprovalSettings();
  await Promise.all([loadPendingApprovals(), loadApprovalHistory()]);
}

/** The settings take changes once they are known. */
export function approvalPanel(panel: Panel): TemplateResult {
  // The fields start out disabled and the Save row hidden; showRules opens them once the rules say
  // that this user may change them.
  const id = (name: string) => idIn(panel, name);
  return html`<form class="card approval-settings hidden" id=${id('approvalSettingsPanel')} @submit=${saveApprovalSettings}>
      <label class="setting"><span><strong>Journal entries wait for approval</strong>
          <p>Checks, deposits and transfers don't, nor do entries of people who may approve.</p></span>
        <input type="checkbox" class="switch" id=${id('requireJEApproval')} disabled></label>
      <label class="setting"><span><strong>Who may approve</strong><p>This role and those above it, who also change these settings.</p></span>
        <select class="form-select" id=${id('jeApprovalMinRole')} disabled>${rankedRoles.map(
          (role) => html`<option value=${role} ?selected=${role === 'manager'}>${nameOfRole(role)}</option>`,
        )}</select></label>
      <div class="toolbar writes hidden"><span class="spacer"></span><button type="submit" class="btn">Save</button></div>
    </form>
    <div id=${id(pendingId)}></div>
    <section class="stack"><h2 class="card-title">Decided</h2><div id=${id(historyId)}></div></section>`;
}

function nameOfRole(role: string): string {
  return capitalizeFirst(role);
}

/**
 * The default ids are those of the main panel; another panel passes its own prefixed ones.
 */
export async function loadApprovalSettings(
  isRequiredId = 'requireJEApproval',
  roleId = 'jeApprovalMinRole',
): Promise<void> {
  try {
    rules = await request<ApprovalRules>('GET', '/api/approval-settings');
  } catch (error) {
    // Only a failed request falls back to the usual rules. Anything else is a programming error
    // and is thrown on.
    if (!(error instanceof RequestError)) throw error;
    // Those of the company before say nothing of this one.
    rules = usualRules;
  }
  showRules(isRequiredId, roleId);
}

function showRules(isRequiredId: string, roleId: string): void {
  const [isRequired, leastRole] = [field(isRequiredId), field(roleId)];
  // A panel that isn't on the page has no such fields, which lets callers ask for both panels
  // without checking.
  if (!isRequired || !leastRole) return;
  isRequired.checked = rules.require_je_approval;
  leastRole.value = rules.je_approval_min_role || 'manager';
  // Judged by the rules just stored, so they must be assigned before this is called.
  const isLocked = !mayReview();
  isRequired.disabled = isLocked;
  leastRole.disabled = isLocked;
  isRequired.form?.querySelector('.toolbar')?.classList.toggle('hidden', isLocked);
}

/** Of the panel that is on screen; both show them then. */
export async function saveApprovalSettings(event?: Event): Promise<void> {
  // Keeps the browser from submitting the form and loading the page anew. The event is optional,
  // so the function can also be called without one.
  event?.preventDefault();
  // The panel being saved is open, so its own visibility tells which one it is. When the "at"
  // panel is absent or hidden, the main one is read.
  const panel = field(idIn('at', 'approvalSettingsPanel'))?.checkVisibility() ? 'at' : '';
  const changed = {
    require_je_approval: field(idIn(panel, 'requireJEApproval')).checked,
    je_approval_min_role: field(idIn(panel, 'jeApprovalMinRole')).value,
  };
  try {
    await request('PUT', '/api/approval-settings', changed);
  } catch (error) {
    // On failure the stored rules stay as they were, and the fields keep what the user entered for
    // another try.
    showFailure(error, '', 'Error saving settings');
    return;
  }
  rules = changed;
  // Also works out the locks again: somebody who raises the least role above their own finds the
  // fields disabled at once.
  for (const shown of ['', 'at'] as const)
    showRules(idIn(shown, 'requireJEApproval'), idIn(shown, 'jeApprovalMinRole'));
  showNotice('Approval settings saved', 'success');
  // The pending rows carry decision buttons that depend on the rules, so they are drawn again.
  await loadPanels();
}

export function toggleApprovalSettings(): void {
  const inWorkspace = field(idIn('at', 'approvalSettingsPanel'));
  // Asks about the surrounding section, because the panel itself may be closed and would then
  // count as not visible even though its workspace is on screen.
  const isInSight = inWorkspace?.closest('.accountant-section')?.checkVisibility();
  (isInSight ? inWorkspace : field('approvalSettingsPanel')).classList.toggle('hidden');
}

/**
 * Fills the given area and replaces the shared map of shown entries along with it.
 */
export async function loadPendingApprovals(areaId = pendingId): Promise<void> {
  const area = document.getElementById(areaId)!;
  let entries: PendingEntry[] | undefined;
  try {
    entries = await latest(area, request<PendingEntry[]>('GET', '/api/approvals/pending'));
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    draw(area, html`<p class="text-danger">Error loading approvals</p>`);
    return;
  }
  // Without a result the area and the map both stay as they are; an empty list is a result and
  // goes on to the empty state.
  if (!entries) return;
  // Emptied only after a successful load, so entries that are no longer pending drop out, while a
  // failed load keeps the earlier ones.
  shownEntries.clear();
  for (const entry of entries) shownEntries.set(entry.id, entry);
  draw(area, entries.length > 0 ? pendingTable(entries) : nothingPending());
}

function nothingPending(): TemplateResult {
  const text = rules.require_je_approval
    ? 'Entries stand here as soon as somebody has typed them who may not approve.'
    : 'Under “Settings” you can have journal entries wait until a reviewer has seen them.';
  return html`<div class="empty-state">${icon('complete', 'icon-large')}<strong>No entry waits for approval</strong><p>${text}</p></div>`;
}

function pendingTable(entries: readonly PendingEntry[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table pending-entries">
    <thead><tr><th class="col-date">Date</th><th>Description</th><th class="roomy col-type">Entered by</th>
      <th class="col-amount amount">Debit</th><th class="col-amount amount">Credit</th></tr></thead>
    ${entries.map(pendingRows)}
  </table></div>`;
}

function pendingRows(entry: PendingEntry): TemplateResult {
  const { id, total_amount: total, created_by_name: author } = entry;
  // Gives the buttons a spoken name even without a description, for example "Approve entry #7".
  const name = entry.description || `entry #${id}`;
  const decisions = html`<tr class="writes"><td></td><td colspan="4"><div class="toolbar">
    <button type="button" class="btn btn-small" aria-label="Approve ${name}" @click=${() => approveJE(id)}>${icon('done')}Approve</button>
    <button type="button" class="btn btn-small" aria-label="Reject ${name}" @click=${() => rejectJE(id)}>${icon('close')}Reject</button>
  </div></td></tr>`;
  // Each entry gets a tbody of its own that holds its head, its lines and the decisions together.
  // The total stands under both debit and credit, while the lines show their own sides.
  return html`<tbody>
    <tr class="entry-head"><td class="date">${formatDateDisplay(entry.transaction_date)}</td><td class="clip">${entryLink(entry)}</td>
      <td class="clip roomy" title=${author ?? ''}>${author ?? '–'}</td>${amountCell(total)}${amountCell(total)}</tr>
    ${entry.entries?.map(
      (line) => html`<tr><td></td><td class="clip" title=${line.memo ?? ''}>${line.account_name}
          ${line.memo ? html`<span class="text-muted">${line.memo}</span>` : nothing}</td><td class="roomy"></td>
        ${amountCell(line.debit)}${amountCell(line.credit)}</tr>`,
    )}
    ${mayReview() ? decisions : nothing}
  </tbody>`;
}

/**
 * Works like the pending list but keeps nothing for later, since decided entries take no further
 * decision here. At most 20 are asked for.
 */
export async function loadApprovalHistory(areaId = historyId): Promise<void> {
  const area = document.getElementById(areaId)!;
  let content: Content;
  try {
    const entries = await latest(area, request<DecidedEntry[]>('GET', '/api/approvals/history?limit=20'));
    if (!entries) return;
    content = entries.length > 0 ? historyTable(entries) : html`<p class="text-muted">No approval history yet.</p>`;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    content = html`<p class="text-danger">Error loading history</p>`;
  }
  draw(area, content);
}

function historyTable(entries: readonly DecidedEntry[]): TemplateResult {
  // The hint appears only while a listed rejection is not voided; a list whose rejected entries
  // are all voided goes without it.
  const isRejected = entries.some((entry) => entry.approval_status === 'rejected' && !entry.is_voided);
  return html`${
    isRejected
      ? html`<p class="field-hint">A rejected entry still counts in all balances. Open it to correct, void or delete it.</p>`
      : nothing
  }
  <div class="table-wrap"><table class="table">
    <thead><tr><th class="col-date">Date</th><th>Description</th><th class="col-amount amount">Amount</th><th class="col-type spare">Created By</th>
      <th class="col-status">Status</th><th class="col-type roomy">Reviewed By</th><th class="roomy">Notes</th></tr></thead>
    <tbody>${entries.map(
      (entry) => html`<tr class=${entry.is_voided ? 'voided' : nothing}>
        <td class="date">${formatDateDisplay(entry.transaction_date)}</td><td class="clip">${entryLink(entry)}</td>
        <td class="amount">${formatCurrency(entry.total_amount)}</td><td class="clip spare">${entry.created_by_name ?? '-'}</td>
        <td><span class="status status-${entry.approval_status === 'approved' ? 'paid' : 'refused'}">${entry.approval_status}</span></td>
        <td class="clip roomy">${entry.approved_by_name ?? '-'}</td>
        <td class="clip roomy" title=${entry.approval_notes ?? ''}><small class="text-muted">${entry.approval_notes ?? '-'}</small></td></tr>`,
    )}</tbody>
  </table></div>`;
}

/**
 * Used by both lists. A missing description leaves out the title attribute and shows a dash, so
 * there is still something to click.
 */
function entryLink({ id, description }: SubmittedEntry): TemplateResult {
  return html`<button type="button" class="btn-link row-link" title=${description ?? nothing} @click=${() => editTransaction(id)}
    >${description || '-'}</button>`;
}

export async function approveJE(id: number): Promise<void> {
  const asked = { title: 'Approve Journal Entry', multiline: true, okLabel: 'Approve' };
  // An empty string is an approval without notes and goes through; only null, from a dismissed
  // dialog, stops it.
  const notes = await promptUser('Optional approval notes:', '', asked);
  // Whoever dismisses the question has not approved: the decision could not be taken back.
  if (notes !== null) await decide(id, 'approve', notes, 'Journal entry approved');
}

export async function rejectJE(id: number): Promise<void> {
  const asked = { title: 'Reject Journal Entry', multiline: true, okLabel: 'Reject' };
  // Trimming makes a reason of blanks count as none. A dismissed dialog ends the same way: nothing
  // is sent and the notice asks for a reason.
  const reason = (await promptUser('Reason for rejection (required):', '', asked))?.trim();
  if (reason) await decide(id, 'reject', reason, 'Journal entry rejected');
  else showNotice('Rejection reason is required', 'error');
}

async function decide(id: number, decision: 'approve' | 'reject', notes: string, done: string): Promise<void> {
  try {
    // Sends the updated_at of the entry as last loaded, which lets the server notice a change made
    // since. It is undefined for an id that isn't in the map.
    await request('POST', `/api/approvals/${id}/${decision}`, { notes, updated_at: shownEntries.get(id)?.updated_at });
    showNotice(done, 'success');
  } catch (error) {
    // Shown and not thrown on, so that the reload below still runs.
    showFailure(error);
  }
  // Also after a refusal: somebody else has decided or changed the entry then.
  await loadPanels();
}

async function loadPanels(): Promise<void> {
  for (const panel of ['', 'at'] as const) {
    // The history area stands for its whole panel: where it is missing, the pending area isn't
    // looked for either, which would otherwise fail on a null element.
    if (!document.getElementById(idIn(panel, historyId))) continue;
    await loadPendingApprovals(idIn(panel, pendingId));
    await loadApprovalHistory(idIn(panel, historyId));
  }
}

/** A membership without a role has all rights. */
const mayReview = () => mayDecide(state.role ?? 'admin', rules);
