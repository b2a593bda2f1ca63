/*
 * Drives the payroll import over HTTP, from an uploaded CSV register to the balances in the books.
 * The tests share one server and one owner, but each opens a company of its own, so balances start
 * empty and no run meets that of another test. The helpers follow the order of the page: parse
 * gives rows and a mapping of columns, preview works out pay from both, and confirmation turns the
 * answer of a preview into the body that posts it. Expected sums are written out by hand, so a
 * changed rule for signs, totals or columns shows as a wrong figure.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import type { ParsedRegister, RegisterPreview } from '../../common/payroll-import.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Sends the lines as a file upload. The name matters as well as the content, since a register
 * called .xlsx is refused whatever it holds.
 */
async function parse(books: CompanySession, lines: readonly string[], name = 'register.csv') {
  const form = new FormData();
  form.append('file', new Blob([lines.join('\r\n')]), name);
  return books.post('/api/payroll/import/parse', form);
}

/**
 * Parses first, because preview takes rows and not a file. Entries in mapping win over the
 * detected ones, and an empty heading takes a detected column away.
 */
async function preview(books: CompanySession, lines: readonly string[], mapping: object = {}) {
  const parsed = (await parse(books, lines)).body as ParsedRegister;
  return books.post('/api/payroll/import/preview', {
    rows: parsed.allRows,
    columnMapping: { ...parsed.autoMapping, ...mapping },
    paymentDate: '2026-03-13',
  });
}

/**
 * Carries over only what the page would send back. Since more is spread last, a summary given
 * there replaces the real one as a whole.
 */
const confirmation = ({ summary, employeeSummaries }: RegisterPreview, more: object = {}) => ({
  summary,
  employeeSummaries,
  sourceProvider: 'gusto',
  paymentDate: '2026-03-13',
  ...more,
});

/** Two people on three rows, with all that real registers have around them. */
const register = [
  'Harbour Ltd,,,,,,,,',
  'Payroll Register,"March 1, 2026 - March 14, 2026",,,,,,,',
  ',,,,,,,,',
  'Employee Name,Department,Gross Pay,Federal Withholding,Social Security,Medicare,State Tax,401(k),Net Pay',
  'Kitchen,,,,,,,,',
  '"Berg, Anna",Kitchen,"1,200.00",(120.00),74.40,17.40,50.00,60.00,845.20',
  '"Berg, Anna",Kitchen,$100.00,10.00-,6.20,1.45,-,,65.00',
  ',,"1,300.00",,80.60,18.85,50.00,60.00,910.20',
  'Yard,,,,,,,,',
  'Carl Abt,Yard,800.00,-80.00,49.60,11.60,30.00,,628.80',
  'Total Yard,,800.00,,,,,,628.80',
  'Report Totals,,"2,100.00",-210.00,130.20,30.45,80.00,60.00,"1,539.00"',
];

test('a register becomes one entry and a line for each employee, never for a total', async () => {
  const books = await owner.createCompany();
  const { id: anna } = (await books.post('/api/employees', { first_name: 'Anna', last_name: 'Berg' })).body;
  // "Department" is missing from the mapping below, as it serves no field. The headings are found
  // in row 4, under the letterhead and an empty line.
  const parsed = (await parse(books, register)).body as ParsedRegister;
  assert.deepEqual(parsed.autoMapping, {
    employee_name: 'Employee Name',
    gross_wages: 'Gross Pay',
    federal_tax: 'Federal Withholding',
    social_security: 'Social Security',
    medicare: 'Medicare',
    state_tax: 'State Tax',
    retirement: '401(k)',
    net_pay: 'Net Pay',
  });
  // Federal tax is written below 0 for both people, so its sign is turned: 130 for Anna and 80 for
  // Carl make 210. Anna's two rows come to 1,300 gross, and with Carl's 800 to 2,100.
  const answer = (await preview(books, register)).body as RegisterPreview;
  const { employeeCount, totalGrossWages, totalNetPay, totalDebits, totalCredits, isBalanced } = answer.summary;
  assert.deepEqual(
    [employeeCount, totalGrossWages, totalNetPay, totalDebits, totalCredits, isBalanced, answer.problems],
    [2, 2100, 1539, 2100, 2100, true, []],
  );
  // Both the sum without a name and the deductions without a column are told.
  assert.match(answer.notes.join(' '), /missing between gross and net pay: \$50\.35.*Row 8/);
  // The preview has worked out a whole entry by now, but must not have stored any of it.
  assert.deepEqual(await readBalances(books.companyId), {});

  // The false gross of 1 must have no effect, since the run is added up from employeeSummaries.
  // The message further down still tells $2,100.00.
  const body = confirmation(answer, { request_key: 'import-of-march', summary: { totalGrossWages: 1 } });
  // Both requests are under way at once with the same key. Equal answers, and balances that hold
  // the wages a single time, show that only one run was posted.
  const posted = await Promise.all([
    books.post('/api/payroll/import/confirm', body),
    books.post('/api/payroll/import/confirm', body),
  ]);
  assert.deepEqual(posted[0]!.body, posted[1]!.body);
  assert.equal(posted[0]!.body.message, 'Payroll posted for 2 employees, $2,100.00 gross');
  // The federal office is owed 210.00 income tax, 130.20 social security and 30.45 Medicare,
  // together 370.65. The deductions are 60.00 for retirement and the 50.35 that Anna's net pay
  // lacks. All four debts come to the 2,100 of wages.
  const expected = {
    'Salaries and Wages': 2100,
    'Federal Payroll Taxes Payable': 370.65,
    'State Payroll Taxes Payable': 80,
    'Payroll Deductions Payable': 110.35,
    'Net Payroll Payable': 1539,
  };
  assert.deepEqual(await readBalances(books.companyId), expected);
  const entry = (await books.get(`/api/transactions/${posted[0]!.body.transaction_id}`)).body;
  // Debit less credit gives each line one signed figure, and both lists are sorted, so the stored
  // entry may keep its lines in another order than the preview.
  const journal = answer.journalEntries.map((line) => [line.account, line.description, line.debit - line.credit]);
  const stored = entry.entries.map((line: any) => [line.account_name, line.memo, line.debit - line.credit]);
  assert.deepEqual(stored.toSorted(), journal.toSorted());

  // "Berg, Anna" of the register has to meet the employee Anna Berg, who was entered beforehand.
  // Carl has no such record and is still counted, with null for his id. Anna's two rows are one
  // run.
  const { employees } = (await books.get('/api/payroll/employee-ytd?year=2026')).body;
  assert.deepEqual(
    employees.map((each: any) => [each.employee_name, each.employee_id, each.gross_wages, each.run_count]),
    [
      ['Anna Berg', anna, '1300.00', 1],
      ['Carl Abt', null, '800.00', 1],
    ],
  );
  // A new request key does not get the same payroll in twice: the preview points to the earlier
  // run, and confirming answers 409 with its id. Once that run is void, the very same body goes
  // through, so a refusal must not use up its key.
  const again = (await preview(books, register)).body as RegisterPreview;
  assert.equal(again.sameRun!.id, posted[0]!.body.id);
  const second = confirmation(again, { request_key: 'import-once-more' });
  const refused = await books.post('/api/payroll/import/confirm', second);
  assert.deepEqual([refused.status, refused.body.sameRun.id], [409, posted[0]!.body.id]);
  await books.post(`/api/payroll/import/${posted[0]!.body.id}/void`);
  assert.equal((await books.post('/api/payroll/import/confirm', second)).status, 200);
  assert.deepEqual(await readBalances(books.companyId), expected);
});

test('a tax is found beside the wages that it is worked out from, and its sum of the year', async () => {
  const books = await owner.createCompany();
  // The headings that must not be taken stand before the right ones, so picking the first that
  // mentions a tax would fail. All cells below them but the name look like amounts, which leaves
  // the wording to decide.
  const names = ['Last Name, First Name', 'YTD Federal Tax', 'Medicare Wages', 'Medicare', 'Federal Tax', 'Gross Pay'];
  const row = '"Berg, Anna",9000,1000,14.50,120,1000';
  // Each heading is quoted because the first one contains a comma and would otherwise become two
  // columns.
  const { autoMapping } = (await parse(books, [names.map((name) => `"${name}"`).join(), row])).body as ParsedRegister;
  assert.deepEqual(autoMapping, {
    employee_name: 'Last Name, First Name',
    gross_wages: 'Gross Pay',
    medicare: 'Medicare',
    federal_tax: 'Federal Tax',
  });
});

test('what the employer pays on top is the sum of its columns, unless one of them is their total', async () => {
  const books = await owner.createCompany();
  const head =
    'Employee,Gross Pay,Medicare,Employer Medicare,SS - Employer,FUTA,Employer Taxable Wages,Employer 401(k) Match';
  const row = 'Anna Berg,1000,14.50,14.50,62,6,1000,30';
  // Returns the total with the one note about employer taxes, or with an empty string where there
  // is none.
  const taxesOf = async (lines: string[], mapping = {}) => {
    const { summary, notes } = (await preview(books, lines, mapping)).body as RegisterPreview;
    return [summary.totalEmployerTaxes, notes.filter((note) => note.startsWith('Employer taxes')).join()];
  };
  const sum = 'Employer taxes are the sum of Employer Medicare, SS - Employer, FUTA.';
  // 14.50, 62 and 6 make 82.50. The taxable wages are only a base, and the 401(k) match is no tax,
  // so neither is added.
  assert.deepEqual(await taxesOf([head, row]), [82.5, sum]);
  // The total column stands alone. Adding it to the three taxes would give 165, and without a sum
  // there is no note about one.
  assert.deepEqual(await taxesOf([`${head},Total Employer Taxes`, `${row},82.50`]), [82.5, '']);
  // An empty heading is how the page says that a field is skipped. It must switch off the detected
  // columns, not fall back to them.
  const skipped = await taxesOf([head, row], { employer_taxes: '' });
  assert.deepEqual(skipped, [
    0,
    'Employer taxes have no column, so the books will miss that part of what the staff costs.',
  ]);
});

test('taxes with one column for all offices are no other deductions', async () => {
  const books = await owner.createCompany();
  const columns = 'Name,Gross pay,Pretax deductions,Employee taxes,Net pay,Employer taxes';
  const row = 'Anna Berg,1000,50,150,800,80';
  // 1,000 less 50 and 150 leaves exactly the net pay of 800, so nothing is missing that would
  // count as further deductions.
  const { summary, notes } = (await preview(books, [columns, row])).body as RegisterPreview;
  assert.deepEqual([summary.totalEmployeeTaxes, summary.totalBenefitDeductions], [150, 50]);
  assert.match(notes.join(), /one column/);
  // With a column for each tax, the joint one must stay out of the mapping, or the 150 would be
  // withheld twice.
  const split = [`${columns},Federal Tax,State Tax`, `${row},110,40`];
  const { autoMapping } = (await parse(books, split)).body as ParsedRegister;
  assert.deepEqual([autoMapping.federal_tax, autoMapping.state_tax], ['Federal Tax', 'State Tax']);
});

test('sums count for nobody, also where they carry a name', async () => {
  const books = await owner.createCompany();
  const head = 'Employee Name,Kind,Gross Pay,Federal Tax,Net Pay';
  // Each case holds the rows, the number of people and their gross. Anna's "Total" equals her two
  // rows and is left out, but Carl's 500 matches no sum so far and is his pay. Harbour Ltd repeats
  // all amounts of three people. Dora earns just what Anna and Carl do together, yet with only two
  // people above her she counts; "3 Employees" is known by its words.
  const cases: [string[], number, number][] = [
    [
      ['Anna,Regular,1000,100,900', 'Anna,Overtime,200,20,180', 'Anna,Total,1200,120,1080', 'Carl,Total,500,50,450'],
      2,
      1700,
    ],
    [['Anna,,1000,100,900', 'Carl,,700,70,630', 'Dora,,300,20,280', 'Harbour Ltd,,2000,190,1810'], 3, 2000],
    [['Anna,,1000,100,900', 'Carl,,1000,100,900', 'Dora,,2000,200,1800', '3 Employees,,4000,400,3600'], 3, 4000],
  ];
  for (const [lines, people, gross] of cases) {
    const { summary } = (await preview(books, [head, ...lines])).body as RegisterPreview;
    assert.deepEqual([summary.employeeCount, summary.totalGrossWages], [people, gross], lines.at(-1));
  }
});

test('a payroll that is taken back, and a tax that somebody gets back, count the way the register means them', async () => {
  const books = await owner.createCompany();
  const head = 'Employee Name,Gross Pay,Federal Tax,Net Pay';
  // Signs are judged by most people. In the reversal tax and gross are both below 0, so nothing
  // turns, and 50 a head is left as other deductions. In the last case only Carl's tax runs
  // against his gross, one against two, so his 300 stays a refund: 100 - 300 + 50 = -150.
  const cases: [string[], number, number, number][] = [
    // A reversal, whose other deductions have no column.
    [['Anna,-1000,-100,-850', 'Carl,-500,-50,-450'], -1500, -150, -1300],
    // With what is withheld written as amounts below 0.
    [['Anna,1000,-100,900', 'Carl,500,-50,450'], 1500, 150, 1350],
    [['Anna,1000,100,900', 'Carl,500,-300,800', 'Dora,500,50,450'], 2000, -150, 2150],
  ];
  for (const [lines, gross, taxes, net] of cases) {
    const { summary, problems } = (await preview(books, [head, ...lines])).body as RegisterPreview;
    const { totalGrossWages, totalEmployeeTaxes, totalNetPay } = summary;
    assert.deepEqual([totalGrossWages, totalEmployeeTaxes, totalNetPay, problems], [gross, taxes, net, []]);
  }
  // Amounts below 0 must also survive the way through the page and into the books, where they
  // lower wages and debts.
  const reversal = (await preview(books, [head, ...cases[0]![0]])).body as RegisterPreview;
  assert.equal((await books.post('/api/payroll/import/confirm', confirmation(reversal))).status, 200);
  const balances = await readBalances(books.companyId);
  assert.deepEqual([balances['Salaries and Wages'], balances['Net Payroll Payable']], [-1500, -1300]);
});

test('what does not add up or cannot be read is named, and never posted', async () => {
  const books = await owner.createCompany();
  const head = 'First Name,Last Name,Gross,Federal Tax,Other Deductions,Net,Employer Taxes';
  // Other deductions have a column here, so the gap of 5.00 in Carl's pay can't be put down to
  // them and becomes a problem. The employer's 8 plays no part in net pay.
  const unbalanced = (await preview(books, [head, 'Anna,Berg,100,10,0,90,8', 'Carl,Abt,100,10,5,90,8'])).body;
  assert.deepEqual(
    [unbalanced.summary.isBalanced, unbalanced.problems],
    [false, ['Carl Abt: gross pay of $100.00 less $15.00 leaves $85.00, but net pay is $90.00']],
  );
  // Confirming checks the pay anew, so a page that ignores the problems of the preview gets the
  // same sentence as a refusal.
  await expectRefusal(books.post('/api/payroll/import/confirm', confirmation(unbalanced)), 400, /^Carl Abt: gross pay/);
  // The mapping is given by hand, since a column with "1OO.00" in it, written with letters, would
  // not be detected as one of amounts.
  const columns = { employee_name: 'Name', gross_wages: 'Gross', net_pay: 'Net' };
  const cases: [string[], RegExp][] = [
    [['Name,Gross,Net', 'Anna,1OO.00,90'], /^Row 2 \(Anna\): "1OO.00" in "Gross" is not an amount$/],
    [['Name,Gross,Net', 'Anna,100,90', ',70,60'], /^Row 3 has amounts but no employee/],
  ];
  for (const [lines, sentence] of cases) await expectRefusal(preview(books, lines, columns), 400, sentence);
  // Net pay above what the wages leave is shown and not refused at this stage, with a note on the
  // likely cause.
  const tooMuch = (await preview(books, ['Name,Gross,Net', 'Anna,100,110'], columns)).body;
  assert.match(tooMuch.problems[0], /^Anna: .* but net pay is \$110\.00$/);
  assert.match(tooMuch.notes.join(), /expenses were paid back/);
  await expectRefusal(parse(books, ['Hello'], 'a.csv'), 400, /No employees were found/);
  // The content is the good register from above; only the ending of its name differs.
  await expectRefusal(parse(books, register, 'register.xlsx'), 400, 'Please upload a CSV file');
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('templates are the company’s own, beside those that come with the program', async () => {
  // Both companies belong to the same owner, so what keeps them apart is the company and not the
  // user.
  const [books, stranger] = [await owner.createCompany(), await owner.createCompany()];
  const path = '/api/payroll/import/templates';
  const saved = { templateName: 'ADP weekly', providerName: 'adp', columnMapping: { gross_wages: 'Gross' } };
  const { template } = (await books.post(path, saved)).body;
  const listed = (await books.get(path)).body.templates;
  assert.deepEqual(
    listed.map((each: any) => [each.is_default, each.column_mapping.gross_wages]),
    [
      [true, 'Gross Wages'],
      [false, 'Gross'],
    ],
  );
  const refusal = 'Template not found or cannot delete default templates';
  // A template that comes with the program and one of another company get the same answer, which
  // does not tell whether the id exists.
  await expectRefusal(books.delete(`${path}/${listed[0].id}`), 404, refusal);
  await expectRefusal(stranger.delete(`${path}/${template.id}`), 404, refusal);
  assert.equal((await stranger.get(path)).body.templates.length, 1);
  assert.equal((await books.delete(`${path}/${template.id}`)).status, 200);
  await books.patch('/api/payroll/provider', { provider: 'gusto' });
  assert.equal((await books.get('/api/payroll/provider')).body.provider, 'gusto');
  // An empty choice clears the provider, and it comes back as null, not as an empty string.
  assert.equal((await books.patch('/api/payroll/provider', { provider: '' })).body.provider, null);
});
