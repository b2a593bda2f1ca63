// What the latest syncs of a connection have done.
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { request } from '../../frame/browser/request.ts';
import type { SyncLogEntry } from '../common/integrations.ts';
import { deliveryBadge } from './delivery-badge.ts';

// Shows the sync log of a single connection as a table in a dialog. The connection's id is handed
// over at opening and goes into the path of the request, so nothing is kept between openings and
// each one reads the log anew.
mountModal({
  id: 'integrationSyncLogModal',
  title: 'Activity',
  size: 'medium',
  body: html`<div id="integrationSyncLog"></div>`,
  onOpen: async (connectionId: number) => {
    const path = `/api/integrations/connections/${connectionId}/sync-log`;
    const { entries } = await request<{ entries: SyncLogEntry[] }>('GET', path);
    draw(
      document.getElementById('integrationSyncLog')!,
      entries.length > 0 ? logTable(entries) : html`<p class="text-muted">Nothing has synced yet.</p>`,
    );
  },
});

export function viewIntegrationSyncLog(connectionId: number): Promise<boolean> {
  return openModal('integrationSyncLogModal', connectionId);
}

/**
 * `deliveryBadge` is shared with the webhook history, so "success" is passed to it as "delivered";
 * any other status goes through as it stands.
 */
const logTable = (entries: readonly SyncLogEntry[]): TemplateResult =>
  html`<div class="table-wrap"><table class="table"><thead><tr><th>What</th><th class="col-status">Result</th><th>Records</th>
    <th>When</th></tr></thead><tbody>${entries.map(
      (
        entry,
      ) => html`<tr><td>${entry.sync_type}</td><td>${deliveryBadge(entry.status === 'success' ? 'delivered' : entry.status)}</td><td>${recordsOf(entry)}</td>
        <td>${formatMoment(entry.started_at)}</td></tr>`,
    )}</tbody></table></div>`;

/**
 * Failures are mentioned only when there are some: 3 created, 1 skipped and 0 failed reads "3
 * added, 1 skipped", and with 2 failed ", 2 failed" follows. A missing count of created or skipped
 * records is shown as 0.
 */
function recordsOf({ records_created, records_skipped, records_failed }: SyncLogEntry): string {
  const failed = records_failed > 0 ? `, ${records_failed} failed` : '';
  return `${records_created ?? 0} added, ${records_skipped ?? 0} skipped${failed}`;
}
