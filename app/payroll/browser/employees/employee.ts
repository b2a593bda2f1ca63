// One employee: what this year has brought, how the pay has changed, whom to call, and their papers.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { currentView, mountView, nameRecord, registerView, showContent } from '../../../frame/browser/view.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type {
  EmergencyContact,
  Employee,
  EmployeeDetail,
  EmployeeDocument,
  PayChange,
} from '../../common/employees.ts';
import type { YearToDate } from '../../common/payroll-reports.ts';
import { editEmployee } from './employee-form.ts';
import { openEmergencyContact, openPayChange } from './employee-notes.ts';
import {
  formatEmploymentType,
  hidePay,
  onEmployeesChanged,
  payRateText,
  payText,
  payTypeNames,
  requestStaff,
  runsPayroll,
} from './employee-record.ts';
import styles from './employees.css' with { type: 'text' };

// Shows one employee's record and lets the user change what hangs on it. A record is fetched by
// read, kept in the shared variable shown, and drawn by show, which then adds the year's figures
// and the switcher for those who run the payroll. Uploads and deletions take the employee's id
// from shown and end in refresh, which reads the whole record again instead of patching the
// tables. Answers can arrive after the user has moved on, so refresh and showYear compare ids
// before they draw.
addStyles(styles);

const view = 'employee';
const documentTypes = ['Contract', 'Tax form', 'Identification', 'Certificate', 'Other'];

/**
 * The record on the page, or the last one there while another view is open. It is null before the
 * first showing, after closing and after a change of company, so the actions test it first.
 */
let shown: EmployeeDetail | null = null;

// Gives null while another view is on screen, even though shown still holds the last record.
publishValue('currentEmployeeId', () => (currentView() === view && shown?.employee.id) || null);

mountView(view, {
  parent: 'employees',
  actions: html`<span class="employee-switcher of-pay"><select id="employeeSwitcher" aria-label="Switch employee"
      @change=${({ target }: Event) => switchEmployee((target as HTMLSelectElement).value)}></select></span>
    <button type="button" class="btn btn-quiet writes of-pay" @click=${editCurrentEmployee}>${icon('edit')}Edit</button>
    <button type="button" class="btn btn-primary writes of-pay" @click=${writePaycheck}>${icon('check')}Write paycheck</button>`,
  figures: [],
  body: html`<section class="stack">
      <div class="toolbar"><h2>Pay history</h2><span class="spacer"></span>
        <button type="button" class="btn btn-small writes of-pay" @click=${() => openPayChange(shown!.employee)}>
          ${icon('add')}Record pay change</button></div>
      ${tableTemplate('payHistoryTableBody', ['Effective', 'Pay type', 'Pay rate', 'Reason', 'Recorded'])}</section>
    <section class="stack">
      <div class="toolbar"><h2>Emergency contacts</h2><span class="spacer"></span>
        <button type="button" class="btn btn-small writes of-pay" @click=${() => openEmergencyContact(shown!.employee.id)}>
          ${icon('add')}Add contact</button></div>
      ${tableTemplate('emergencyContactsTableBody', ['Name', 'Relationship', 'Phone', 'Primary', ''])}</section>
    <section class="stack of-pay">
      <div class="toolbar"><h2>Documents</h2><span class="spacer"></span>
        <select class="form-select writes" id="empDocType" aria-label="Type of the document">
          ${documentTypes.map((type) => html`<option>${type}</option>`)}</select>
        <input type="file" class="hidden" id="empDocFileInput" aria-label="Document" @change=${uploadEmployeeDocument}>
        <button type="button" class="btn btn-small writes" @click=${() => field('empDocFileInput').click()}>
          ${icon('upload')}Upload</button></div>
      ${tableTemplate('employeeDocumentsTableBody', ['File', 'Type', 'Size', 'Uploaded', ''])}</section>`,
  aside: html`<section id="employeeDetails"></section>`,
});
const section = document.getElementById('employeeDetailView')!;
/**
 * The select is part of the actions mounted above, so this lookup has to follow mountView. The
 * cast is there because a select is not the type that field declares.
 */
const switcher = field('employeeSwitcher') as unknown as HTMLSelectElement;
ComboSelect.attach(switcher, { placeholder: 'Switch employee...' });

registerView(view, {
  onShow: async (opened?: EmployeeDetail, place?: Place) => {
    // A record handed over by viewEmployeeDetail is used without a second request. Otherwise the
    // address decides, then the last record shown: an id of '12' reads employee 12, while 'abc'
    // becomes NaN and falls back to shown.
    const detail = opened ?? (await latest(section, read(Number(place?.id) || shown?.employee.id)));
    if (detail) await show(detail);
    else if (detail === null) await showContent('employees');
  },
});
// Without this, coming back to the view with no id in the address would ask the new company for
// the former one's employee.
onCompanyChanged(() => {
  shown = null;
});
onEmployeesChanged(() => void refresh());
// Only the year's figures are read again here; the tables and details stay as drawn.
onJournalChanged(() => {
  if (shown && currentView() === view) void showYear(shown.employee);
});

/**
 * Reads before it changes the view, so after a failed read the user stays where they were, with
 * the failure already shown by read.
 */
export async function viewEmployeeDetail(id: number | string): Promise<void> {
  const opened = await latest(section, read(Number(id)));
  if (opened) await showContent(view, opened);
}

export async function switchEmployee(id: number | string): Promise<void> {
  // The switcher's prompt has an empty value, and choosing it must not start a read.
  if (!id) return;
  // Puts the prompt back at once, so that the switcher does not keep a name if the read fails.
  // Setting a value from code fires no change event, so this does not call the function again.
  switcher.value = '';
  await viewEmployeeDetail(id);
}

export async function closeEmployeeDetail(): Promise<void> {
  // Cleared before the list opens, so that a later showing without an id does not bring this
  // employee back.
  shown = null;
  await showContent('employees');
}

export async function editCurrentEmployee(): Promise<void> {
  if (shown) await editEmployee(shown.employee.id);
}

export function deleteEmergencyContact(contactId: number): Promise<void> {
  return remove(`emergency-contacts/${contactId}`, 'contact', 'Delete this emergency contact?');
}

export function deleteEmployeeDocument(documentId: number): Promise<void> {
  return remove(`documents/${documentId}`, 'document', 'Delete this document?');
}

export async function uploadEmployeeDocument(): Promise<void> {
  const chooser = field('empDocFileInput');
  const file = chooser.files?.[0];
  // Closing the file chooser without a choice leaves no file, and without a record there is no
  // employee to attach one to.
  if (!shown || !file) return;
  const form = new FormData();
  form.append('document_type', field('empDocType').value);
  form.append('file', file);
  try {
    await request('POST', `/api/employees/${shown.employee.id}/documents`, form);
    showNotice('Document uploaded successfully', 'success');
    // The new row appears through a fresh read of the record. A failure of that read is reported
    // by read and does not reach the catch below.
    await refresh();
  } catch (error) {
    showFailure(error, '', 'Failed to upload document');
  } finally {
    // The same file can be chosen again.
    chooser.value = '';
  }
}

/**
 * Has no catch of its own, so a failed request rejects to the caller, unlike an upload, which
 * reports its failure here.
 */
export async function downloadEmployeeDocument(documentId: number): Promise<void> {
  if (shown) saveFile(await requestFile('GET', `/api/employees/${shown.employee.id}/documents/${documentId}`));
}

async function writePaycheck(): Promise<void> {
  // Loads the paycheck form when the button is pressed, not together with this page.
  const { openWritePaycheck } = await import('../paychecks/paycheck-form.ts');
  await openWritePaycheck(shown?.employee.id);
}

/**
 * The path is relative to the employee, such as 'documents/7'. The page is read again only if
 * deleteRecord answers that something was deleted; otherwise it stays untouched.
 */
async function remove(path: string, name: string, question: string): Promise<void> {
  if (shown && (await deleteRecord(`/api/employees/${shown.employee.id}/${path}`, name, question))) await refresh();
}

/**
 * Reads the shown employee again and redraws, provided the view is still on screen when it starts.
 */
async function refresh(): Promise<void> {
  if (!shown || currentView() !== view) return;
  const { id } = shown.employee;
  const detail = await latest(refresh, read(id));
  // The user may have switched during the read. If employee 3 was asked for and shown is now 5,
  // the answer for 3 is dropped instead of replacing the page.
  if (detail && shown?.employee.id === id) await show(detail);
}

async function read(id: number | undefined): Promise<EmployeeDetail | null> {
  // Covers undefined, 0 and NaN, so a missing or malformed id never becomes a request.
  if (!id) return null;
  try {
    return await request<EmployeeDetail>('GET', `/api/employees/${id}`);
  } catch (error) {
    // The failure is told to the user here, so callers only have to deal with null.
    showFailure(error);
    return null;
  }
}

async function show(detail: EmployeeDetail): Promise<void> {
  const { employee, emergency_contacts: contacts, pay_history: changes, documents } = detail;
  // Must be worked out before shown is replaced on the next line; afterwards the two ids would
  // always be equal.
  const isOther = shown?.employee.id !== employee.id;
  shown = detail;
  hidePay(section);
  notePlace(view, { id: String(employee.id) });
  nameRecord(view, employee.employee_name, [employee.job_title, employee.department].filter(Boolean).join(' • '));
  drawRows('payHistoryTableBody', changes.map(payChangeTemplate), 'No pay history');
  drawRows('emergencyContactsTableBody', contacts.map(contactTemplate), 'No emergency contacts');
  drawRows('employeeDocumentsTableBody', documents.map(documentTemplate), 'No documents');
  draw(document.getElementById('employeeDetails')!, detailsTemplate(employee));
  // The former employee's sums must not stand under a new name while showYear waits. On a refresh
  // of the same employee they stay until the new ones arrive, so the page does not flicker.
  if (isOther) draw(section.querySelector('.figures')!, nothing);
  // The year's figures and the list of colleagues are not requested for a user who may not see
  // pay.
  if (!runsPayroll()) return;
  await Promise.all([showYear(employee), offerOthers(employee)]);
}

/** What the employee has earned since January. */
async function showYear({ id }: Employee): Promise<void> {
  // The answer covers the staff, not one person, so the employee's own rows are picked out below.
  const answer = await latest(showYear, request<YearToDate>('GET', '/api/payroll/employee-ytd'));
  // Another employee may have been opened, or the page closed, since the request began.
  if (!answer || shown?.employee.id !== id) return;
  const { year, employees } = answer;
  const paid = employees.filter(({ employee_id: employeeId }) => employeeId === id);
  // Adds in whole cents, so no fractions drift: 1200.50 and 800.25 become 120050 + 80025 = 200075
  // cents. An amount that gives null counts as 0, and an employee with no rows gets 0 throughout.
  const sum = (column: 'gross_wages' | 'net_pay') =>
    paid.reduce((cents, figures) => cents + (toCents(figures[column]) ?? 0), 0);
  const [gross, net] = [sum('gross_wages'), sum('net_pay')];
  draw(section.querySelector('.figures')!, [
    figure(`Gross pay ${year}`, leadingAmount(centsToNumber(gross))),
    figure('Withheld', leadingAmount(centsToNumber(gross - net))),
    figure('Net pay', leadingAmount(centsToNumber(net))),
  ]);
}

async function offerOthers({ id }: Employee): Promise<void> {
  // Asks with the list's own setting for inactive staff, so the switcher offers the same people as
  // the list, less the one on the page.
  const employees = await requestStaff();
  draw(switcher, [
    html`<option value="">Switch employee...</option>`,
    ...employees
      .filter((other) => other.id !== id)
      .map((other) => html`<option value=${other.id}>${other.employee_name}</option>`),
  ]);
  // The options have just been redrawn, so the prompt is selected explicitly.
  switcher.value = '';
}

/**
 * The ids given here are those that drawRows looks up later. An empty title marks the column of
 * buttons and gets a label for screen readers only.
 */
function tableTemplate(id: string, titles: readonly string[]): Content {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr>${titles.map((title) => html`<th>${title || html`<span class="visually-hidden">Actions</span>`}</th>`)}</tr></thead>
    <tbody id=${id}></tbody></table></div>`;
}

function drawRows(id: string, rows: readonly Content[], none: string): void {
  const body = document.getElementById(id)!;
  body.closest('table')!.classList.toggle('without-rows', rows.length === 0);
  // The message spans five columns, the number of titles each table here is given; a table with
  // more would need this changed too.
  draw(body, rows.length > 0 ? rows : html`<tr><td colspan="5" class="text-muted">${none}</td></tr>`);
}

/**
 * A pay type without a known name is shown as stored. The rate goes through payRateText, which
 * keeps parts of a cent.
 */
function payChangeTemplate(change: PayChange): Content {
  return html`<tr><td>${formatDateDisplay(change.effective_date) || '-'}</td>
    <td>${payTypeNames[change.pay_type] ?? change.pay_type}</td><td>${payRateText(change.pay_rate)}</td>
    <td class="clip">${change.reason ?? '-'}</td><td>${dayOf(change.created_at)}</td></tr>`;
}

function contactTemplate({ id, name, relationship, phone, is_primary: isPrimary }: EmergencyContact): Content {
  return html`<tr><td class="clip">${name}</td><td class="clip">${relationship ?? '-'}</td><td>${phone ?? '-'}</td>
    <td>${isPrimary ? '✓ Primary' : ''}</td>
    <td class="row-actions"><span class="writes of-pay">${rowButton('delete', 'Delete', () => deleteEmergencyContact(id), `Delete ${name}`)}</span></td></tr>`;
}

/**
 * The size is turned from bytes into kilobytes with one decimal: 1536 gives '1.5 KB'. A size of
 * null or 0 gives a dash.
 */
function documentTemplate({
  id,
  file_name: name,
  document_type: type,
  file_size: size,
  uploaded_at,
}: EmployeeDocument) {
  return html`<tr><td class="clip" title=${name}>${name}</td><td class="clip">${type || '-'}</td>
    <td>${size ? `${(size / 1024).toFixed(1)} KB` : '-'}</td><td>${dayOf(uploaded_at)}</td>
    <td class="row-actions"><span class="writes">${rowButton('delete', 'Delete', () => deleteEmployeeDocument(id), `Delete ${name}`)}</span>
      ${rowButton('download', 'Download', () => downloadEmployeeDocument(id), `Download ${name}`)}</td></tr>`;
}

/** Of a moment, where the user is. */
function dayOf(moment: string | null): string {
  return moment ? formatDateDisplay(localDateStr(new Date(moment))) : '-';
}

function detailsTemplate(employee: Employee): Content {
  // Empty facts are left out below. The optional ones test the raw value before formatting,
  // because formatEmploymentType and payText answer '-' for nothing, and a dash would pass the
  // filter.
  const facts: [string, string | null][] = [
    ['Number', employee.employee_number],
    ['Email', employee.email],
    ['Phone', employee.phone],
    ['Type', employee.employment_type && formatEmploymentType(employee.employment_type)],
    ['Pay', employee.pay_rate && payText(employee)],
    ['Paid', employee.pay_frequency],
    ['Hired', employee.hire_date && formatDateDisplay(employee.hire_date)],
    ['Last day', employee.termination_date && formatDateDisplay(employee.termination_date)],
    ['Born', employee.date_of_birth && formatDateDisplay(employee.date_of_birth)],
    ['Identity no.', employee.ssn],
    ['Status', employee.is_active ? 'Active' : 'Inactive'],
  ];
  return html`<h2>Details</h2><dl class="facts">${facts
    .filter(([, text]) => text)
    .map(([title, text]) => html`<div><dt>${title}</dt><dd class="clip" title=${text}>${text}</dd></div>`)}</dl>`;
}
