// The donors of a non-profit, and their yearly statements.
import { notePlace } from '../../../frame/browser/address.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { mountView, registerView, showContent, whileShown } from '../../../frame/browser/view.ts';
import { countOf } from '../../../frame/common/words.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { StatementPreview, StatementRun } from '../../common/contribution-statements.ts';
import type { ListedDonor } from '../../common/gifts.ts';
import { onGivingChanged } from '../changes.ts';
import { listInPane, paneHead, readIntoPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { openContributionModal } from './contribution-form.ts';
import { openDonorModal } from './donor-form.ts';
import { removeDonor } from './donor-removal.ts';
import { showGiving } from './giving.ts';
import { previewFigures, previewTable, readPreview, sendAndTell, usualYear, yearOptions } from './statement-list.ts';

const view = 'contribution-statements';
const prefix = 'contrib';
/**
 * Each key is also the end of its pane's id, and switchContributionTab compares with them, so
 * renaming one means changing it there too.
 */
const tabs = [
  { key: 'donors', label: 'Donors' },
  { key: 'statements', label: 'Year-End Statements' },
];
/**
 * The tab to come back to when the view is shown without a place, and the one read again after a
 * change.
 */
let shownTab = 'donors';
/**
 * The preview last drawn, kept so that the question before sending can tell how many statements it
 * is about.
 */
let shownPreview: StatementPreview | null = null;

vxUi.injectStyles();
const section = mountView(view, {
  actions: html`<button type="button" class="btn writes" @click=${() => openDonorModal()}>${icon('add')}Donor</button>
    <button type="button" class="btn btn-primary writes" @click=${() => openContributionModal()}>${icon('add')}Contribution</button>`,
  body: html`<div id="contribViewBody">${vxUi.tabs(prefix, tabs, shownTab)}</div>`,
});
// The tabs are part of the body mounted just above, so they can be found only after mountView.
for (const tab of section.querySelectorAll<HTMLElement>('.vx-tab'))
  tab.addEventListener('click', () => void switchContributionTab(tab.dataset.tab!));
// A tab named by the place wins over the one last shown.
registerView(view, { onShow: (_, place) => switchContributionTab(place?.tab ?? shownTab) });
/**
 * Looks up shownTab when it runs, not now, so a change renews whichever tab is open by then. Gifts
 * and journal entries both alter the donors' figures, hence two subscriptions to the same
 * function.
 */
const readAnew = whileShown(view, () => switchContributionTab(shownTab));
onGivingChanged(readAnew);
onJournalChanged(readAnew);

export const showContributionStatementsView = (): Promise<void> => showContent(view);

/**
 * The one way to change tabs, used by clicks, by showing the view and by refreshes. It remembers
 * the tab, marks it, notes it for the address and then reads its data anew each time.
 */
export async function switchContributionTab(tab: string): Promise<void> {
  // Any key other than donors leads to the statements, so shownTab only ever holds one of the two.
  shownTab = tab === 'donors' ? 'donors' : 'statements';
  vxUi.activateTab(prefix, tabs, shownTab);
  notePlace(view, { tab: shownTab === 'donors' ? '' : shownTab });
  await (shownTab === 'donors' ? loadDonors() : loadStatementPreview());
}

/**
 * Relies on the ids that vxUi.tabs gives its panes, such as contribPane_donors. Both panes have to
 * exist before either loader runs.
 */
const paneOf = (tab: string) => document.getElementById(`${prefix}Pane_${tab}`)!;

/**
 * Lists the donors with this year's giving. Every action on a row hands over to another module;
 * the refresh after a change comes back through readAnew.
 */
export function loadDonors(): Promise<void> {
  // One value serves both the request and the column's title, so the heading can't name another
  // year than the sums.
  const year = vxUi.today().slice(0, 4);
  return listInPane<ListedDonor>(paneOf('donors'), null, {
    records: 'donors',
    // The list expects its records under rows, while the server answers with donors.
    read: async () => ({ rows: (await vxUi.api('GET', `/api/donors?year=${year}`)).donors }),
    columns: [
      { title: 'Name', show: (donor) => donor.donor_name },
      { title: 'Type', className: 'col-type roomy', show: (donor) => donor.donor_type },
      { title: 'E-mail', className: 'roomy', show: (donor) => donor.email },
      { title: 'Statement', className: 'col-status spare', show: (donor) => donor.statement_delivery },
      { title: 'Gifts', className: 'col-quantity amount roomy', show: (donor) => html`${donor.gift_count}` },
      { title: `Given ${year}`, className: 'col-amount', leads: true, show: (donor) => donor.ytd_total },
    ],
    nameOf: (donor) => donor.donor_name,
    open: (donor) => openDonorModal(donor),
    rowActions: [
      { text: 'Giving', icon: 'report', reads: true, run: (donor) => showGiving(donor) },
      { text: 'Record a contribution', icon: 'add', run: (donor) => openContributionModal(donor.id) },
      { text: 'Edit', icon: 'edit', run: (donor) => openDonorModal(donor) },
      { text: 'Remove', icon: 'delete', run: (donor) => deleteDonor(donor.id) },
    ],
    create: { text: 'Donor', icon: 'add', run: () => openDonorModal() },
    empty: {
      icon: 'people',
      title: 'No donors yet',
      text: 'Add whoever gives once. Their gifts are credited to them, and their year-end statement builds itself.',
    },
  });
}

export const deleteDonor = (id: number): Promise<void> => removeDonor(id, 'Remove this donor?');

/**
 * The select is drawn by loadStatementPreview itself, so the first read has none to go by. An
 * empty or unreadable value turns into 0 or NaN, both falsy, and the usual year steps in.
 */
const chosenYear = (): number => Number(vxUi.val('stmtYear')) || usualYear();

/**
 * Reads the year once, before asking, and draws the select again with that year, so the choice
 * survives the redraw. The preview and the history arrive together or not at all.
 */
export function loadStatementPreview(): Promise<void> {
  const year = chosenYear();
  const reading = Promise.all([
    readPreview(year),
    vxUi.api<{ runs: StatementRun[] }>('GET', `/api/contribution-statements/history?year=${year}`),
  ]);
  return readIntoPane(paneOf('statements'), reading, ([preview, { runs }]) => {
    // Set at the moment of drawing, not when the request starts, so the number in the question
    // matches the list on screen.
    shownPreview = preview;
    const controls = html`<select class="form-select" id="stmtYear" aria-label="Year" @change=${loadStatementPreview}>${yearOptions(year)}</select>
      <button type="button" class="btn writes" ?disabled=${preview.donors.length === 0} @click=${sendAllStatements}>${icon('mail')}Send
        statements</button>`;
    return html`${paneHead(`Statements for ${year}`, 'ch-statements', controls)}${previewFigures(preview)}${previewTable(preview, 'Donor')}
      ${runs.length > 0 ? historyOf(runs) : null}`;
  });
}

/**
 * The last column depends on the outcome: the address for an e-mail that was sent, the error for
 * any other status.
 */
function historyOf(runs: readonly StatementRun[]) {
  return html`<details><summary>${countOf(runs.length, 'e-mail')} so far</summary>
    <div class="table-wrap"><table class="table"><tbody>${runs.map(
      (run) => html`<tr><td class="date col-date">${formatMoment(run.created_at)}</td><td>${run.donor_name}</td>
        <td>${run.status === 'sent' ? run.sent_to : run.error}</td></tr>`,
    )}</tbody></table></div></details>`;
}

/**
 * The year is fixed before the question is asked, so the sending uses the very year the user
 * agreed to.
 */
export async function sendAllStatements(): Promise<void> {
  const year = chosenYear();
  const isAgreed = await confirmDialog({
    title: `Send ${year} statements`,
    message: html`<p>Generate and email ${shownPreview?.donors.length ?? 0} contribution statement(s) for ${year}?</p>
      <p>Donors already sent a ${year} statement will be skipped. Donors with no email will be listed for printing.</p>`,
    confirmText: 'Send',
  });
  if (!isAgreed) return;
  await sendAndTell(year);
  // Reads the pane again so that the new e-mails join the history. It is reached only when
  // sendAndTell doesn't throw.
  await loadStatementPreview();
}
