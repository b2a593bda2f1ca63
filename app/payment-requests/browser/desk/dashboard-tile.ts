// The requests on the dashboard: how much waits, and for what.
import { draw, html } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { tileHead } from '../../../reports/browser/tile-head.ts';
import type { RequestStats } from '../../common/requests.ts';
import { onRequestsChanged } from '../changes.ts';

// The function is declared further down, but function declarations are hoisted, so it can be
// handed over here.
onRequestsChanged(whileShown('dashboard', loadTamrixDashboardWidget));

/** Firms without requests have no such tile. */
export async function loadTamrixDashboardWidget(): Promise<void> {
  const widget = document.getElementById('dashboardTamrixWidget');
  if (!widget) return;
  // A failed read becomes undefined instead of an error. The check below then returns early, and
  // the tile keeps what it last showed.
  const reading = request<{ stats: RequestStats }>('GET', '/api/tamrix/stats').catch(() => undefined);
  const answer = await latest(widget, reading);
  if (!answer) return;
  const { stats } = answer;
  // Drawing null empties the tile, also when an earlier reading had filled it. This differs from a
  // failed read, which leaves it alone.
  if (stats.total_count === 0) {
    draw(widget, null);
    return;
  }
  // Pending and approved requests show a count and a sum of money; the other two states show a
  // count alone.
  draw(
    widget,
    html`${tileHead('Payment requests', 'tamrix', 'Requests')}
      <dl class="legend">
        <div><dt>Pending</dt><dd><span id="dashTamrixPending">${stats.pending_count}</span> · <span id="dashTamrixPendingAmt">${formatCurrency(stats.pending_amount)}</span></dd></div>
        <div><dt>Awaiting approval</dt><dd id="dashTamrixAwaiting">${stats.awaiting_approval_count}</dd></div>
        <div><dt>Approved</dt><dd><span id="dashTamrixApproved">${stats.approved_count}</span> · <span id="dashTamrixApprovedAmt">${formatCurrency(stats.approved_amount)}</span></dd></div>
        <div><dt>Need information</dt><dd id="dashTamrixNeedsInfo">${stats.needs_info_count}</dd></div></dl>`,
  );
}
