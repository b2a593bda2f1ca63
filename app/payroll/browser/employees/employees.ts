// Who works for the company. The whole staff is read at once, and searched on the page.

import Papa from 'papaparse';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { viewEmployeeDetail } from './employee.ts';
import { editEmployee, openNewEmployeeModal, toggleEmployeeStatus } from './employee-form.ts';
import {
  employmentTypeNames,
  formatEmploymentType,
  hidePay,
  type ListedEmployee,
  onEmployeesChanged,
  payText,
  requestStaff,
  runsPayroll,
  shownStaff,
} from './employee-record.ts';
import styles from './employees.css' with { type: 'text' };

// Lists the staff from one request and filters them in the browser. Showing the view, a changed
// record or the inactive switch starts readStaff, whose promise is kept in reading; the list's
// read waits for that promise and applies the search and filters to its result. The same result is
// kept in allEmployees for the department choices and the export. A failed read or a change of
// company sets reading to null, which makes the next read fetch again.
addStyles(styles);

/** As last read, before any filter. */
let allEmployees: readonly ListedEmployee[] = [];
/** The reading that the list on screen stands for; null once it has to be read anew. */
let reading: Promise<readonly ListedEmployee[]> | null = null;

// A function is published, not the array, because each reading replaces the array.
publishValue('allEmployees', () => allEmployees);
publishValue('showInactiveEmployees', () => shownStaff.withInactive);

const list = mountRecordList<ListedEmployee>('employees', {
  records: 'employees',
  columns: [
    { title: 'Name', show: (employee) => employee.employee_name },
    { title: 'Number', className: 'col-number roomy', show: (employee) => employee.employee_number ?? '-' },
    { title: 'Email', className: 'spare of-pay', show: (employee) => employee.email ?? '-' },
    { title: 'Job title', className: 'roomy', show: (employee) => employee.job_title ?? '-' },
    { title: 'Department', className: 'roomy', show: (employee) => employee.department ?? '-' },
    { title: 'Type', className: 'col-type spare of-pay', show: (each) => formatEmploymentType(each.employment_type) },
    { title: 'Pay', className: 'col-amount of-pay', show: (employee) => html`${payText(employee)}` },
    { title: 'Hired', className: 'col-date spare of-pay', show: (employee) => employee.hire_date ?? '-' },
    {
      title: 'Status',
      className: 'col-status',
      show: ({ is_active: isActive }) =>
        html`<span class="status ${isActive ? 'status-paid' : 'status-void'}">${isActive ? 'Active' : 'Inactive'}</span>`,
    },
  ],
  nameOf: (employee) => employee.employee_name,
  rowClass: (employee) => (employee.is_active ? '' : 'text-muted'),
  ids: { body: 'employeesTableBody' },
  search: { id: 'employeeSearchInput' },
  filters: html`<select class="form-select" name="department" id="employeeDepartmentFilter" aria-label="Department">
      <option value="">All Departments</option></select>
    <select class="form-select of-pay" name="employment_type" id="employeeTypeFilter" aria-label="Employment type">
      <option value="">All types</option>
      ${Object.entries(employmentTypeNames).map(([type, name]) => html`<option value=${type}>${name}</option>`)}</select>
    <button type="button" class="btn btn-quiet" id="toggleInactiveEmployeesBtn"
      @click=${toggleInactiveEmployees}>Show Inactive</button>`,
  async read(query) {
    // Typing in the search reuses the reading already made, or joins one still under way; only
    // null starts a new request.
    reading ??= readStaff();
    const employees = await reading;
    return { rows: employees.filter(matches(query)) };
  },
  onShow: () => {
    hidePay(document.getElementById('employees')!);
    // Every showing reads afresh, and the promise is stored at once so that the list's read joins
    // it.
    reading = readStaff();
    // A failure does not reject the showing. By then readStaff has set reading to null, so a later
    // read by the list tries again.
    return reading.catch(() => {});
  },
  open: (employee) => viewEmployeeDetail(employee.id),
  rowActions: [
    { text: 'View Details', icon: 'eye', reads: true, run: (employee) => viewEmployeeDetail(employee.id) },
    { text: 'Edit', icon: 'edit', isOffered: runsPayroll, run: (employee) => editEmployee(employee.id) },
    {
      text: 'Delete (Archive – keeps payroll history for compliance)',
      icon: 'delete',
      // This action and the restoring one below exclude each other by is_active, and each passes
      // the employee's present status on as the second argument.
      isOffered: (employee) => employee.is_active && runsPayroll(),
      run: (employee) => toggleEmployeeStatus(employee.id, true),
    },
    {
      text: 'Restore Employee',
      icon: 'undo',
      isOffered: (employee) => !employee.is_active && runsPayroll(),
      run: (employee) => toggleEmployeeStatus(employee.id, false),
    },
  ],
  create: { text: 'Add Employee', icon: 'add', run: openNewEmployeeModal },
  buttons: [{ text: 'Export', icon: 'download', reads: true, run: exportEmployees }],
  empty: {
    icon: 'people',
    title: 'No employees added yet',
    text: 'Click "Add Employee" to get started!',
  },
});

// The switch for inactive staff goes back to off as well, since shownStaff is shared with
// requestStaff and the employee page.
onCompanyChanged(() => {
  allEmployees = [];
  reading = null;
  shownStaff.withInactive = false;
});

onEmployeesChanged(whileShown('employees', loadEmployees));

/** Reads and draws the list. Answers the records, and none where no company is open. */
export async function loadEmployees(): Promise<readonly ListedEmployee[]> {
  if (state.companyId === null) return [];
  // Replaced before the list loads; otherwise the list's read would settle for the old reading and
  // show stale rows.
  reading = readStaff();
  await list.load();
  // By now reading may be null, after a failure or a change of company; both that and a rejection
  // are answered with an empty list.
  return reading ? reading.catch(() => []) : [];
}

/** Draws what the fields above the list leave of it. */
export function filterEmployees(): Promise<void> {
  // Leaves reading alone, so the staff already fetched are filtered without another request.
  return list.load(1);
}

export async function toggleInactiveEmployees(): Promise<void> {
  // Flipped before loading, because requestStaff looks at the setting when it is called. Where
  // nobody is active but some are inactive, readStaff turns it straight back on.
  shownStaff.withInactive = !shownStaff.withInactive;
  await loadEmployees();
}

/**
 * Exports the whole last reading, whatever the search and filters leave on screen. Inactive staff
 * are in it only if that reading included them.
 */
export function exportEmployees(): void {
  if (allEmployees.length === 0) {
    showNotice('No employees to export', 'warning');
    return;
  }
  // Values and keys come from the same object and so in the same order, which keeps each cell
  // under its heading. Null and undefined become empty cells.
  const rows = allEmployees.map((employee) => Object.values(exportColumns).map((read) => read(employee) ?? ''));
  // Quoting keeps a comma inside a job title from splitting the cell. With escapeFormulae, text
  // starting with a sign such as = or + gets a leading apostrophe, so a spreadsheet does not run
  // it; a phone number starting with + gets one too.
  const text = Papa.unparse(
    { fields: Object.keys(exportColumns), data: rows },
    { quotes: true, newline: '\n', escapeFormulae: true },
  );
  saveFile(new File([text], `employees_${todayLocal()}.csv`, { type: 'text/csv' }));
}

/**
 * Each key is a heading and each function its cell, so one entry adds a column. The hire date is
 * cut to ten characters, the length of YYYY-MM-DD.
 */
const exportColumns: Record<string, (employee: ListedEmployee) => string | null | undefined> = {
  'Employee #': (employee) => employee.employee_number,
  'First Name': (employee) => employee.first_name,
  'Last Name': (employee) => employee.last_name,
  Email: (employee) => employee.email,
  Phone: (employee) => employee.phone,
  'Job Title': (employee) => employee.job_title,
  Department: (employee) => employee.department,
  'Employment Type': (employee) => employee.employment_type,
  'Pay Type': (employee) => employee.pay_type,
  'Pay Rate': (employee) => employee.pay_rate,
  'Pay Frequency': (employee) => employee.pay_frequency,
  'Hire Date': (employee) => employee.hire_date?.slice(0, 10),
  Status: (employee) => (employee.is_active ? 'Active' : 'Inactive'),
};

async function readStaff(): Promise<readonly ListedEmployee[]> {
  try {
    let employees = await requestStaff();
    // Where nobody works any more, those who did are all there is to see, and the way back to them.
    if (employees.length === 0 && !shownStaff.withInactive) {
      employees = await requestStaff(true);
      // Set only if the second request found somebody. With no active and three inactive
      // employees, the three are listed and the button reads 'Hide Inactive'; a company with no
      // staff at all keeps the setting off.
      shownStaff.withInactive = employees.length > 0;
    }
    // Must precede offerDepartments, which takes its choices from allEmployees.
    allEmployees = employees;
    offerDepartments();
    field('toggleInactiveEmployeesBtn').textContent = shownStaff.withInactive ? 'Hide Inactive' : 'Show Inactive';
    return employees;
  } catch (error) {
    // A rejected promise left in reading would be handed to every later read. The error is thrown
    // on so that whoever waits for this reading still learns of it.
    reading = null;
    throw error;
  }
}

function offerDepartments(): void {
  const select = field('employeeDepartmentFilter');
  const chosen = select.value;
  // Missing and empty departments drop out and duplicates merge: 'Sales', null, 'Office', 'Sales'
  // gives 'Office', 'Sales'.
  const departments = [...new Set(allEmployees.flatMap(({ department }) => department || []))].sort();
  draw(select, [
    html`<option value="">All Departments</option>`,
    ...departments.map((department) => html`<option value=${department}>${department}</option>`),
  ]);
  // Redrawing the options must not lose the user's choice. If nobody belongs to the chosen
  // department any more, the filter returns to all departments.
  select.value = departments.includes(chosen) ? chosen : '';
}

/**
 * Reads the query once and returns the test that is run on each employee.
 */
function matches(query: URLSearchParams): (employee: ListedEmployee) => boolean {
  // An empty search is contained in any text, so it holds nobody back who has at least one of the
  // texts below.
  const search = (query.get('search') ?? '').toLowerCase();
  const department = query.get('department');
  const type = query.get('employment_type');
  return (employee) => {
    const texts = [
      employee.employee_name,
      employee.email,
      employee.job_title,
      employee.department,
      employee.employee_number,
    ];
    // All three conditions must hold. The search ignores case and may hit any one text, so 'sal'
    // finds both a 'Sales clerk' and the department 'Sales'. The two filters compare exactly and
    // count only when set.
    return (
      texts.some((text) => text?.toLowerCase().includes(search)) &&
      (!department || employee.department === department) &&
      (!type || employee.employment_type === type)
    );
  };
}
