// The workspace of a church: its tabs, and the three things that are done every week.
import { notePlace } from '../../../frame/browser/address.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { mountView, registerView, showContent, whileShown } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { onGivingChanged } from '../changes.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { loadCaches } from './church-lists.ts';
import './help-tips.ts';
import { drawPane } from '../kit/pane.ts';
import { paneFunds } from './funds.ts';
import { chOpenGift } from './gift-form.ts';
import { paneHousing } from './housing.ts';
import { chOpenMember } from './member-form.ts';
import { paneMembers } from './members.ts';
import { chOpenBatch } from './offering-form.ts';
import { paneOfferings } from './offerings.ts';
import { paneOnline } from './online-giving.ts';
import { paneOverview } from './overview.ts';
import { panePledges } from './pledges.ts';
import { paneStatements } from './statements.ts';

/**
 * The order here is the order on the screen. A key names the tab in the address, in chStartTab and
 * in showTab, and fill reads the data and draws them into the pane.
 */
export const TABS: readonly { key: string; label: string; fill: (pane: HTMLElement) => Promise<void> }[] = [
  { key: 'overview', label: 'Overview', fill: paneOverview },
  { key: 'offerings', label: 'Offerings', fill: paneOfferings },
  { key: 'members', label: 'Members', fill: paneMembers },
  { key: 'pledges', label: 'Pledges', fill: panePledges },
  { key: 'funds', label: 'Funds', fill: paneFunds },
  { key: 'online', label: 'Online giving', fill: paneOnline },
  { key: 'statements', label: 'Statements', fill: paneStatements },
  { key: 'housing', label: 'Housing', fill: paneHousing },
];

/**
 * Drawing the tabs and activating one must use the same prefix, or the panes are not found.
 */
const prefix = 'ch';
const usualTab = 'overview';
/**
 * The tab that is read anew when gifts or the journal change.
 */
let shownTab = usualTab;

/** The tab that the next opening begins with, for whoever leads here from elsewhere. */
let startTab: string | null = null;
// Code elsewhere cannot assign to a variable of this module, so it gets a reader and a writer for
// it.
publishValue(
  'chStartTab',
  () => startTab,
  (tab: string | null) => (startTab = tab),
);

vxUi.injectStyles();
// The handlers are wrapped because a click hands over its event. chOpenGift would otherwise take
// that event for the id of a member.
mountView('church', {
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${() => chOpenMember()}>${icon('add')}Member</button>
    <button type="button" class="btn writes" @click=${() => chOpenGift()}>${icon('add')}Single Gift</button>
    <button type="button" class="btn btn-primary writes" @click=${() => chOpenBatch()}>${icon('add')}Count an Offering</button>`,
  body: html`<div id="churchContainer"></div>`,
});
registerView('church', {
  async onShow(_, place) {
    // A tab asked for through chStartTab goes before the one in the address, and unknown keys are
    // skipped. With chStartTab null and an address that names no existing tab, the overview opens.
    const asked = [startTab, place?.tab].find((tab) => TABS.some(({ key }) => key === tab));
    // The wish holds for one opening only; left standing, it would override the address the next
    // time.
    startTab = null;
    shownTab = asked ?? usualTab;
    // The tabs have to stand before showTab can activate one, and the lists have to be loaded
    // before a pane draws from them.
    drawWorkspace();
    await loadCaches();
    await showTab(shownTab);
  },
});
/**
 * shownTab is looked up at the time of the change, so the tab that the user has moved to since is
 * the one refreshed.
 */
const readAnew = whileShown('church', () => showTab(shownTab));
onGivingChanged(readAnew);
onJournalChanged(readAnew);

export const loadChurchDashboard = (): Promise<void> => showContent('church');

function drawWorkspace(): void {
  const container = document.getElementById('churchContainer')!;
  draw(
    container,
    html`<p class="text-muted">Tithes and offerings, members, pledges and year-end giving statements</p>
      <div id="chTabsHost">${vxUi.tabs(prefix, TABS, shownTab)}</div>`,
  );
  // The tabs exist only after drawing, and each carries its key in data-tab.
  for (const tab of container.querySelectorAll<HTMLElement>('.vx-tab'))
    tab.addEventListener('click', () => void showTab(tab.dataset.tab!));
}

/** Every showing reads the data of the tab anew; what stands there stays until they have come. */
export async function showTab(key: string): Promise<void> {
  const pane = vxUi.activateTab(prefix, TABS, key);
  const tab = TABS.find((each) => each.key === key);
  // An unknown key, or a workspace that is not drawn yet, leaves shownTab and the address as they
  // were.
  if (!pane || !tab) return;
  shownTab = key;
  // The usual tab is noted as an empty value, which onShow turns into the overview again.
  notePlace('church', { tab: key === usualTab ? '' : key });
  if (pane.childElementCount === 0) drawPane(pane, html`<p class="text-muted">Loading…</p>`);
  try {
    await tab.fill(pane);
  } catch (error) {
    // A failed request is told inside the pane, where the other tabs stay usable. Any other error
    // is passed on to the caller.
    if (!(error instanceof RequestError)) throw error;
    drawPane(pane, vxUi.err(error.message));
  }
}
