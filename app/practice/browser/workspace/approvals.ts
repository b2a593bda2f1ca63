// The panel of entries that wait for approval, once more in the workspace.
import {
  approvalPanel,
  loadApprovalHistory,
  loadApprovalSettings,
  loadPendingApprovals,
  toggleApprovalSettings,
} from '../../../automation/browser/approvals/approvals.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';

/**
 * Shows the entries that wait for approval, with their history and settings, inside the workspace.
 * The frame is drawn only while the section is empty, so later calls keep it and just load the
 * data again.
 */
export async function loadATJEApprovals(): Promise<void> {
  const section = document.getElementById('at-je-approvals')!;
  if (!section.hasChildNodes())
    draw(
      section,
      html`<div class="toolbar"><h2 class="card-title">Entries that wait for approval</h2><span class="spacer"></span>
          <button type="button" class="btn" @click=${toggleApprovalSettings}>${icon('settings')}Settings</button></div>
        ${approvalPanel('at')}`,
    );
  // The settings are awaited before the two lists, which then load side by side.
  await loadApprovalSettings('atRequireJEApproval', 'atJeApprovalMinRole');
  await Promise.all([loadPendingApprovals('atPendingApprovalsArea'), loadApprovalHistory('atApprovalHistoryArea')]);
}
