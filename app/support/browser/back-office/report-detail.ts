// One problem report: all that was sent, and how far it is.

import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { reportStatuses, type StoredReport } from '../../common/reports.ts';
import { ask, send } from './back-office-api.ts';
import { severityBadge, statusBadge } from './badges.ts';

let shown: StoredReport | null = null;
let pictureAddress = '';
let afterChange = () => {};

mountModal({
  id: 'bugReportDetail',
  title: html`<span id="bugReportDetailTitle"></span>`,
  size: 'large',
  saveText: 'Save Changes',
  body: html`<div id="bugReportDetailText" class="stack"></div>
    <div id="bugReportPicture"></div>
    <h3>Update Status</h3>
    <label class="field"><span>Status</span><select class="form-select" id="bugReportStatus">
      ${Object.entries(reportStatuses).map(([status, label]) => html`<option value=${status}>${label}</option>`)}
    </select></label>
    <label class="field"><span>Notes</span>
      <textarea class="form-input" id="bugReportNotes" rows="3" placeholder="Admin notes (internal only)"></textarea></label>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger" @click=${deleteReport}>Delete</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save Changes</button>`,
  onClose: () => URL.revokeObjectURL(pictureAddress),
  async save() {
    const change = { status: field('bugReportStatus').value, admin_notes: field('bugReportNotes').value };
    await ask('PATCH', `/bug-reports/${shown!.id}`, '', change).catch(() => {
      throw new Error('Failed to update bug report');
    });
    showNotice('Bug report updated', 'success');
    afterChange();
  },
});

/** `onChange` runs when the report was changed or deleted. */
export async function viewReport(id: number, onChange: () => void): Promise<void> {
  afterChange = onChange;
  try {
    const answer = await latest(viewReport, ask<{ bug_report: StoredReport }>('GET', `/bug-reports/${id}`, ''));
    if (!answer) return;
    shown = answer.bug_report;
  } catch {
    showNotice('Failed to load bug report details', 'error');
    return;
  }
  document.getElementById('bugReportDetailTitle')!.textContent = `Bug Report #${id}`;
  draw(document.getElementById('bugReportDetailText')!, reportText(shown));
  field('bugReportStatus').value = shown.status;
  field('bugReportNotes').value = shown.admin_notes ?? '';
  document.getElementById('bugReportPicture')!.replaceChildren();
  await openModal('bugReportDetail');
  if (shown.screenshot_url) await showPicture(shown);
}

function reportText(report: StoredReport): TemplateResult {
  const part = (title: string, text: string | null) =>
    text ? html`<section><h3>${title}</h3><p class="report-text">${text}</p></section>` : nothing;
  const lines = (title: string, text: string | null) =>
    text ? html`<section><h3>${title}</h3><pre class="report-text" tabindex="0">${text}</pre></section>` : nothing;
  const { contact_name: name, contact_email: email, category, occurrence_count: count } = report;
  return html`<h3>${report.subject}</h3>
    <div class="toolbar">${severityBadge(report.severity)} ${statusBadge(report.status)} <span>${category || 'General'}</span>
      ${count && count > 1 ? html`<span>${count} times, last ${formatMoment(report.last_occurred_at!)}</span>` : nothing}</div>
    <p>${name || 'Anonymous'}, <a href=${`mailto:${email}`}>${email}</a>, ${formatMoment(report.created_at)}</p>
    ${part('Description', report.description)}
    ${part('Steps to Reproduce', report.steps_to_reproduce)}
    ${part('Expected Behavior', report.expected_behavior)}
    ${part('Actual Behavior', report.actual_behavior)}
    ${part('System', [report.app_version && `Version ${report.app_version}`, report.os_info ?? report.user_agent, report.url_path].filter(Boolean).join('\n'))}
    ${lines('Stack Trace', report.stack_trace)}
    ${lines('Console', report.console_logs)}`;
}

/** The server says by the content whether it is a picture. Anything else is only saved. */
async function showPicture({ id }: StoredReport): Promise<void> {
  const place = document.getElementById('bugReportPicture')!;
  const answer = await send('GET', `/bug-reports/${id}/screenshot`).catch(() => null);
  if (shown?.id !== id) return;
  if (!answer?.ok) {
    draw(place, html`<p class="text-muted">The attached picture could not be read.</p>`);
    return;
  }
  const content = await answer.blob();
  if (!content.type.startsWith('image/')) {
    const file = new File([content], `bug-report-${id}-attachment`, { type: 'application/octet-stream' });
    draw(
      place,
      html`<p>The attached file is no picture.
        <button type="button" class="btn btn-small" @click=${() => saveFile(file)}>Download it</button></p>`,
    );
    return;
  }
  pictureAddress = URL.createObjectURL(content);
  draw(place, html`<h3>Screenshot</h3><img src=${pictureAddress} alt="The screenshot of the report">`);
}

async function deleteReport(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Delete',
    message: 'Are you sure you want to delete this bug report?',
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return;
  try {
    await ask('DELETE', `/bug-reports/${shown!.id}`, '');
  } catch {
    showNotice('Failed to delete bug report', 'error');
    return;
  }
  markModalSaved('bugReportDetail');
  await closeModal('bugReportDetail');
  showNotice('Bug report deleted', 'success');
  afterChange();
}
