// What the records of the staff and the payroll offer to the page.

import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';

/**
 * Each of these loaders runs its import() only when it is called, so reading the entry loads none
 * of the modules. A second call gives the same module with the state it has by then, which is why
 * one loader can stand in several of the lists below.
 */
const employees = () => import('./employees/employees.ts');
const employee = () => import('./employees/employee.ts');
const employeeForm = () => import('./employees/employee-form.ts');
const employeeNotes = () => import('./employees/employee-notes.ts');
const payrollImport = () => import('./import/payroll-import.ts');
/**
 * payroll-import.ts imports this module directly too, and both ways lead to the one instance. A
 * template picked through a function offered here therefore changes the mapping that the import
 * goes on with.
 */
const columnTemplates = () => import('./import/column-templates.ts');
const payroll = () => import('./reports/payroll.ts');
/**
 * Three ways lead to this module: the id of its modal, the published openPayrollRun, and the owner
 * of a 'payroll run', which awaits the module and then hands it the id of the run.
 */
const payrollRun = () => import('./reports/payroll-run.ts');
const payLiabilities = () => import('./reports/pay-liabilities.ts');
const providerCard = () => import('./reports/provider-card.ts');
const connection = () => import('./reports/connection-settings.ts');
const paycheckForm = () => import('./paychecks/paycheck-form.ts');

/**
 * Pairs the names of the area's views, modals and functions with the loaders of their code, so the
 * strings have to agree with that code. The view 'payroll-import', for one, is mounted and
 * registered under the same name in payroll-import.ts, and the names given to offer are exports of
 * the module that its first argument loads. A function renamed there has to be renamed here. Of
 * the views, payroll and employees carry a group, while payroll-import and employee have none.
 */
export const entry: AreaEntry = {
  views: [
    { view: 'payroll', contentId: 'payrollContent', title: 'Payroll', icon: 'cash', group: 'Payroll', load: payroll },
    {
      view: 'payroll-import',
      contentId: 'payroll-import',
      title: 'Import payroll',
      icon: 'upload',
      load: payrollImport,
    },
    {
      view: 'employees',
      contentId: 'employees',
      title: 'Employees',
      icon: 'people',
      group: 'Payroll',
      load: employees,
    },
    { view: 'employee', contentId: 'employeeDetailView', title: 'Employee', icon: 'people', load: employee },
  ],
  modals: [
    { id: 'employeeModal', load: employeeForm },
    { id: 'emergencyContactModal', load: employeeNotes },
    { id: 'payChangeModal', load: employeeNotes },
    { id: 'writePaycheckModal', load: paycheckForm },
    { id: 'payrollRunModal', load: payrollRun },
    { id: 'payLiabilitiesModal', load: payLiabilities },
  ],
  published: [
    offer(employees, 'exportEmployees', 'filterEmployees', 'loadEmployees', 'toggleInactiveEmployees'),
    offer(
      employee,
      'closeEmployeeDetail',
      'deleteEmergencyContact',
      'deleteEmployeeDocument',
      'downloadEmployeeDocument',
      'editCurrentEmployee',
      'switchEmployee',
      'uploadEmployeeDocument',
      'viewEmployeeDetail',
    ),
    offer(
      employeeForm,
      'closeEmployeeModal',
      'editEmployee',
      'openNewEmployeeModal',
      'populateEmpLinkedUsers',
      'switchEmployeeModalTab',
      'toggleEmployeeStatus',
    ),
    offer(employeeNotes, 'submitEmergencyContact', 'submitPayChange'),
    offer(
      paycheckForm,
      'addPaycheckDeductionRow',
      'closeWritePaycheck',
      'matchPaycheckEmployerFica',
      'openWritePaycheck',
      'prefillPaycheckFromLast',
      'recalcPaycheck',
      'submitPaycheck',
      'suggestPaycheckNumber',
      'togglePaycheckPrintLater',
    ),
    offer(
      payrollImport,
      'confirmPayrollImport',
      'handlePayrollFileDrop',
      'initPayrollImport',
      'loadPayrollHistory',
      'parsePayrollFile',
      'previewPayrollImport',
      'showPayrollFileName',
      'showPayrollHistory',
      'showPayrollStep',
    ),
    offer(
      columnTemplates,
      'buildMappingUI',
      'getCurrentMapping',
      'loadPayrollTemplate',
      'loadPayrollTemplates',
      'populatePayrollTemplateDropdown',
      'savePayrollTemplate',
      'selectPayrollProvider',
    ),
    offer(payroll, 'renderPayrollOverview', 'showPayrollOverview', 'showPayrollReport'),
    offer(payrollRun, 'openPayrollRun'),
    offer(
      payLiabilities,
      'closePayLiabilitiesModal',
      'openPayLiabilitiesModal',
      'recalcPayLiabTotal',
      'submitPayLiabilities',
    ),
    offer(
      providerCard,
      'launchPayrollProvider',
      'loadPayrollHub',
      'loadPayrollQuickReimport',
      'quickReimportPayroll',
      'savePayrollProvider',
      'updatePayrollRunCard',
    ),
    offer(() => import('./reports/misposting.ts'), 'checkPayrollMisposting', 'repairPayrollMisposting'),
    offer(connection, 'connectPayrollProvider', 'loadPayrollConnection'),
  ],
  reports: [
    {
      title: 'Payroll',
      // One module serves both reports of this group, so the key is what tells them apart.
      load: () => import('./reports/payroll-reports.ts'),
      reports: [
        { key: 'payroll-register', title: 'Payroll Register', text: 'Every payroll run with what each employee got' },
        {
          key: 'payroll-summary',
          title: 'Payroll Wage & Tax Summary',
          text: 'What each employee has earned, and what was withheld',
        },
      ],
    },
  ],
  owners: { 'payroll run': async (id) => (await payrollRun()).openPayrollRun(id) },
  settings: [
    {
      section: 'preferences',
      title: 'Payroll provider',
      isOffered: isAtHome,
      onlyWrites: true,
      // Nothing is drawn into the container until the import has resolved. isOffered is handed
      // over as the function and not as its answer, so the question is put when the function is
      // called and not when this entry is read.
      show: async (container) => (await connection()).showPayrollConnection(container),
    },
  ],
  quickActions: [{ label: 'Paycheck', group: 'Payroll', run: async () => (await paycheckForm()).openWritePaycheck() }],
};
