// The block of the settings in which a company's audit log is searched.
import { addStyles, draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { capitalize } from '../../frame/browser/format.ts';
import { askFor, latest } from '../../frame/browser/latest.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { pageControls } from '../../frame/browser/records/pagination.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import { formatAuditChanges } from '../common/audit-changes.ts';
import styles from './audit-log.css' with { type: 'text' };
import { withEntries } from './audited-entries.ts';

addStyles(styles);

interface AuditEntry {
  created_at: string;
  username: string | null;
  user_email: string | null;
  entity_type: string;
  entity_id: number | null;
  action: string;
  changes: unknown;
}

interface AuditPage {
  entries: AuditEntry[];
  /** How many match the filters, on all pages. */
  total: number;
}

const AUDIT_LOG_PAGE_SIZE = 50;

/** The fields of the search by the names that the server gives them. */
const filters = {
  entity_type: 'auditLogEntityType',
  action: 'auditLogAction',
  start_date: 'auditLogStartDate',
  end_date: 'auditLogEndDate',
};

/** Draws the block of the settings, with the latest changes. */
export async function showAuditLog(container: HTMLElement): Promise<void> {
  const kinds = await request<{ entityTypes: string[]; actions: string[] }>('GET', '/api/audit-log/kinds');
  draw(
    container,
    html`<form class="stack" @submit=${search}>
      <div class="toolbar filters" role="search">
        <select class="form-select" id="auditLogEntityType" aria-label="Kind of record">
          ${choices('All records', kinds.entityTypes)}</select>
        <select class="form-select" id="auditLogAction" aria-label="Action">${choices('All actions', kinds.actions)}</select>
        <span class="date-range"><input class="form-input" type="date" id="auditLogStartDate" aria-label="From"><span>to</span>
          <input class="form-input" type="date" id="auditLogEndDate" aria-label="To"></span>
        <button type="submit" class="btn">Search</button>
        <button type="button" class="btn btn-quiet" @click=${clearAuditLogFilters}>Clear</button>
      </div>
      <div class="table-wrap"><table class="table audit-log">
        <thead><tr><th>Time</th><th>User</th><th>Action</th><th>Record</th><th>Changes</th></tr></thead>
        <tbody id="auditLogTableBody"></tbody>
      </table></div>
      <div class="toolbar"><span id="auditLogSummary" class="text-muted" role="status"></span><span class="spacer"></span>
        <nav id="auditLogPagination" class="toolbar" aria-label="Pages"></nav></div>
    </form>`,
  );
  await loadAuditLog();
}

/** Shows a page of what matches the filters. It never fails: the table says when it could not be read. */
export async function loadAuditLog(page = 1): Promise<void> {
  const query = new URLSearchParams({
    limit: String(AUDIT_LOG_PAGE_SIZE),
    offset: String((page - 1) * AUDIT_LOG_PAGE_SIZE),
  });
  for (const [name, id] of Object.entries(filters)) if (field(id).value) query.set(name, field(id).value);
  showInstead('Loading...');
  try {
    const answer = await latest(place('auditLogTableBody'), request<AuditPage>('GET', `/api/audit-log?${query}`));
    if (answer) displayAuditLog(answer, page);
  } catch (error) {
    console.error('The audit log could not be read:', error);
    showInstead(html`<span class="text-danger">Failed to load audit log</span>`);
  }
}

export function clearAuditLogFilters(): void {
  askFor(place('auditLogTableBody'));
  for (const id of Object.values(filters)) field(id).value = '';
  showInstead('Click "Search" to load audit log entries');
  draw(place('auditLogSummary'), null);
  draw(place('auditLogPagination'), null);
}

function search(event: Event): void {
  event.preventDefault();
  void loadAuditLog();
}

function displayAuditLog({ entries, total }: AuditPage, page: number): void {
  if (entries.length === 0) showInstead('No changes match');
  else draw(place('auditLogTableBody'), entries.map(entryTemplate));
  draw(place('auditLogSummary'), countOf(total, 'change'));
  const totalPages = Math.ceil(total / AUDIT_LOG_PAGE_SIZE);
  const pagination = { page, pageSize: AUDIT_LOG_PAGE_SIZE, totalCount: total, totalPages };
  draw(place('auditLogPagination'), totalPages > 1 ? pageControls(pagination, loadAuditLog) : null);
}

function entryTemplate(entry: AuditEntry): TemplateResult {
  const { created_at: time, username, entity_type: type, entity_id: id, action, changes } = entry;
  const text = formatAuditChanges(changes);
  // Somebody from outside may work in the name of one of the users.
  const name = (changes as { actor?: { label?: string } } | null)?.actor?.label ?? username ?? '—';
  return html`<tr>
    <td class="date">${formatMoment(time)}</td>
    <td class="clip" title=${[username, entry.user_email].filter(Boolean).join(', ')}>${name}</td>
    <td>${labelOf(action)}</td>
    <td>${labelOf(type)}${id === null ? '' : ` #${id}`}</td>
    <td>${text === '' ? html`<span class="text-muted">—</span>` : withEntries(text, changes)}</td>
  </tr>`;
}

function showInstead(text: TemplateResult | string): void {
  draw(place('auditLogTableBody'), html`<tr><td colspan="5"><div class="empty-state">${text}</div></td></tr>`);
}

function choices(all: string, values: readonly string[]): TemplateResult[] {
  return [
    html`<option value="">${all}</option>`,
    ...values.map((value) => html`<option value=${value}>${labelOf(value)}</option>`),
  ];
}

/** 'lock_date' is stored where people read 'Lock Date'. */
function labelOf(value: string): string {
  return capitalize(value.replaceAll('_', ' '));
}

function place(id: string): HTMLElement {
  return document.getElementById(id)!;
}

function field(id: string): HTMLInputElement {
  return place(id) as HTMLInputElement;
}
