// All that the assistant has prepared, also what was approved or declined.
import { draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { type StagedItem, stagedStatuses } from '../../common/staged.ts';
import { cardTemplate } from './inbox.ts';
import { onStagedChanged } from './staging.ts';

/**
 * The chosen tab lives outside the view, so it is kept while another view is shown.
 */
let viewStatus: StagedItem['status'] = 'pending';

const view = mountView('staged', { tabs: ' ', body: html`<div id="stagedViewList"></div>` });
const tabs = view.querySelector<HTMLElement>('.tabs')!;
tabs.id = 'stagedViewTabs';
const list = document.getElementById('stagedViewList')!;

registerView('staged', { onShow: show });
onStagedChanged(whileShown('staged', show));

async function show(): Promise<void> {
  const read = (status: string) =>
    request<{ items: StagedItem[] }>('GET', `/api/staged-transactions?status=${status}`).then(({ items }) => items);
  // The pending items are read whichever tab is chosen, because their number stands on their tab.
  // When that tab is the chosen one, null takes the place of a second request for the same list.
  const answer = await latest(view, Promise.all([read('pending'), viewStatus === 'pending' ? null : read(viewStatus)]));
  if (!answer) return;
  const [pending, others] = answer;
  drawTabs(pending.length);
  // Only null falls back to the pending items. An empty list of another status stays empty and
  // gets the sentence below.
  const items = others ?? pending;
  draw(list, items.length ? items.map(cardTemplate) : html`<p class="text-muted">There is nothing ${viewStatus}.</p>`);
}

function drawTabs(pending: number): void {
  // The status has to be set before `show` runs, which picks its requests by it. The tabs are
  // drawn again only with the answer, so the active mark moves together with the list.
  const choose = (status: StagedItem['status']) => {
    viewStatus = status;
    void show();
  };
  draw(
    tabs,
    stagedStatuses.map(
      (status) => html`<button type="button" class="tab ${status === viewStatus ? 'active' : ''}" role="tab"
        aria-selected=${status === viewStatus} @click=${() => choose(status)}
        >${capitalizeFirst(status)}${status === 'pending' && pending ? ` (${pending})` : ''}</button>`,
    ),
  );
}
