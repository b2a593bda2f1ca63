// What the lists of the first phase hold, before they are created: people leave out what they don't want, and settle where the
// sales of items go.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { pageControls } from '../../../frame/browser/records/pagination.ts';
import {
  describeIncluded,
  findUnmatchedItemIncomeAccounts,
  type ListName,
  type ListRecord,
  listNames,
  nameOfRecord,
  singular,
  textOf,
} from '../../common/master-lists.ts';
import { idPart, qbImportState } from './import-state.ts';
import { executePhase1Import } from './phase1-import.ts';

/**
 * Shows the lists of phase1Data in a modal, one tab for each, where records can be left out and
 * income accounts chosen for items. Opening it loads the stored accounts, draws the lists and
 * picks a tab. Ticks are written to the records themselves, so they outlast paging and closing,
 * and confirmPhase1Import goes by them before it hands over to executePhase1Import. A row is tied
 * to its record by the index in the whole list, so the order of a list must not change while its
 * rows are on show.
 */
const modalId = 'phase1PreviewModal';
/**
 * Limits only the rows that are drawn at once. The import and the tick for all cover the whole
 * list.
 */
const pageSize = 200;

/**
 * Mounted once, when the module loads, with empty tabs and panels that onOpen fills. The ids built
 * with idPart here must match those in switchPreviewTab and drawList.
 */
const modal = mountModal({
  id: modalId,
  title: 'Review data',
  size: 'large',
  body: html`<div class="tabs" role="tablist">${listNames.map(
    (list) => html`<button type="button" class="tab preview-tab" role="tab" id=${`previewTab${idPart(list)}`}
      @click=${() => switchPreviewTab(list)}></button>`,
  )}</div>
    ${listNames.map((list) => html`<div class="preview-content stack" role="tabpanel" id=${`previewContent${idPart(list)}`}></div>`)}`,
  footer: html`<button type="button" class="btn" data-close>Back</button>
    <button type="button" class="btn btn-primary writes" @click=${confirmPhase1Import}>Import</button>`,
  onOpen: async () => {
    // Has to come before the lists are drawn, because the items ask accountList for the income
    // accounts they offer.
    await accountList.load();
    for (const list of listNames) drawList(list);
    // Starts with the first list that holds anything, in the order of listNames.
    switchPreviewTab(listNames.find((list) => qbImportState.phase1Data[list].length > 0) ?? 'accounts');
  },
});

export const showPhase1Preview = (): Promise<boolean> => openModal(modalId);
export const closePhase1Preview = (): Promise<boolean> => closeModal(modalId);

/**
 * Only shows and hides what is drawn already, so each list keeps the page it was on.
 */
export function switchPreviewTab(shown: ListName): void {
  for (const list of listNames) {
    const tab = document.getElementById(`previewTab${idPart(list)}`)!;
    tab.classList.toggle('active', list === shown);
    tab.ariaSelected = String(list === shown);
    document.getElementById(`previewContent${idPart(list)}`)!.classList.toggle('hidden', list !== shown);
  }
}

/** Closes the review first: the question stands alone, and a no leaves all marks for the next time. */
export async function confirmPhase1Import(): Promise<void> {
  await closePhase1Preview();
  // Empty when no record is left to import, in which case neither the question nor the import
  // follows.
  const parts = describeIncluded(qbImportState.phase1Data);
  if (!parts) {
    showNotice('Everything is left out. Tick what you want to import.', 'warning');
    return;
  }
  const agrees = await confirmDialog({ title: 'Import lists', message: `Import ${parts}?`, confirmText: 'Import' });
  if (agrees) await executePhase1Import();
}

/**
 * The index counts through the whole list and not the page: the sixth row of page 2 has 205. The
 * tick in the head is worked out again, as one record can change it.
 */
const toggle = (list: ListName) => (index: number, excluded: boolean) => {
  mark(list, qbImportState.phase1Data[list][index]!, index, excluded);
  showAllTick(list);
};
export const toggleAccountExclude = toggle('accounts');
export const toggleCustomerExclude = toggle('customers');
export const toggleVendorExclude = toggle('vendors');
export const toggleItemExclude = toggle('items');
export const toggleClassExclude = toggle('classes');
export const toggleEmployeeExclude = toggle('employees');

/**
 * Reaches the records of the other pages too; for those mark finds no row and only sets the field.
 * The tick in the head needs no update, since the user has just set it there.
 */
const toggleAll = (list: ListName) => (ticked: boolean) => {
  for (const [index, record] of qbImportState.phase1Data[list].entries()) mark(list, record, index, !ticked);
};
export const toggleAllAccounts = toggleAll('accounts');
export const toggleAllCustomers = toggleAll('customers');
export const toggleAllVendors = toggleAll('vendors');
export const toggleAllItems = toggleAll('items');
export const toggleAllClasses = toggleAll('classes');
export const toggleAllEmployees = toggleAll('employees');

/** An empty choice leaves it to the import to find the account by its name. */
export function setItemAccountMapping(name: string, account: string): void {
  const { phase1Data } = qbImportState;
  // Takes the former choice out and builds a new object. With { Sales: 'Services' }, choosing
  // 'Consulting' for Sales replaces the entry, and the empty choice leaves {}.
  const { [name]: _former, ...others } = phase1Data.itemAccountMap ?? {};
  phase1Data.itemAccountMap = account ? { ...others, [name]: account } : others;
}

/**
 * The record is what counts, and the row merely follows it. Setting checked from code fires no
 * change event, so this doesn't call itself through the box.
 */
function mark(list: ListName, record: ListRecord, index: number, excluded: boolean): void {
  record.excluded = excluded;
  const row = modal.querySelector(`#${singular[list]}Row${index}`);
  row?.classList.toggle('left-out', excluded);
  const box = row?.querySelector('input');
  if (box) box.checked = !excluded;
}

/**
 * Of 3 records, 1 left out gives 2 ticked, so the box is unticked but indeterminate. With all 3
 * left out it is plainly empty, and with none it is ticked.
 */
function showAllTick(list: ListName): void {
  const box = modal.querySelector<HTMLInputElement>(`#previewContent${idPart(list)} thead input`);
  const records = qbImportState.phase1Data[list];
  const ticked = records.filter(({ excluded }) => !excluded).length;
  // An empty list has no table and so no box.
  if (!box) return;
  box.checked = ticked === records.length;
  box.indeterminate = ticked > 0 && ticked < records.length;
}

/**
 * Runs for each list on opening and again for each change of page. Rows take their ticks from the
 * records, so marks made on another page are there again.
 */
function drawList(list: ListName, page = 1): void {
  const records = qbImportState.phase1Data[list];
  const tab = document.getElementById(`previewTab${idPart(list)}`)!;
  draw(tab, `${idPart(list)} ${records.length.toLocaleString('en-US')}`);
  // A list without records loses its tab, and its panel is emptied below, so that nothing of an
  // earlier upload stays there.
  tab.classList.toggle('hidden', records.length === 0);
  draw(
    document.getElementById(`previewContent${idPart(list)}`)!,
    records.length > 0 ? listTemplate(list, records, page) : nothing,
  );
  // Must follow the drawing: the template writes the box in the head as checked, whatever the
  // records say.
  showAllTick(list);
}

const notes: Record<ListName, Content> = {
  accounts: 'Uncheck "Import" to exclude any accounts.',
  customers: 'Uncheck "Import" to exclude any customers.',
  vendors: 'Uncheck "Import" to exclude any vendors.',
  items: 'Uncheck "Import" to exclude any items.',
  classes:
    'Your Class List from QuickBooks. Sub-classes show indented under their parent. Uncheck "Import" to exclude any.',
  employees: html`Names and contact details from your QuickBooks employee list. Pay rates and Social Security numbers are
    <strong>not</strong> imported — add those on each employee's record before running payroll. Uncheck "Import" to exclude anyone.`,
};

interface Column {
  title: string;
  className?: string;
  show(record: ListRecord): Content;
}

/**
 * A field without text shows a dash, so no cell of these columns is left blank.
 */
const orDash = (value: unknown): string => textOf(value) || '-';
const column = (title: string, name: string, className = ''): Column => ({
  title,
  className,
  show: (record) => orDash(record[name]),
});
const contact = [column('Email', 'email'), column('Phone', 'phone', 'roomy')];
const active: Column = {
  title: 'Active',
  className: 'roomy',
  // Only an explicit false counts as inactive. A record that says nothing about it gets the check
  // mark.
  show: ({ is_active }) => (is_active === false ? '' : '✓'),
};

/**
 * The name heads the first column, whose cells come from nameOfRecord. Head and rows both run
 * through others in the same order, which keeps cells below their titles.
 */
const columns: Record<ListName, { name: string; others: Column[] }> = {
  accounts: { name: 'Account', others: [column('Number', 'account_number', 'roomy'), column('Type', 'account_type')] },
  customers: { name: 'Customer Name', others: [...contact, column('Address', 'address', 'roomy')] },
  vendors: { name: 'Vendor Name', others: [...contact, column('Address', 'address', 'roomy')] },
  items: {
    name: 'Item',
    others: [column('Type', 'item_type', 'roomy'), column('Income account', 'income_account_name')],
  },
  classes: { name: 'Class Name', others: [column('Parent', 'parent_full_name'), active] },
  employees: { name: 'Name', others: [...contact, column('Hired', 'hire_date'), active] },
};

function listTemplate(list: ListName, records: readonly ListRecord[], page: number): Content {
  const { name, others } = columns[list];
  // With 450 records there are 3 pages. Page 3 starts at index 400, and slice gives the last 50.
  const first = (page - 1) * pageSize;
  const totalPages = Math.ceil(records.length / pageSize);
  const pagination = { page, pageSize, totalCount: records.length, totalPages };
  return html`<p class="text-muted"><strong>${idPart(list)} Preview:</strong> ${notes[list]}</p>
    ${list === 'items' ? incomeAccountsTemplate() : nothing}
    <div class="table-wrap"><table class="table"><thead><tr>
      <th class="col-tick"><input type="checkbox" title="Select/Deselect All" aria-label="Import all ${list}" checked
        @change=${({ target }: Event) => toggleAll(list)((target as HTMLInputElement).checked)}></th>
      <th>${name}</th>${others.map(({ title, className }) => html`<th class=${className || nothing}>${title}</th>`)}</tr></thead>
      <tbody>${records.slice(first, first + pageSize).map((record, index) => rowTemplate(list, record, first + index))}</tbody></table></div>
    ${totalPages > 1 ? html`<div class="table-foot">${pageControls(pagination, (next) => drawList(list, next))}</div>` : nothing}`;
}

function rowTemplate(list: ListName, record: ListRecord, index: number): Content {
  const name = nameOfRecord(list, record);
  // Only classes are indented, by two hard spaces for each part of the parent's name:
  // 'Retail:East' has two parts and gives four spaces. The filter drops the empty part that
  // splitting an empty name leaves, so a class without a parent stands at the edge.
  const level = list === 'classes' && textOf(record.parent_full_name).split(':').filter(Boolean).length;
  // Turned round, because the box says what is imported and the record what is left out.
  const change = ({ target }: Event) => toggle(list)(index, !(target as HTMLInputElement).checked);
  // The id must be built as in mark, which finds the row by it. A duplicate is only labelled here:
  // its tick still depends on excluded alone.
  return html`<tr id=${`${singular[list]}Row${index}`} class="${record.excluded ? 'left-out' : ''} ${record.isDuplicate ? 'exists' : ''}">
    <td class="col-tick"><input type="checkbox" id=${`${singular[list]}Include${index}`} aria-label="Import ${name}"
      .checked=${!record.excluded} @change=${change}></td>
    <td class="clip" title=${name}>${'\u00a0\u00a0'.repeat(level || 0)}${name}
      ${record.isDuplicate ? html`<span class="badge badge-warning">EXISTS</span>` : nothing}</td>
    ${columns[list].others.map(
      ({ className, show }) => html`<td class="clip ${className ?? ''}">${show(record)}</td>`,
    )}</tr>`;
}

/** Sales of these items would have no account to go to. */
function incomeAccountsTemplate() {
  const { items, accounts, itemAccountMap = {} } = qbImportState.phase1Data;
  const unmatched = findUnmatchedItemIncomeAccounts(items, accounts);
  if (unmatched.length === 0) return nothing;
  const isIncome = (type: unknown) => ['Income', 'Other Income'].includes(textOf(type));
  // An uploaded account that is left out isn't offered, since this import is not meant to create
  // it.
  const uploaded = accounts.filter(({ excluded, account_type: type }) => !excluded && isIncome(type));
  const stored = accountList.current().filter(({ account_type: type }) => isIncome(type));
  // The Set keeps a name once when it is both uploaded and stored, and the sorting mixes the two
  // sources into one alphabetical list.
  const offered = [
    ...new Set([
      ...uploaded.map((account) => nameOfRecord('accounts', account)),
      ...stored.map((each) => each.account_name),
    ]),
  ].sort((a, b) => a.localeCompare(b));
  // The chosen option is read from itemAccountMap, so a choice is still there when the items are
  // drawn again.
  return html`<section class="stack"><h4>Where do the sales of these items go?</h4>
    <p class="text-muted">Your items name income accounts that are in no uploaded list.</p>
    <div class="table-wrap"><table class="table"><thead><tr><th>In your items</th><th>Account here</th></tr></thead>
    <tbody>${unmatched.map(
      (
        name,
      ) => html`<tr><td class="clip"><code>${name}</code></td><td><select class="form-select" aria-label="Account for ${name}"
        @change=${({ target }: Event) => setItemAccountMapping(name, (target as HTMLSelectElement).value)}>
        <option value="">— leave unmapped —</option>${offered.map(
          (account) => html`<option value=${account} ?selected=${itemAccountMap[name] === account}>${account}</option>`,
        )}</select></td></tr>`,
    )}</tbody></table></div></section>`;
}
