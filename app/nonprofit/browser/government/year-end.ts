// Before a year is closed, somebody decides what becomes of the budget that orders still reserve.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { reportingStandard } from '../../../frame/browser/reporting-standard.ts';
import { request } from '../../../frame/browser/request.ts';
import type { OpenEncumbrances } from '../../common/fund-statements.ts';

type Action = 'carryforward' | 'lapse';

/** False when the user would rather not close the year now. */
export async function decideEncumbrances(yearEnd: string): Promise<boolean> {
  // Other standards have no decision to make here, so the closing goes on without a request.
  if (reportingStandard() !== 'gasb') return true;
  const { encumbrances } = await request<OpenEncumbrances>('GET', '/api/reports/open-encumbrances');
  // Dates written year first compare correctly as text. For a year end of 2025-12-31, an order
  // reserved on 2025-12-01 or on the last day itself counts, one of 2026-01-05 does not, and
  // neither does one without a date.
  const ofYear = encumbrances.filter((order) => order.encumbered_on !== null && order.encumbered_on <= yearEnd);
  if (ofYear.length === 0) return true;
  // Starts each order at carrying over, which is also the first option on screen, so an order
  // nobody touches is still sent with the decision shown.
  const actions = new Map<number, Action>(ofYear.map((order) => [order.po_id, 'carryforward']));
  const isAgreed = await confirmDialog({
    title: 'Orders that still reserve budget',
    message: html`<p>What is carried over stays reserved in the new year. What lapses returns to the unassigned fund balance on
        ${formatDateDisplay(yearEnd)}.</p>
      <div class="table-wrap"><table class="table"><thead><tr><th>Order</th><th class="amount col-amount">Reserved</th><th>At the year's end</th></tr></thead>
        <tbody>${ofYear.map(
          (
            order,
          ) => html`<tr><td>${order.po_number}<div class="text-muted">${order.vendor_name}</div></td>${amountCell(order.open_amount)}
            <td><select class="form-select" aria-label="What becomes of ${order.po_number}"
              @change=${(event: Event) => actions.set(order.po_id, (event.target as HTMLSelectElement).value as Action)}>
              <option value="carryforward">Carry over</option><option value="lapse">Let it lapse</option></select></td></tr>`,
        )}</tbody></table></div>`,
    confirmText: 'Continue',
  });
  // Nothing has been sent up to here, so stopping leaves the reservations as they were.
  if (!isAgreed) return false;
  const decisions = [...actions].map(([po_id, action]) => ({ po_id, action }));
  const path = '/api/fiscal-year-close/encumbrance-decisions';
  // All decisions go in one request, and what lapses does so on the last day of the year.
  const { results } = await request<{ results: { error?: string }[] }>('POST', path, {
    decisions,
    lapse_date: yearEnd,
  });
  // One refusal is enough to hold back the closing. Only the first error is shown, even if there
  // are several.
  const refused = results.find((result) => result.error);
  if (refused) showNotice(refused.error!, 'warning');
  return !refused;
}
