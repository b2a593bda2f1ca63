/*
 * Drives the payroll pages in a real browser against a test server, and checks the results both on
 * the screen and through the API. The tests share one company, one page and one set of books, and
 * build on each other: the staff of the first is paid in the second, and the third voids, prints
 * and imports on top of that. They must therefore run in order and together. The helpers between
 * the tests repeat steps that the second and third need. The last test signs in as another member
 * to see what is hidden from them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany();

/**
 * Waits until the dialog is visible and no longer marked as busy, so that typing does not start
 * while it is still being filled.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
/**
 * The name has to match exactly, or "Save" would also find "Save and New" and "Save and Print".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const amount = (key: string) => page.locator(`tr[data-key="${key}"] input`);

test('the staff is put on file, found and kept up to date', async () => {
  await signIn(books, '/?view=employees');
  await page.getByText('No employees added yet').waitFor();
  await button('Add Employee').last().click();
  await opened('employeeModal');
  await page.getByLabel('First name').fill('Maximiliane');
  await page.getByLabel('Last name').fill('Featherstonehaugh-Cholmondeley');
  await page.getByLabel('Email').fill('maximiliane@harbour-bakery.example');
  await page.getByLabel('Identity number').fill('123-45-6789');
  await screenshot('employee-form');
  await page.getByRole('tab', { name: 'Job and pay' }).click();
  await page.getByLabel('Job title').fill('Master baker');
  await page.locator('#employeeModal [name="department"]').fill('Bakehouse');
  await page.locator('#employeeModal [name="employment_type"]').selectOption('full-time');
  await page.locator('[name="pay_type"]').selectOption('salary');
  await page.locator('#empPayRate').fill('52,000');
  await page.getByRole('tab', { name: 'Emergency contact' }).click();
  await page.locator('[name="contact_name"]').fill('Ernest');
  await button('Save').click();
  await notice('Employee added');
  await page.getByText('$52,000.00/yr').waitFor();

  // These two are added through the API, behind the back of the open page, hence the reload. Being
  // hourly, they can be told from the salaried employee in the next test.
  for (const [first_name, last_name] of [
    ['Ben', 'Okri'],
    ['Cleo', 'Lane'],
  ])
    await books.post('/api/employees', { first_name, last_name, pay_type: 'hourly', pay_rate: 21.5 });
  await page.reload();
  await page.getByText('Cleo Lane').waitFor();
  await screenshot('employees');
  // The text is part of the department "Bakehouse", so the search must look beyond names. Once
  // Cleo is gone one row is left, which the click below needs, as a locator refuses to click when
  // it matches several elements.
  await page.getByLabel(/^Search/).fill('bakeh');
  await page.getByText('Cleo Lane').waitFor({ state: 'detached' });
  await page.locator('.row-link').click();
  await page.getByText('✓ Primary').waitFor();
  await button('Record pay change').click();
  await opened('payChangeModal');
  // A third decimal must survive: the rate is shown as $54,000.125 and comes back from the API as
  // 54000.125, not rounded to cents.
  await page.locator('#pcPayRate').fill('54,000.125');
  await page.locator('#pcReason').fill('Two more years');
  await button('Save').click();
  await notice('Pay change recorded');
  await page.locator('#payHistoryTableBody').getByText('$54,000.125').waitFor();
  // 1536 bytes are 1.5 times 1024, hence the "1.5 KB" expected below.
  await page.locator('#empDocFileInput').setInputFiles({
    name: 'contract.txt',
    mimeType: 'text/plain',
    buffer: Buffer.alloc(1536, 'x'),
  });
  await page.getByText('1.5 KB').waitFor();
  await screenshot('employee');
  const { employees } = (await books.get('/api/employees')).body;
  const employee = employees.find((each: { last_name: string }) => each.last_name.startsWith('Feather'));
  assert.deepEqual([employee.pay_rate, employee.ssn], ['54000.125', '***-**-6789']);
});

test('a paycheck is written, and the next one begins with its amounts', async () => {
  const { accounts } = await openBooks(books.companyId);
  const others = (await books.get('/api/employees')).body.employees.filter(
    ({ pay_type }: any) => pay_type === 'hourly',
  );
  // Two pay dates for each of the two make four waiting checks of 2000 - 200 = 1800. With two
  // paychecks in the year, the year-to-date figure on the second stub differs from its own amount.
  for (const pay_date of ['2026-11-30', '2026-12-31'])
    for (const { id: employee_id } of others) {
      const lines = [{ key: 'federal', amount: 200 }];
      const paycheck = { employee_id, pay_date, gross: 2000, lines, bank_account_id: accounts.Checking };
      assert.equal((await books.post('/api/payroll/paycheck', { ...paycheck, print_later: true })).status, 201);
    }
  await button('Write paycheck').click();
  await opened('writePaycheckModal');
  await page.locator('#pcPayDate').fill('2026-11-30');
  await page.locator('#pcGross').fill('4,333.33');
  await amount('federal').fill('512.40');
  await amount('social_security').fill('268.67');
  await amount('medicare').fill('62.83');
  await button('Add deduction').click();
  // Typed without choosing a field, which works because a new deduction row puts the focus on its
  // name. Tab then leads to the amount.
  await keyboard.type('Health insurance');
  await keyboard.press('Tab');
  await keyboard.type('120');
  await button("Match employer's share").click();
  // 4,333.33 less 512.40 + 268.67 + 62.83 + 120.00 = 963.90 leaves 3,369.43. The employer's
  // matched share is 268.67 + 62.83 = 331.50, which makes a cost of 4,664.83.
  assert.equal(await page.locator('#pcSumNet').innerText(), '$3,369.43');
  assert.equal(await page.locator('#pcSumEmployer').innerText(), '$331.50 / $4,664.83');
  await screenshot('paycheck');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await screenshot('paycheck-phone');
  await page.emulateMedia({ colorScheme: 'light' });
  await page.setViewportSize({ width: 1280, height: 900 });
  await button('Save and New').click();
  await notice('Paycheck for Maximiliane Featherstonehaugh-Cholmondeley saved: $3,369.43');

  // The notice can appear before the form has been emptied. Waiting for a gross of $0.00 keeps the
  // next entries from being wiped by the reset.
  await page.locator('#writePaycheckModal:not([aria-busy]) #pcSumGross', { hasText: '$0.00' }).waitFor();
  await writeAgain();
  await everyStubAgrees();
});

/** Fills the open form with the employee's last amounts, for the print of all checks. */
async function writeAgain() {
  await page.locator('#pcPayDate').fill('2026-12-31');
  await page.getByPlaceholder('Choose employee...').click();
  await keyboard.type('feather');
  await keyboard.press('Enter');
  // The label of the button is itself a check. The third test calls this after voiding the
  // December paycheck, and the offer must then be November's again.
  await button('As on 11/30/2026 ($4,333.33)').click();
  assert.equal(await page.locator('#pcSumNet').innerText(), '$3,369.43');
  await page.locator('#pcPrintLater').check();
  await button('Save').click();
  await page.locator('#writePaycheckModal').waitFor({ state: 'hidden' });
}

/** Each check that waits gets its number once it has come out of the printer with its paystub. */
async function printQueue() {
  await page.evaluate(() => (window as any).openChecksToPrintQueue());
  await button('Print').click();
  // The wait for the popup starts together with the click, since a window that opens before
  // anybody listens would be missed.
  const [paper] = await Promise.all([page.waitForEvent('popup'), button('OK').click()]);
  // Five checks wait: four of the hourly employees and one of Maximiliane, each with two stubs.
  assert.equal(await paper.locator('.paystub').count(), 2 * 5);
  // The event that a browser sends after printing is sent by hand, so that the page goes on to ask
  // whether the checks came out well.
  await paper.evaluate(() => void dispatchEvent(new Event('afterprint')));
  await page.getByText('Did your 5 checks print correctly?').waitFor();
  await button('OK').click();
  await notice('Assigned 5 check numbers and marked as printed.');
  await keyboard.press('Escape');
}

/** The last stub of each employee has what the summary of the year says. */
async function everyStubAgrees() {
  // Reads the checks that still wait, so it is called before printQueue marks them as printed.
  const { checks } = (await books.get('/api/checks/print-queue')).body;
  // The November stubs hold the sums up to their own date, so the last ones alone can agree with
  // the whole year. For the hourly employees that is a gross of $4,000.00 and $400.00 of federal
  // tax.
  const stubs = checks.filter((check: { transaction_date: string }) => check.transaction_date === '2026-12-31');
  const { employees } = (await books.get('/api/payroll/employee-ytd?year=2026')).body;
  const summary = employees.map((paid: any) => [
    paid.employee_name,
    `YTD ${formatMoney(toCents(paid.gross_wages)!)}`,
    `YTD ${formatMoney(toCents(paid.federal_tax)!)}`,
  ]);
  assert.equal(summary.length, 3);
  // The order of the two answers does not matter here, so both lists are sorted the same way
  // before they are compared.
  assert.deepEqual(
    stubs.map((check: any) => [check.payee_name, check.lines[0].memo, check.lines[1].memo]).sort(),
    summary.sort(),
  );
}

test('a wrong paycheck is taken back, a register imported, and the taxes of both are paid with one tick', async () => {
  // The id is noted before the run is voided, so that its status can be asked for afterwards.
  const { id } = (await books.get('/api/payroll/import/history')).body.imports[0];
  await page.goto(page.url().replace(/\?.*/, '?view=payroll'));
  await page.getByText('Owed for payroll').waitFor();
  await screenshot('payroll');
  await page.locator('.row-link').first().click();
  await opened('payrollRunModal');
  await screenshot('payroll-run');
  await button('Void').click();
  await page.getByText(/^Take back the paycheck/).waitFor();
  // The confirmation brings a second button with the same name, and the last one is meant.
  await button('Void').last().click();
  await notice('Payroll run voided');
  assert.equal((await books.get(`/api/payroll/import/${id}`)).body.run.status, 'voided');
  await button('Write paycheck').click();
  await opened('writePaycheckModal');
  await writeAgain();
  // The totals must agree again after one paycheck was voided and written anew, so the voided one
  // may not count in either.
  await everyStubAgrees();
  await printQueue();

  await button('Import payroll').click();
  await button('Gusto').click();
  const names = Array.from({ length: 60 }, (_, index) => `Worker ${index + 1}`);
  // The register has a title above its header and a total below. The "60 employee rows" expected
  // later show that neither is taken for a person. Each row adds up: 1,000 - 100 - 62 - 14.50 - 40
  // = 783.50.
  const register = [
    'Harbour Bakery,,,,,,',
    'Employee,Gross Pay,Federal Tax,Social Security,Medicare,State Tax,Net Pay',
    ...names.map((name) => `${name},"1,000.00",100.00,62.00,14.50,40.00,783.50`),
    'Total,"60,000.00",6000.00,3720.00,870.00,2400.00,"47,010.00"',
  ].join('\n');
  await page
    .locator('#payrollFileInput')
    .setInputFiles({ name: 'register.csv', mimeType: 'text/csv', buffer: Buffer.from(register) });
  await screenshot('payroll-import-file');
  await button('Upload & Detect Columns').click();
  await page.getByText('60 employee rows').waitFor();
  await page.locator('#payrollPaymentDate').fill('2026-12-31');
  await screenshot('payroll-import-columns');
  await button('Preview').click();
  await page.getByText('Journal entry is balanced').waitFor();
  await screenshot('payroll-import-review');
  await button('Post Journal Entries').click();
  await page.locator('#payrollHistory h2').waitFor();
  await screenshot('payroll-history');

  await page.getByRole('link', { name: 'Payroll', exact: true }).first().click();
  await button('Pay liabilities').click();
  await opened('payLiabilitiesModal');
  await page.getByLabel('Pay Federal Payroll Taxes Payable').check();
  await screenshot('payroll-liabilities');
  await button('Record payment').click();
  // The import brings 6,000 + 3,720 + 870 = 10,590. Maximiliane's two paychecks bring 843.90
  // withheld and 331.50 from the employer each, together 2,350.80. The four others bring 200 each,
  // so 800. That makes 13,740.80.
  await notice('Recorded $13740.80 payroll liability payment across 1 account.');
  await page.locator('#payrollOverviewView').getByText('Federal Payroll Taxes Payable').waitFor({ state: 'detached' });
  // Checking has paid two checks of 3,369.43, four of 1,800 and the 13,740.80 of taxes, which is
  // 27,679.66. Wages are 8,666.66 + 8,000 + 60,000. The voided paycheck leaves no trace in these
  // figures, and the imported net pay of 60 times 783.50 is still owed.
  assert.deepEqual(await readBalances(books.companyId), {
    Checking: -27_679.66,
    'Salaries and Wages': 76_666.66,
    'Payroll Taxes': 663,
    'Payroll Deductions Payable': 240,
    'State Payroll Taxes Payable': 2400,
    'Net Payroll Payable': 47_010,
  });

  await page
    .getByRole('row', { name: /Maximiliane.*paid 11/ })
    .locator('.row-link')
    .click();
  await opened('payrollRunModal');
  const [paper] = await Promise.all([page.waitForEvent('popup'), button('Print paycheck').click()]);
  // The November paycheck is printed after the December one was written, yet its stub must show
  // the year up to its own pay date: $4,333.33, not $8,666.66.
  await paper.getByText('YTD $4,333.33').first().waitFor();
  await paper.close();
  await keyboard.press('Escape');
  await button('Payroll register').click();
  await page.locator('#reportDateFrom').fill('2026-01-01');
  await keyboard.press('Enter');
  await page.locator('#reportsContent').getByText('$76,666.66').waitFor();
  await screenshot('payroll-register');
});

test('whoever does not run the payroll finds names and jobs, and no pay', async () => {
  await signIn(await books.addMember('viewer'), '/?view=employees');
  await page.getByText('Master baker').waitFor();
  await screenshot('employees-viewer');
  // Compares the visible headings as a whole, so a pay column that shows up for a viewer fails the
  // test.
  assert.deepEqual(await page.locator('#employees th:visible').allInnerTexts(), [
    'Name',
    'Number',
    'Job title',
    'Department',
    'Status',
    'Actions',
  ]);
  await page.getByRole('link', { name: 'Payroll', exact: true }).first().click();
  await page.getByText('Pay is not for everybody').waitFor();
  // isVisible answers at once without waiting. The line above therefore makes sure that the page
  // has been drawn, or a button that comes late would go unnoticed.
  assert.equal(await button('Write paycheck').isVisible(), false);
});
