// The funds of a government: one set of books each. Whoever sets them up begins with the company that is open.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { selectCompany } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { OneFundSheet } from '../../common/fund-statements.ts';
import { type FundCategory, GOV_FUND_TYPES, govFundTypeInfo } from '../../common/fund-types.ts';
import type { FundList, ListedFund } from '../../common/funds.ts';
import { listInPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { sheetTable } from './fund-tables.ts';
import { tableTemplate } from './report-article.ts';

const view = 'government-funds';
/**
 * The last list that arrived; null before the first load and after a refused one. The table, the
 * edit dialog and the hiding of the buttons all read it, so it has to be filled before showFunds
 * runs.
 */
let govFundsCache: FundList | null = null;

vxUi.injectStyles();
mountView(view, {
  actions: html`<button type="button" class="btn" id="govCombinedButton" @click=${() => showContent('government-reports')}>${icon('report')}View Combined</button>
    <button type="button" class="btn btn-primary writes" id="govNewFundButton" @click=${openNewFundModal}>${icon('add')}New Fund</button>`,
  body: html`<div id="governmentFundsContainer"></div><div id="govFundList"></div>
    <article class="report vx-scrolls" id="govFundDetailPanel"></article>`,
});
registerView(view, { onShow: () => loadGovernmentFundsView() });

/**
 * Runs whenever the view is shown and again after the structure is set up or a fund is created,
 * changed or deleted. The screen is thus redrawn from a fresh answer of the server and never
 * patched by hand.
 */
export async function loadGovernmentFundsView(): Promise<void> {
  const container = document.getElementById('governmentFundsContainer');
  if (!container) return;
  try {
    const list = await latest(container, request<FundList>('GET', '/api/funds'));
    // An empty result ends the load here, with the cache and the screen left as they were.
    if (!list) return;
    govFundsCache = list;
    draw(container, wordsOf(list));
    await showFunds(document.getElementById('govFundList')!);
  } catch (error) {
    // Only a refused request becomes a message on screen. Anything else, such as a mistake in
    // drawing, goes on to the caller.
    if (!(error instanceof RequestError)) throw error;
    govFundsCache = null;
    // A 404 is taken to mean that no fund structure exists yet, so the setup is offered. Another
    // status, say 500, shows its message instead.
    draw(container, error.status === 404 ? setupTemplate() : vxUi.err(`Error: ${error.message}`));
  }
  // Reached after a good load and after a refused one. A balance sheet opened earlier is cleared,
  // since its fund may just have been changed or deleted.
  draw(document.getElementById('govFundDetailPanel')!, null);
  // Without a list there is nothing to combine or to add to, so both buttons and the table are
  // hidden. The explicit condition also brings them back once the setup has succeeded.
  for (const id of ['govNewFundButton', 'govCombinedButton', 'govFundList'])
    field(id).classList.toggle('hidden', govFundsCache === null);
  activateHelpTips(container);
}

const setupTemplate = (): Content =>
  html`<div class="empty-state">${icon('company', 'icon-large')}<strong>Set up your fund structure</strong>
    <p>A government is not one set of books but a collection of self-balancing funds, each with its own chart of accounts. This company
      becomes the primary fund, usually the General Fund. Then add others, such as a streets fund, a water enterprise fund or a debt
      service fund. ${vxUi.tip('fund-type')}</p>
    <button type="button" class="btn btn-primary writes" @click=${createGovFundGroup}>${icon('company')}Set Up Fund Structure</button></div>`;

/**
 * Makes the open company the parent of a new group, named for example "Harbour Town — Funds", or
 * "Government — Funds" when no company is loaded. A refused request throws before the notice, so
 * success is never announced too early; the reload then replaces the setup text with the list.
 */
export async function createGovFundGroup(): Promise<void> {
  await request('POST', '/api/consolidation-groups', {
    name: `${state.company?.name ?? 'Government'} — Funds`,
    parent_company_id: state.companyId,
    group_type: 'government_entity',
    fund_accounting_enabled: true,
    request_key: newRequestKey(),
  });
  showNotice('Fund structure created — this company is now your primary fund', 'success');
  await loadGovernmentFundsView();
}

export const govFundBadge = (type: string | null): Content =>
  html`<span class="badge">${govFundTypeInfo(type).label}</span>`;

const wordsOf = ({ group, funds }: FundList): Content =>
  html`<p class="text-muted">${group.name} — ${countOf(funds.length, 'fund')}. Open a fund to work in its books; every fund keeps its own
    self-balancing ledger. ${vxUi.tip('fund-type')}</p>`;

/**
 * A fund is a company of its own, so the open fund is the one whose company id the whole app is
 * working in.
 */
const isOpen = (fund: ListedFund) => fund.company_id === state.companyId;

/**
 * Draws the table from the cache alone; loadGovernmentFundsView has to run first for it to show
 * something new.
 */
const showFunds = (pane: HTMLElement): Promise<void> =>
  listInPane<ListedFund & { id: number }>(pane, null, {
    records: 'funds',
    // The list wants rows with an id, so the company id is given a second time under that name.
    // The row actions pass it on as the id of the fund. An empty cache gives no rows.
    read: async () => ({ rows: (govFundsCache?.funds ?? []).map((fund) => ({ ...fund, id: fund.company_id })) }),
    columns: [
      {
        title: 'Fund',
        // The parts that do not apply are false and drop out. A primary fund called General that
        // is also open reads "General (primary) ← current"; another fund shows its bare name.
        show: (fund) =>
          [fund.name, fund.is_parent && '(primary)', isOpen(fund) && '← current'].filter(Boolean).join(' '),
      },
      { title: 'Type', className: 'col-type', show: (fund) => govFundTypeInfo(fund.fund_type).label },
    ],
    nameOf: (fund) => fund.name,
    rowClass: (fund) => (isOpen(fund) ? 'selected' : ''),
    // The open fund has nothing to switch to, so a click shows its balance sheet below the list; a
    // click on another fund makes that one the open company.
    open: (fund) => (isOpen(fund) ? showGovFundBalanceSheet(fund.id) : selectCompany(fund.id, fund.name)),
    rowActions: [
      {
        ...{ text: 'Open', icon: 'right', reads: true },
        isOffered: (fund) => !isOpen(fund),
        // The result of the switch is dropped, so the action resolves to undefined.
        run: async (fund) => void (await selectCompany(fund.id, fund.name)),
      },
      { text: 'Balance Sheet', icon: 'report', reads: true, run: (fund) => showGovFundBalanceSheet(fund.id) },
      { text: 'Edit', icon: 'edit', run: (fund) => openEditFundModal(fund.id) },
      {
        text: 'Delete',
        icon: 'delete',
        // The primary fund is the parent of the group, so its row offers no deletion.
        isOffered: (fund) => !fund.is_parent,
        run: (fund) => deleteGovFund(fund.id, fund.name),
      },
    ],
    empty: { icon: 'company', title: 'No funds', text: 'None of the funds of this government is open to you.' },
  });

/**
 * Reads the sheet by the id of the fund, so one that is not open can be looked at without
 * switching to it. The id of the open company goes to sheetTable separately, because the two may
 * differ.
 */
export async function showGovFundBalanceSheet(id: number): Promise<void> {
  const panel = document.getElementById('govFundDetailPanel');
  if (!panel) return;
  const sheet = await latest(panel, request<OneFundSheet>('GET', `/api/funds/${id}/balance-sheet`));
  if (!sheet) return;
  // The two defaults come first, so a value that sheetTable returns under the same name wins.
  draw(panel, tableTemplate({ basis: null, filters: [], ...sheetTable(sheet, state.companyId) }));
  // Scrolls only as far as needed, and not at all when the panel is already in sight.
  panel.scrollIntoView({ block: 'nearest' });
}

/**
 * The order here is the order of the groups in the fund type choice. A category added to
 * FundCategory must get a title here, or the file no longer compiles.
 */
const categoryTitles: Readonly<Record<FundCategory, string>> = {
  governmental: 'Governmental (modified accrual, Fund Balance)',
  proprietary: 'Proprietary (full accrual, Net Position)',
  fiduciary: 'Fiduciary (held for others)',
};

const fundTypeOptions = (): Content =>
  Object.entries(categoryTitles).map(
    ([category, title]) =>
      html`<optgroup label=${title}>${GOV_FUND_TYPES.filter((type) => type.category === category).map(
        (type) => html`<option value=${type.value}>${type.label}</option>`,
      )}</optgroup>`,
  );

const modalId = 'govFundModal';
/**
 * The fund that the dialog is changing, or null while it creates one. Set at each opening and read
 * by save, which is how one dialog serves both purposes.
 */
let edited: ListedFund | null = null;

const modal = mountModal({
  id: modalId,
  title: 'New Fund',
  size: 'small',
  body: html`<div class="stack"><label class="field"><span>Fund Name</span>
      <input class="form-input" id="govFundName" required maxlength="255" placeholder="Streets Fund, Water Enterprise Fund"></label>
    <label class="field"><span>Fund Type ${vxUi.tip('fund-type')}</span><select class="form-select" id="govFundType" required>${fundTypeOptions()}</select></label>
    <p class="field-hint" id="govFundHint"></p></div>`,
  // Each opening writes the title, the button, both fields and the hint anew, so nothing is left
  // over from the previous use.
  onOpen(fund?: ListedFund) {
    edited = fund ?? null;
    modal.querySelector('.modal-title')!.textContent = fund ? 'Edit Fund' : 'New Fund';
    modal.querySelector('button[type="submit"]')!.textContent = fund ? 'Save' : 'Create Fund';
    field('govFundName').value = fund?.name ?? '';
    // Special revenue is preset for a new fund, and also for an existing one that has no type.
    field('govFundType').value = fund?.fund_type ?? 'special_revenue';
    document.getElementById('govFundHint')!.textContent = fund
      ? 'Type changes lock once the fund has transactions.'
      : 'The type picks the chart of accounts template — governmental funds get Expenditures + GASB 54 fund balance accounts; proprietary funds get Expenses + Net Position accounts.';
    activateHelpTips(modal);
  },
  async save(request_key) {
    const body = { name: field('govFundName').value.trim(), fund_type: field('govFundType').value };
    // Only a creation carries the request key: sent twice, it could make two funds, while the same
    // change sent twice leaves the same values.
    if (edited) await request('PATCH', `/api/funds/${edited.company_id}`, body);
    else await request('POST', '/api/funds', { ...body, request_key });
    showNotice(edited ? 'Fund updated' : `Fund "${body.name}" created with its own GASB chart of accounts`, 'success');
    await loadGovernmentFundsView();
  },
});

/**
 * Opens without a fund, which puts the dialog in its creating state.
 */
export function openNewFundModal(): Promise<boolean> {
  return openModal(modalId);
}

export async function openEditFundModal(fundId: number): Promise<void> {
  // Looks in the cached list, not on the server. An id that is not there opens nothing and says
  // nothing.
  const fund = govFundsCache?.funds.find((each) => each.company_id === fundId);
  if (fund) await openModal(modalId, fund);
}

/**
 * Saves the dialog as it stands. The same function serves for a new and a changed fund, since the
 * variable edited decides between them.
 */
export const submitNewFund = (): Promise<boolean> => saveModal(modalId);
export const submitEditFund = submitNewFund;

export async function deleteGovFund(fundId: number, name: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Delete fund',
    message: `Delete fund "${name}"? Only possible while it has no transactions.`,
    confirmText: 'Delete',
    danger: true,
    method: 'DELETE',
    path: `/api/funds/${fundId}`,
    done: `Fund "${name}" removed`,
  });
  // Reloads only when the deletion was carried out; after a refusal to confirm, the list stays as
  // it is.
  if (isDone) await loadGovernmentFundsView();
}
