// The back office: staff sign in, see what is new and urgent, and take all reports along for an analysis.
import { capitalizeFirst } from '../../../frame/common/words.ts';
import './back-office.css';
import { copyText } from '../../../frame/browser/clipboard.ts';
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { utcDateStr } from '../../../frame/browser/local-dates.ts';
import { watchDialogs } from '../../../frame/browser/modal-stack.ts';
import { showMessage } from '../../../frame/browser/screens.ts';
import { analysisRequest, isUnresolved } from '../../common/analysis-request.ts';
import { type ReportCounts, reportSeverities, reportStatuses, type StoredReport } from '../../common/reports.ts';
import { ask, isSignedIn, keepSession, signedInName } from './back-office-api.ts';
import { severityBadge, statusBadge } from './badges.ts';
import { viewReport } from './report-detail.ts';

/**
 * The shape is taken on faith, since ask returns the parsed JSON without checking it. The download
 * writes the whole object to the file, while copying reads bug_reports alone.
 */
interface ReportExport {
  bug_reports: StoredReport[];
  total_reports: number;
  exported_at: string;
}

const messageMs = 5_000;
/**
 * Both the limit sent to the server and the measure of a full page, by which loadReports decides
 * whether "Show more" stays.
 */
const reportsAtOnce = 50;
/**
 * The rows in the table across the pages loaded so far. Its length is the offset of the next page,
 * so it must hold only reports that match the current filters.
 */
let shownReports: StoredReport[] = [];
/**
 * Each key is used twice: panelTemplate writes it into data-count, and loadReports finds the card
 * by that attribute and reads the number from the answer under the same key.
 */
const counters: Array<[label: string, count: keyof ReportCounts]> = [
  ['New Reports', 'new_count'],
  ['In Progress', 'in_progress_count'],
  ['Critical', 'critical_count'],
  ['Resolved', 'resolved_count'],
  ['Total Reports', 'total'],
];

/**
 * The assertion only quiets the type checker. The ids inside the panel exist only once
 * panelTemplate has been drawn.
 */
const part = (id: string) => document.getElementById(id)!;

watchDialogs();
// The form is drawn before anything else is decided, because showLogin puts the focus into a field
// of it.
draw(part('login'), loginTemplate());
if (isSignedIn()) openPanel();
else showLogin();

/**
 * The handler sits on the form's submit, so the Enter key signs in just as the button does.
 */
function loginTemplate(): TemplateResult {
  return html`<form class="card stack" @submit=${signIn}>
    <h1 class="card-title">Admin Panel</h1>
    <div id="loginMessage"></div>
    <label class="field"><span>Username</span><input class="form-input" id="username" autocomplete="username"
      placeholder="Enter admin username"></label>
    <label class="field"><span>Password</span><input class="form-input" id="password" type="password"
      autocomplete="current-password" placeholder="Enter admin password"></label>
    <button type="submit" class="btn btn-primary btn-wide">Login</button>
  </form>`;
}

function showLogin(): void {
  part('panel').classList.add('hidden');
  part('login').classList.remove('hidden');
  // Comes after the form is revealed, since an element that is not displayed cannot take the
  // focus.
  field('username').focus();
}

async function signIn(event: Event): Promise<void> {
  // Otherwise the browser would submit the form itself and load the page anew.
  event.preventDefault();
  // Only the name is trimmed; spaces may belong to a password.
  const [username, password] = [field('username').value.trim(), field('password').value];
  if (!username || !password) return complain('Please enter username and password');
  try {
    const answer = await ask<{ token: string; username: string }>('POST', '/login', 'Login failed', {
      username,
      password,
    });
    // Must come before openPanel: the header reads the name from storage, and the first request
    // for reports reads the token there.
    keepSession(answer.token, answer.username);
    // The form is only hidden, not removed, so the password would still be in it after signing
    // out.
    field('password').value = '';
    openPanel();
  } catch (error) {
    const { message } = error as Error;
    // fetch rejects with a TypeError when it gets no response at all. A refusal by the server is a
    // plain Error from ask, whose sentence is shown as it is.
    complain(error instanceof TypeError ? `Connection error: ${message}` : message);
  }
}

function complain(sentence: string): void {
  showMessage('loginMessage', sentence, 'error');
  // The timer keeps hold of this element instead of looking it up later; removing one that has
  // already left the page does nothing.
  const message = part('loginMessage').firstElementChild;
  setTimeout(() => message?.remove(), messageMs);
}

/**
 * Forgets the session in this browser only; no request tells the server.
 */
function signOut(): void {
  keepSession(null, null);
  // Taking the rows out of the page also makes loadReports drop an answer that is still on its
  // way, through its isConnected check.
  part('panel').replaceChildren();
  showLogin();
}

function openPanel(): void {
  // Drawn before loading, because loadReports looks up the table body and both filters at once.
  draw(part('panel'), panelTemplate());
  part('login').classList.add('hidden');
  part('panel').classList.remove('hidden');
  void loadReports();
}

/**
 * The handlers wrap loadReports in arrow functions, since a bare reference would receive the click
 * event as the known reports. "Show more" reads shownReports at the moment of the click. The
 * status filter starts at 'new', so the first load leaves out the other statuses, while severity
 * starts at all.
 */
function panelTemplate(): TemplateResult {
  return html`<header class="panel-header"><strong>Velmora - Admin Panel</strong><span class="spacer"></span>
      <span>${signedInName()}</span><button type="button" class="btn btn-small" @click=${signOut}>Logout</button></header>
    <main class="panel-content">
      <nav class="tabs"><button type="button" class="tab active" aria-current="page" @click=${() => loadReports()}>Bug Reports</button></nav>
      <div class="toolbar">
        <div><h1 class="content-title">Bug Reports</h1>
          <p class="text-muted">Review and manage bug reports submitted by subscribers</p></div>
        <span class="spacer"></span>
        <button type="button" class="btn" @click=${copyForAnalysis}>${icon('copy')}Copy for Claude</button>
        <button type="button" class="btn" @click=${downloadReports}>${icon('download')}Download JSON</button>
      </div>
      <div class="card-grid">${counters.map(
        ([label, count]) => html`<div class="card"><div class="stat-label">${label}</div>
          <div class="stat" data-count=${count}>0</div></div>`,
      )}</div>
      <div class="toolbar filters" role="search">
        <select class="form-select" id="statusFilter" aria-label="Status" @change=${() => loadReports()}>
          ${Object.entries(reportStatuses).map(([status, label]) => html`<option value=${status} ?selected=${status === 'new'}>${label}</option>`)}
          <option value="all">All Status</option></select>
        <select class="form-select" id="severityFilter" aria-label="Severity" @change=${() => loadReports()}>
          <option value="all">All Severity</option>
          ${reportSeverities.map((name) => html`<option value=${name}>${capitalizeFirst(name)}</option>`)}
        </select>
      </div>
      <div class="table-wrap"><table class="table" id="bugReportsTable">
        <thead><tr><th>ID</th><th>Subject</th><th>Contact</th><th>Severity</th><th>Category</th><th>Status</th>
          <th>Submitted</th><th>Actions</th></tr></thead>
        <tbody id="bugReportRows">${wholeRow('Loading...')}</tbody>
      </table></div>
      <button type="button" class="btn hidden" id="moreReports" @click=${() => loadReports(shownReports)}>Show more</button>
    </main>`;
}

/** Continues after the reports that are `known`. */
async function loadReports(known: readonly StoredReport[] = []): Promise<void> {
  // Taken before the request, so that after the wait it can be checked whether this very table is
  // still in the page.
  const rows = part('bugReportRows');
  const filters = `status=${field('statusFilter').value}&severity=${field('severityFilter').value}`;
  try {
    // With 50 reports known the offset is 50, which asks for the 51st to the 100th. The failure
    // text is empty because the catch below never shows it.
    const reading = ask<{ bug_reports: StoredReport[]; counts: ReportCounts }>(
      'GET',
      `/bug-reports?${filters}&limit=${reportsAtOnce}&offset=${known.length}`,
      '',
    );
    const answer = await latest(rows, reading);
    // Leaves table, counters and shownReports as they are when there is no answer to use or the
    // panel was emptied meanwhile.
    if (!answer || !rows.isConnected) return;
    const { bug_reports: reports, counts } = answer;
    // A count that the answer lacks is shown as 0.
    for (const [, count] of counters)
      document.querySelector(`[data-count="${count}"]`)!.textContent = String(counts[count] ?? 0);
    // A report that came in meanwhile has moved the others on.
    shownReports = [...new Map([...known, ...reports].map((report) => [report.id, report])).values()];
    // The map keeps an id at its first place with its newest content. If one report came in after
    // the first 50 were read, the next page begins with the old 50th, which is then still listed
    // once.
    draw(rows, shownReports.length > 0 ? shownReports.map(reportRow) : wholeRow('No bug reports found'));
    // Counts the page that was read, not the merged list. With exactly 50 reports in all the
    // button stays, and the next click gets an empty page, keeps the 50 rows and hides it.
    part('moreReports').classList.toggle('hidden', reports.length < reportsAtOnce);
  } catch {
    // The sentence replaces rows that were already shown, while the counters and shownReports keep
    // their values.
    draw(rows, wholeRow('Error loading bug reports'));
  }
}

/**
 * The colspan has to match the eight columns of the table's head.
 */
const wholeRow = (text: string) => html`<tr><td colspan="8" class="text-muted">${text}</td></tr>`;

/**
 * The callback given to viewReport loads without known reports, so the list then shrinks back to
 * its first page. The date follows the browser's language and time zone.
 */
function reportRow(report: StoredReport): TemplateResult {
  return html`<tr><td>#${report.id}</td><td>${report.subject}</td>
    <td class="report-contact">${report.contact_name || 'Anonymous'}<small>${report.contact_email}</small></td>
    <td>${severityBadge(report.severity)}</td><td>${report.category || 'General'}</td><td>${statusBadge(report.status)}</td>
    <td>${new Date(report.created_at).toLocaleDateString()}</td>
    <td><button type="button" class="btn btn-small" aria-label="View report ${report.id}"
      @click=${() => viewReport(report.id, () => void loadReports())}>View</button></td></tr>`;
}

async function downloadReports(): Promise<void> {
  try {
    // The request carries neither the filters nor the limit of the table, so what is on screen has
    // no bearing on the file.
    const content = await ask<ReportExport>('GET', '/bug-reports/export', 'Export failed');
    const name = `bug-reports-${utcDateStr(new Date())}.json`;
    saveFile(new File([JSON.stringify(content, null, 2)], name, { type: 'application/json' }));
    await tell('Bug Reports Exported!', [
      `Total reports: ${content.total_reports}`,
      `Exported at: ${content.exported_at}`,
      '',
      'File downloaded. You can now paste the contents into Claude for analysis.',
    ]);
  } catch (error) {
    await tell('Export', [`Failed to export bug reports: ${(error as Error).message}`]);
  }
}

async function copyForAnalysis(): Promise<void> {
  try {
    const content = await ask<ReportExport>('GET', '/bug-reports/export', 'Failed to fetch bug reports');
    // The narrowing happens here in the browser; the export itself is the same one that the
    // download saves.
    const unresolved = content.bug_reports.filter(isUnresolved);
    const text = analysisRequest(unresolved, (moment) => new Date(moment).toLocaleString());
    // copyText reports a refusal by a falsy result. Throwing turns it into the same dialog as a
    // failed request.
    if (!(await copyText(text))) throw new Error('The browser keeps the clipboard closed');
    // Gives the number of reports in the copied text, not the export's total_reports.
    await tell('Copied to Clipboard!', [
      `${unresolved.length} unresolved bug reports formatted for Claude.`,
      '',
      'Next steps:',
      '1. Open Claude (its coding tool or its web site)',
      '2. Paste the copied text',
      '3. Claude will analyze and suggest fixes',
    ]);
  } catch (error) {
    await tell('Copy', [`Failed to copy bug reports: ${(error as Error).message}`]);
  }
}

/**
 * With pre-line the joined newlines show as line breaks, so an empty string among the lines
 * becomes a blank line.
 */
const tell = (title: string, lines: string[]) =>
  messageDialog(title, html`<span style="white-space: pre-line">${lines.join('\n')}</span>`);
