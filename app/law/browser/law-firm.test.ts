// A firm's day on screen: a conflict check and a matter, its retainer and hours, an invoice paid from trust, and the proof.
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

/**
 * Everything from here to the browser is set up before the test starts. It goes through requests
 * because the test is about the screens of law firms, not about those for accounts, customers and
 * vendors.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Hale & Partners');
for (const [accountName, accountType] of [
  ['IOLTA', 'Bank'],
  ['Operating', 'Bank'],
])
  await books.post('/api/accounts', { accountName, accountType, isBankAccount: true });
/**
 * This related party is the one hit that the conflict check finds further down when it looks for
 * 'grey'.
 */
const related = [{ name: 'Grey Holdings', relationship: 'Owner' }];
await books.post('/api/customers', { customerName: 'Ann Smith', coi_related_parties: related });
const court = (await books.post('/api/vendors', { vendorName: 'County Court' })).body.id;
const expense = { accountName: 'Filing Fees', accountType: 'Expense' };
const fees = (await books.post('/api/accounts', expense)).body.id;
const browser = await openBrowser();

// One long test, because each step needs what the former left behind: the matter carries the hours
// and the cost, these make the invoice, the deposit pays it, and the reconciliation proves the
// balance that remains.
test('from the conflict check to the three-way reconciliation', async () => {
  await browser.signIn(books, '/?view=law-firm');
  const { page } = browser;
  const dialog = page.getByRole('dialog');
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  // Some pickers are a select with its visible control right after it, others have an input within
  // the same field. The locator takes whichever comes first, types part of the name and lets Enter
  // choose the match.
  const choose = async (id: string, text: string) => {
    await page
      .locator(`#${id}`)
      .locator('xpath=following-sibling::*[1]')
      .or(page.locator(`.field:has(#${id}) input`))
      .first()
      .click();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };

  await page.getByText('No matters yet').waitFor();
  await page.getByRole('button', { name: 'New Matter' }).first().click();
  await page.locator('#lfCoiQuery').fill('grey');
  await page.keyboard.press('Enter');
  await page.getByText('1 potential hit').waitFor();
  await press('No conflict — clear & continue');
  await choose('lfNmCustomer', 'Ann');
  await page.locator('#lfNmName').fill('Lease with Grey Holdings');
  // The matter's own rate of 250 is what the ten hours are billed at later.
  await page.locator('#lfNmRateOverride').fill('250');
  await press('Create Matter');
  await page.getByRole('heading', { name: 'Lease with Grey Holdings' }).waitFor();

  await page.getByRole('button', { name: 'Add time' }).click();
  await page.locator('#lfTimeHours').fill('10');
  await press('Save Time');
  await page.getByText('Unbilled time (10 h)').waitFor();
  // The page doesn't give the matter's id and number in a handy form, so they are read by request:
  // the id finds the invoice, the number labels the matter in the deposit dialog.
  const [matter] = (await books.get('/api/matters')).body;
  const items = [{ description: 'Filing fee', quantity: 1, unit_price: 80, account_id: fees }];
  // The dialog for costs only tags bills that exist, so the bill of 80 is entered first.
  await books.post('/api/bills', { vendor_id: court, bill_date: '2027-01-02', items });
  await page.getByRole('button', { name: 'Add cost' }).click();
  await choose('lfTcBill', 'Court');
  await press('Tag Cost');
  await page.getByRole('cell', { name: 'County Court' }).waitFor();
  await page.getByRole('button', { name: 'Bill unbilled work' }).click();
  await press('Create draft');
  // Ten hours at 250.00 are 2,500.00. The filing fee was tagged with the type that the dialog
  // starts with, a hard cost, and adds its 80.00 without a markup.
  await browser.notice('(2 lines, $2,580.00)');
  const [invoice] = (await books.get(`/api/matters/${matter.id}`)).body.invoices;
  // Billing made a draft only. It is sent before the trust account pays it.
  await books.post(`/api/invoices/${invoice.id}/send`, {});

  await page.getByRole('link', { name: 'Law Firm' }).first().click();
  await page.getByRole('cell', { name: 'Lease with Grey Holdings', exact: true }).waitFor();
  await page.getByRole('tab', { name: 'Trust Account' }).click();
  await page.getByRole('button', { name: 'Set up a trust account' }).click();
  await choose('lfTsAccount', 'IOLTA');
  await page.locator('#lfTsState').fill('ny');
  await press('Flag as Trust Account');
  await page.getByText('No client funds yet').waitFor();
  await page.getByRole('button', { name: 'Deposit', exact: true }).click();
  await choose('lfDepCustomer', 'Ann');
  await page.locator('#lfDepMatter').selectOption({ label: `${matter.matter_number} — Lease with Grey Holdings` });
  // The amount is typed with a separator, as a person would, and the notice must still say
  // 5,000.00.
  await page.locator('#lfDepAmount').fill('5,000');
  await press('Record Deposit');
  await browser.notice('client now holds $5,000.00 in trust');
  await page.getByRole('button', { name: 'Pay invoice' }).click();
  await choose('lfDdCustomer', 'Ann');
  // The invoice is chosen by its id, which is the option's value, so the test doesn't depend on
  // the wording of the label.
  await page.locator('#lfDdInvoice').selectOption(String(invoice.id));
  await choose('lfDdOperating', 'Operating');
  await press('Transfer & Apply Payment');
  // Another dialog follows the transfer; it is turned down so that the ledger can be reached.
  await press('Not now');
  await page.getByRole('button', { name: 'Ledger of Ann Smith' }).click();
  await page.getByRole('cell', { name: 'Transfer to operating' }).waitFor();

  await page.getByRole('tab', { name: 'Three-Way Rec' }).click();
  await page.getByText('Enter statement').waitFor();
  // The bank's statement still shows the whole deposit, and the transfer of 2,580 is on its way.
  // 5,000 less 2,580 leaves 2,420, which is also what the books and the client's ledger hold after
  // a deposit of 5,000 and a payment of 2,580. That makes the three sides agree.
  await page.locator('#lfRecStmt').fill('5,000');
  await page.locator('#lfRecChk').fill('2580');
  await page.getByText('BALANCED', { exact: false }).waitFor();
  await page.getByRole('button', { name: 'Save reconciliation' }).click();
  await browser.notice('BALANCED and saved');
  // The pattern matches the start of the button's name only. The next line confirms in the dialog
  // that it opens.
  await page.getByRole('button', { name: /^Sign off/ }).click();
  await press('Sign off');
  await browser.notice('Signed off');

  await page.getByRole('tab', { name: 'Reports' }).click();
  await page.getByRole('button', { name: 'Run trust ledger by client' }).click();
  await page.getByText('✓ Reconciles').waitFor();
  await page.getByRole('tab', { name: 'Billing Rates' }).click();
  // The user is taken by position, so the test needn't know the name that the registration gave.
  await page.locator('#lfBrUser').selectOption({ index: 1 });
  await page.locator('#lfBrRate').fill('350');
  await page.getByRole('button', { name: 'Add rate' }).click();
  await page.getByRole('cell', { name: '350.00' }).waitFor();
});
