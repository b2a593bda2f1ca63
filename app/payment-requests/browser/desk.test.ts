/*
 * Plays two payment requests through a real browser, from entry to the books. One is submitted
 * through the payee portal with a file and paid by Zelle; the other is typed at the desk, approved
 * in bulk and recorded as a transaction. The server, bank cloud, portal and browser are started
 * once for the module, and the single test uses them in strict order. The steps build on each
 * other: the bank mapping and Zelle setting come before sign-in, and the approval chain and portal
 * exist before any request does. Notices awaited between steps show that one has finished before
 * the next begins.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../tools/testing/bank-cloud.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { PayeePortal } from '../../../tools/testing/payee-portal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
/**
 * Built on the running cloud, so the cloud has to be started first.
 */
const portal = new PayeePortal(cloud);
const owner = await server.register('olga');
const { page, signIn, notice } = await openBrowser();

test('a receipt from the workshop and a colleague’s request are approved, paid and booked', async () => {
  const books = await owner.createCompany('Harbour');
  const accounts = (await books.get('/api/accounts')).body;
  // Kept for two uses: the bank mapping below, and the last assertion, which expects this account
  // as the one that the Zelle money left.
  const checking = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  // Connection 7 and account acc_1 must be the same here and in the mapping that follows, or the
  // local account would point at nothing in the cloud.
  cloud.connections = [{ id: 7, accounts: [{ id: 'acc_1' }] }];
  await books.post('/api/bank-sync/mappings', { localAccountId: checking, tellerAccountId: 'acc_1', connectionId: 7 });
  await books.put('/api/tamrix/settings', { zelle_send_enabled: true });
  await signIn(books, '/?view=tamrix');
  const tab = (name: string) => page.getByRole('tab', { name }).click();
  const dialog = (id: string) => page.locator(`#${id}`);
  const save = (id: string) => dialog(id).locator('.modal-footer .btn-primary').click();

  await tab('Approvals');
  await page.getByRole('button', { name: 'New chain' }).click();
  await page.locator('#chainName').fill('All');
  await page.getByRole('button', { name: 'Add Step' }).click();
  await dialog('tamrixApprovalChainModal').getByLabel('Approver').selectOption({ label: 'olga (admin)' });
  await save('tamrixApprovalChainModal');
  await notice('Approval chain created');

  await tab('Payee portal');
  await page.getByRole('button', { name: 'New portal' }).click();
  await dialog('tamrixPortalProfileModal').getByLabel('Name').fill('Workshop');
  await dialog('tamrixPortalProfileModal').getByLabel('Who may submit').selectOption('link');
  await save('tamrixPortalProfileModal');
  await notice('Portal profile created.');
  // Listening starts before the click that causes the download. Awaiting it here would hang, and
  // starting it after the click could miss the event.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'More for Workshop' }).click();
  await page.getByRole('menuitem', { name: 'Printable QR sheet' }).click();
  assert.equal((await download).suggestedFilename(), 'tamrix-portal-qr.pdf');

  // The foreman has scanned it, and the page finds the receipt by itself.
  const [share_token] = portal.links.keys();
  // The email address matters later: the message that the request was paid is expected there.
  const foreman = {
    submitted_by_name: 'Ann',
    submitted_by_email: 'ann@example.com',
    pay_to_zelle_phone: '555 123 4567',
  };
  portal.submit(
    'Harbour',
    { share_token, title: 'Fuel', amount: '84.20', ...foreman },
    { 'fuel.png': Buffer.from('x') },
  );
  // Runs the page's own check at once, so the test needn't wait for it to come round.
  await page.evaluate(() => (window as any).tamrixAutoSyncCheck());
  await notice('Auto-synced 1 new Tamrix request(s) from portal');
  await tab('Requests');
  // An exact name, since Playwright otherwise also accepts buttons whose names merely contain the
  // word.
  await page.getByRole('button', { name: 'Fuel', exact: true }).click();
  const detail = dialog('tamrixDetailModal');
  await detail.getByText('fuel.png').waitFor();
  await detail.getByRole('button', { name: 'Approve' }).click();
  await notice('Request approved');
  await page.getByRole('button', { name: 'Fuel', exact: true }).click();
  await detail.getByRole('button', { name: 'Pay by Zelle' }).click();
  await save('tamrixZelleConfirmModal');
  await notice('Zelle payment sent.');
  assert.deepEqual(await portal.mailedTo('Paid: Fuel', 1), ['ann@example.com']);

  await page.getByRole('button', { name: 'New request' }).click();
  const form = dialog('tamrixRequestModal');
  await form.getByLabel('What is to be paid').fill('Planks');
  // The amount field works out sums and accepts a thousands separator: 1,200/12 gives 100, which
  // shows up below as $100.00 and as '100.00' in the answer.
  await form.getByLabel('Amount').fill('1,200/12');
  await form.getByLabel('A vendor').check();
  await form.getByLabel('Payee name').fill('Oak');
  await form
    .locator('#tamrixFileInput')
    .setInputFiles({ name: 'offer.txt', mimeType: 'text/plain', buffer: Buffer.from('100') });
  // The file's name has to appear in the form before the request is saved.
  await form.getByText('offer.txt').waitFor();
  await save('tamrixRequestModal');
  await notice('submitted');
  // A pattern, because the list names a record by its title and its request number, which the test
  // doesn't know beforehand.
  await page.getByRole('checkbox', { name: /Select Planks/ }).check();
  await page.locator('.bulk-bar').getByRole('button', { name: 'Approve' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Approve' }).click();
  await notice('1 request(s) approved');
  await page.getByRole('button', { name: 'Planks' }).click();
  await detail.getByText('offer.txt').waitFor();
  await detail.getByRole('button', { name: '+ Save as vendor' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Save as vendor' }).click();
  await notice('Vendor "Oak" created');
  await detail.getByLabel('Colleagues read this').fill('Check 1042');
  await detail.getByRole('button', { name: 'Send' }).click();
  await detail.locator('.tamrix-message', { hasText: 'Check 1042' }).waitFor();
  await detail.getByRole('button', { name: 'Record Payment' }).click();
  await page.locator('#tamrixConvertModal').getByText('$100.00').waitFor();
  // Types without picking a field, so the dialog must put the focus in its first account field
  // when it opens. Each Tab moves on: 6000 goes into the first field, 1000 into the second.
  for (const account of ['6000', '1000']) {
    await page.keyboard.type(account);
    await page.keyboard.press('Tab');
  }
  await save('tamrixConvertModal');
  await notice('Request converted to transaction #');

  // Sorted by title, so that Fuel comes before Planks whatever the order of creation.
  const { requests } = (await books.get('/api/tamrix/requests?sort_by=title&sort_dir=asc')).body;
  assert.deepEqual(
    requests.map((each: any) => [each.title, each.amount, each.status, each.transaction_id !== null]),
    [
      ['Fuel', '84.20', 'paid', false],
      ['Planks', '100.00', 'paid', true],
    ],
  );
  // What was sent without an account still has to be booked, from the account that it left.
  await page.getByRole('button', { name: 'Fuel', exact: true }).click();
  await detail.getByText('Not in the books yet.').waitFor();
  await detail.getByRole('button', { name: 'Record Payment' }).click();
  await page.locator('#tamrixConvertModal').getByText('$84.20').waitFor();
  // The dialog already proposes the mapped checking account. An input's value is text, hence the
  // conversion of the id.
  assert.equal(await page.locator('#tamrixConvertCredit').inputValue(), String(checking));
});
