// A preschool's first month on screen: two siblings, one with a subsidy, a late pickup, and the invoices of the month.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Little Oaks', { industry: 'Montessori school' });
// The form for a child picks its family and its agency among the customers, so both must exist
// beforehand.
for (const customerName of ['Smith Family', 'County Childcare Fund'])
  await books.post('/api/customers', { customerName });
// Shows up below as $110 off the $1,100 of one of the two children.
await books.put('/api/preschool/settings', { sibling_discount_percent: 10 });
const browser = await openBrowser();

test('from the first classroom to the posted month', async () => {
  await browser.signIn(books);
  const { page } = browser;
  const dialog = page.getByRole('dialog');
  // Looks inside the open dialog and takes the exact name, so that a button of the page behind it
  // cannot be pressed instead.
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  const choose = async (label: string, text: string) => {
    await dialog.getByRole('combobox', { name: label }).click();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };

  await page.getByRole('link', { name: 'Preschool & Childcare' }).first().click();
  await page.getByRole('button', { name: 'Classroom' }).click();
  await page.locator('#psRmName').fill('Butterflies');
  await page.locator('#psRmCap').fill('12');
  await press('Save');
  // Waiting for the new row makes sure the room is saved and listed before the plan is begun.
  await page.getByRole('cell', { name: 'Butterflies' }).waitFor();
  await page.getByRole('tab', { name: 'Rooms & Plans' }).click();
  await page.getByRole('button', { name: 'Plan', exact: true }).click();
  await page.locator('#psPlName').fill('Full day');
  await page.locator('#psPlAmt').fill('1,100');
  await press('Save');
  await page.getByRole('cell', { name: '1,100.00' }).waitFor();

  await page.getByRole('tab', { name: 'Children' }).click();
  await page.getByText('No children here').waitFor();
  for (const [name, subsidy] of [
    ['Emma', ''],
    ['Liam', '300'],
  ]) {
    await page.locator('#psEnroll').click();
    await page.locator('#psCdFirst').fill(name!);
    await page.locator('#psCdLast').fill('Smith');
    await choose('Family', 'Smith');
    // Options count from 0, so this takes the second one. The plan made above is the only one the
    // test creates, and the same goes for the room.
    await page.locator('#psCdPlan').selectOption({ index: 1 });
    await page.locator('#psCdRoom').selectOption({ index: 1 });
    if (subsidy) await choose('Subsidy agency', 'County');
    await page.locator('#psCdSubsidy').fill(subsidy!);
    await press('Add Child');
    // The notice ends one enrollment before the next turn of the loop opens the form again.
    await browser.notice(`${name} enrolled`);
  }
  await page.getByRole('button', { name: 'Charge', exact: true }).click();
  await choose('Child', 'Emma');
  await page.locator('#psChgMinutes').fill('12');
  await press('Add Charge');
  // 12 minutes less 5 of grace leave 7, at $1.00 each.
  await browser.notice('Late pickup — Emma, 12 min: $7.00');

  await page.getByRole('button', { name: 'Run Tuition Billing' }).click();
  // The first seven characters of the date are its year and month. The charge kept the date its
  // form gave it, so the run is for the current month.
  await page.locator('#psRunMonth').fill(todayLocal().slice(0, 7));
  await page.getByRole('button', { name: 'Preview invoices' }).click();
  // The family's share: 1,100 for one child, 990 for the other after the sibling discount, less
  // 300 of subsidy, plus 7 for the late pickup.
  await page.getByRole('cell', { name: '1,797.00' }).waitFor();
  await page.getByRole('button', { name: 'Create & post 2 invoices' }).click();
  await page.getByText('2 invoices created and posted').waitFor();
  await page.getByRole('tab', { name: 'Families' }).click();
  await page.getByRole('cell', { name: '1,797.00' }).waitFor();
  const { totals } = (await books.get('/api/preschool/reports/aging')).body;
  // The agency's 300 comes on top of the family's 1,797.
  assert.equal(totals.total, 2097);
});
