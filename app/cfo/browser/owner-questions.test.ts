/*
 * Walks an owner through five tabs of the CFO center in a browser: covenants, profitability, risk,
 * scenarios and tax. The books are filled once over the API before the first test, and the figures
 * the tests wait for come from those entries, so a changed amount or date up there can break
 * several tests. The tests share one page and one sign-in, which the first of them makes; the
 * others only switch tabs and need to run in the order written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { type Answer, startTestServer } from '../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, notice } = await openBrowser();
const books = await owner.createCompany('Quarry Road Builders');
const today = todayLocal();

/**
 * Stops the run with the answer's body as the message when an entry is refused, so that a failed
 * setup isn't mistaken for a wrong screen later.
 */
const create = async (path: string, body: object): Promise<any> => {
  const answer: Answer = await books.post(path, body);
  assert.ok(answer.status < 300, JSON.stringify(answer.body));
  return answer.body;
};

/** A builder whose bank finances the excavator, and whose school costs more than it pays. */
const accounts: { id: number; account_type: string }[] = (await books.get('/api/accounts')).body;
/**
 * Takes the first account of the type. The list was read before the loan account was added, so the
 * loan is known by its own id below.
 */
const account = (type: string) => accounts.find((each) => each.account_type === type)!.id;
const loan = (await create('/api/accounts', { accountName: 'Savings bank, excavator', accountType: 'Loan' })).id;
/**
 * Books one amount on two lines, which keeps the entry balanced: debit comes first, credit second.
 * The header can add fields or replace the date.
 */
const book = (date: string, debit: number, credit: number, amount: number, header: object = {}) =>
  create('/api/transactions', {
    ...{ transaction_date: date, ...header },
    lines: [
      { account_id: debit, debit: amount },
      { account_id: credit, credit: amount },
    ],
  });
await book(addMonths(today, -11), account('Bank'), loan, 60_000);
// Debiting the loan pays it back. These 10,000 are what the covenant's earnings are divided by.
await book(addMonths(today, -2), loan, account('Bank'), 10_000);
const school = (await create('/api/customers', { customer_name: 'School of the Valley' })).id;
const hotel = (await create('/api/customers', { customer_name: 'Harbour Hotel' })).id;
/**
 * The due date hangs on today, not on the invoice date, so both invoices are still open while the
 * tests run.
 */
const invoice = (customer_id: number, date: string, unit_price: number) =>
  create('/api/invoices', { customer_id, invoice_date: date, due_date: addDays(today, 24), items: [{ unit_price }] });
await invoice(school, addDays(today, -6), 8000);
await invoice(hotel, addDays(today, -6), 24_000);
// Tagged to the school, which then brings 8,000 and costs 11,000: a contribution of −3,000.
await book(addDays(today, -5), account('Expense'), account('Bank'), 11_000, {
  ...{ description: 'Masons for the gym', entity_type: 'customer', entity_id: school },
});
const vendor_id = (await create('/api/vendors', { vendor_name: 'Sawmill' })).id;
// Same vendor, same amount, six days apart and nearly the same number, for the risk tab to flag.
// Together they also add 6,000 to the expenses.
for (const [bill_number, days] of [
  ['A-7', 20],
  ['A-7B', 14],
] as const)
  await create('/api/bills', {
    ...{ vendor_id, bill_number, bill_date: addDays(today, -days), due_date: addDays(today, 30) },
    items: [{ account_id: account('Expense'), quantity: 1, unit_price: 3000 }],
  });

// Earned long ago, so that the covenant measures none of it.
const taxYear = Number(today.slice(0, 4)) - 2;
// February lies before the 31 March that the tax test asks about, and two years back both that
// date and the following January are past on whatever day the tests run.
await book(`${taxYear}-02-10`, account('Bank'), account('Income'), 40_000);

/**
 * Works only while the CFO center is open, which the first test sees to.
 */
const showTab = (tab: string) => page.locator(`#cfoTab-${tab}`).click();

test('a covenant entered from the agreement is near its limit, and the sidebar counts it', async () => {
  await signIn(books, '/?view=cfo-center&tab=covenants');
  await page.getByRole('button', { name: 'Add your first covenant' }).click();
  // The fields are filled only once the dialog has stopped being busy.
  await page.locator('#cfoCovenantModal:not([aria-busy])').waitFor();
  await page.fill('#covLender', 'Savings bank');
  // Earned before interest 15,000, repaid 10,000.
  await page.fill('#covThreshold', '1.4');
  await page.locator('#cfoCovenantModal').getByRole('button', { name: 'Save' }).click();
  await notice('Covenant added');
  const card = page.locator('.covenant');
  // Invoices of 32,000 less 11,000 for the masons and 6,000 of bills leave 15,000; divided by the
  // 10,000 repaid that is 1.50, just above the limit of 1.4.
  await card.getByText('1.50×').waitFor();
  await card.getByText('Near limit').waitFor();
  await card.getByRole('button', { name: /^Record a test/ }).click();
  await page.locator('#cfoCovenantTest').getByRole('button', { name: 'Save' }).click();
  await notice('Test recorded: near limit');
});

test('a customer who costs more than they bring in stands out, down to the entries', async () => {
  await showTab('profitability');
  // The tab opens on the year to date, which in the first days of January would miss entries made
  // five or six days ago.
  await page.locator('#cfoProfitPreset').selectOption('last_12');
  await page.getByRole('group', { name: 'Break down by' }).getByRole('button', { name: 'Customer' }).click();
  await page.locator('.profit-bar', { hasText: 'School of the Valley' }).click();
  await page.locator('#cfoProfitBody .drill', { hasText: '11,000' }).first().click();
  await page.locator('.drill-panel').getByText('Masons for the gym').waitFor();
  await page.getByText('Ties to the income statement').waitFor();
});

test('a bill entered twice is flagged, and stays away once somebody has said why', async () => {
  await showTab('risk');
  // Matched by its beginning, so the test doesn't depend on the rest of the value.
  const flag = page.locator('.risk-flag[data-flag^="dup_bill"]');
  await flag.getByRole('button', { name: /^Dismiss/ }).click();
  await flag.locator('textarea').fill('Two deliveries');
  await flag.getByRole('button', { name: 'Dismiss flag' }).click();
  await notice('Flag dismissed');
  // Checks again from the top: the flag must come back as dismissed, together with the reason
  // given.
  await page.getByRole('button', { name: 'Refresh' }).last().click();
  await page.getByRole('button', { name: 'Show 1 dismissed flag' }).click();
  await page.getByText('“Two deliveries”').waitFor();
});

test('a hire and a lost customer name the week in which cash is lowest, and are compared later', async () => {
  await showTab('scenarios');
  await page.getByRole('button', { name: 'Create the 13-week forecast' }).click();
  await notice('13-week cash forecast created');
  await page.getByRole('button', { name: 'Hire someone' }).click();
  const hire = page.locator('[data-change]').first();
  await hire.getByText('Add the monthly cost per person to include this change.').waitFor();
  await hire.getByLabel('Cost per person a month').fill('5,200');
  // Accepts 10,000 to 19,999, so two months' pay (10,400) passes as well as three (15,600).
  await hire.getByText(/Cash −\$1\d,\d{3}/).waitFor();
  await page.getByRole('group', { name: 'Add a change' }).getByRole('button', { name: 'Lose a customer' }).click();
  // The second change has no customer yet, so saving has to be refused with a notice that names
  // it.
  await page.locator('#cfsSave').click();
  await notice('Fill in which customer for "Lose a customer", or remove that change');
  await page.locator('[data-change] select').selectOption({ label: 'School of the Valley' });
  // Leaves out results marked as outdated, so reading them waits for the new calculation.
  const results = page.locator('#cfsResults:not(.is-outdated)');
  await page
    .locator('[data-effect]')
    .last()
    .getByText(/Cash −\$8,000/)
    .waitFor();
  // Reads the text once without retrying, which is why the effect of the last change is awaited
  // first. The pattern has to span line breaks between label and week.
  assert.match(await results.locator('.figures').innerText(), /Lowest cash[\s\S]+Week 3, from/);
  await page.fill('#cfsName', 'A mason, no school');
  await page.locator('#cfsSave').click();
  await notice('Scenario created');
  await page.locator('#cfsSaveState', { hasText: 'All changes saved' }).waitFor();
  await page.getByLabel('Compare A mason, no school').check();
  await page.getByRole('button', { name: 'Compare (1)' }).click();
  await page.locator('#cfsMain').getByText('Side by side').waitFor();
  await page.locator('#cfsMain td', { hasText: 'A mason, no school' }).waitFor();
});

test('the tax tab says what to pay by when', async () => {
  await showTab('tax-reserve');
  await page.fill('#cfoTaxDate', `${taxYear}-03-31`);
  await page.press('#cfoTaxDate', 'Tab');
  // The day is left open, since a fifteenth on a weekend moves to a later working day.
  await page.getByText(/Pay \$[\d,]+\.\d\d by 04\/1\d/).waitFor();
  await page.fill('#cfoTaxDate', `${taxYear + 1}-01-05`);
  await page.press('#cfoTaxDate', 'Tab');
  await page.getByText(/\$8,640\.00 of last year’s tax is still open, and is due by 01\/1\d/).waitFor();
  await page.fill('#cfoTaxDate', `${taxYear}-03-31`);
  await page.press('#cfoTaxDate', 'Tab');
  await page.getByText(/Pay \$[\d,]+\.\d\d by 04\/1\d/).waitFor();
  await page.locator('#cfoTaxEntity').selectOption('c_corp');
  // A quarter of these 12,000 is the 3,000 awaited after saving.
  await page.fill('#cfoTaxPrior', '12,000');
  await page.getByRole('button', { name: 'Save settings' }).click();
  await page.getByText(/Pay \$3,000\.00 by 04\/1\d/).waitFor();
  await page.getByText('21% of $40,000.00').waitFor();
});
