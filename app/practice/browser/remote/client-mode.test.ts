/*
 * Runs two installations, an accountant's firm and a bakery, joined by a connection relay, and
 * works the firm's pages in a real browser. What the bakery does goes through its API, so its
 * changes reach the accountant's page from outside. The first test follows a connection from
 * invitation to revocation, the second a reload and a lost connection. Both share the servers, the
 * page and the stored records, so what one leaves behind is there for the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startConnectionRelay } from '../../../../tools/testing/connection-relay.ts';
import { startOtherInstallation } from '../../../../tools/testing/other-installation.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';

await startConnectionRelay();
const firm = await (await (await startTestServer()).register('anna')).createCompany('Anna & Partners');
const bakery = await (await (await startOtherInstallation()).register('baker')).createCompany('Birch Bakery');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

/**
 * A string has to be the button's whole name, so that a longer name containing it isn't hit as
 * well. A regular expression sets its own limits.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' });
const banner = page.locator('#remoteModeBanner');

/**
 * Can be called again at any time: switching on a relay that is already on does no harm here, and
 * each call returns a new code for the same accountant.
 */
async function invite(): Promise<{ connectionId: string; code: string }> {
  await bakery.post('/api/relay/toggle', { enabled: true });
  // The answer to the switch is not taken as proof of a connection. The status is asked every 20
  // ms until the relay is connected, and only then is the invitation made.
  while (!(await bakery.get('/api/relay/status')).body.connected) await delay(20);
  const wanted = { accountantEmail: 'anna@example.com', accessLevel: 'full' };
  const { body } = await bakery.post('/api/accountant-access/invite', wanted);
  return { connectionId: body.connectionId, code: body.invitation.invitationCode };
}

test("an accountant corrects a bakery's entry, prints its balance sheet and is led home when the access ends", async () => {
  const { body: accounts } = await bakery.get('/api/accounts');
  // Accounts are found by name, so the test depends on no fixed ids. An unknown name gives
  // undefined, which the check after posting brings to light.
  const idOf = (name: string) => accounts.find((each: any) => each.account_name === name)?.id;
  // Debit and credit are both 500, so the entry balances. The rent is an expense and leaves an
  // equity of minus 500, which the dashboard has to show later.
  const entries = [
    { accountId: idOf('Rent'), debitAmount: 500 },
    { accountId: idOf('Prepaid Expenses'), creditAmount: 500 },
  ];
  const posted = await bakery.post('/api/transactions', {
    transactionDate: todayLocal(),
    description: 'Oven',
    entries,
  });
  // The message lists the account names too, since a missing or renamed account is a likely reason
  // for a refusal.
  assert.ok(posted.status < 300, JSON.stringify([posted.body, accounts.map((each: any) => each.account_name)]));

  await signIn(firm, '/?view=settings');
  const { connectionId, code } = await invite();
  await page.locator('[data-section-link="accountant-access"]').click();
  await page.getByLabel('Connection or Tailscale address').fill(connectionId);
  // The code is typed in small letters to show that capitals don't matter.
  await page.locator('#clientInvitationCode').fill(code.toLowerCase());
  await button('Connect to client').click();
  await notice('Successfully connected to Birch Bakery!');
  await screenshot('remote-settings');

  await page.locator('.company-button').click();
  await page.locator('[data-connection-id]').waitFor();
  await screenshot('remote-selector');
  await page.locator('[data-connection-id]').click();
  await banner.getByText('Viewing Client Books: Birch Bakery').waitFor();
  // Wait for the table before reading the equity. The dashboard fills in the figures first and the
  // entries after them, so once "Oven" is visible the figure is no longer a dash.
  await page.locator('#remoteClientTransactions', { hasText: 'Oven' }).waitFor();
  // Looks for the digits only, so it doesn't matter how the minus is written.
  assert.match(await page.locator('#remoteClientEquity').innerText(), /500\.00/);
  await screenshot('remote-dashboard');

  await page.getByRole('link', { name: 'Transactions', exact: true }).first().click();
  await page.locator('[data-view="transactions"] tr', { hasText: 'Oven' }).first().click();
  await page.locator('#enhancedTransactionModal').getByLabel('Memo', { exact: true }).fill('Oven, repaired');
  await screenshot('remote-entry');
  await button('Update Transaction').click();
  // The changed row shows that the update has gone through. Reading the log straight after the
  // click could come too early.
  await page.locator('[data-view="transactions"] tr', { hasText: 'Oven, repaired' }).first().waitFor();
  const { entries: log } = (await bakery.get('/api/audit-log?action=update')).body;
  // The change was made from the firm's page but stored in the bakery's books, so the accountant
  // has to appear there as its author.
  assert.equal(log[0].changes.actor.label, 'anna@example.com', "The bakery's log names the accountant");

  await page.getByRole('link', { name: 'Reports', exact: true }).first().click();
  await page.locator('[data-report="balance-sheet"]').click();
  await page.getByText('Total Assets').waitFor();
  // The wait for the popup begins together with the click. Begun afterwards, it could miss a
  // window that had already opened.
  const [paper] = await Promise.all([page.waitForEvent('popup'), page.click('#printReport')]);
  await paper.getByText('Birch Bakery').first().waitFor();
  await paper.close();

  await page.getByRole('link', { name: 'Customers', exact: true }).first().click();
  await button('New customer').first().click();
  // The form is opened and filled while access still holds, so that the refusal meets somebody in
  // the middle of work.
  await page.locator('.modal:visible').getByLabel('Customer name').fill('Café');
  const { connections } = (await bakery.get('/api/relay/connections')).body;
  // Access ends on the bakery's side, and the open page learns of it only from the answer to its
  // next request.
  await bakery.post(`/api/relay/connections/${connections[0].id}/revoke`);
  // A new invitation is open but not accepted, and must not count as access: the submission below
  // still has to be refused.
  await invite();
  await page.locator('.modal:visible [type="submit"]').click();
  await notice('There is no active access to this company');
  // Being led home shows in two places: the banner leaves the page, and the company's name is the
  // firm's again.
  await banner.waitFor({ state: 'detached' });
  await page.locator('#currentCompanyName', { hasText: 'Anna & Partners' }).waitFor();
  await screenshot('remote-home');
});

test("F5 leads from a client's record to none of one's own, and an unreachable client is named as the reason", async () => {
  const { connectionId: relayConnectionId, code: invitationCode } = await invite();
  // Accepts through the API, as the form has been gone through in the first test.
  await firm.post('/api/accountant-access/accept-remote', { relayConnectionId, invitationCode });
  // Each of the two books gets a customer, so that an id taken from the bakery's can also be one
  // in the firm's.
  for (const [books, customer_name] of [
    [firm, 'Our own client'],
    [bakery, 'Café'],
  ] as const)
    assert.equal((await books.post('/api/customers', { customer_name })).status, 201);
  // Needed twice, because the reload in between leads back to the firm's own books.
  const enter = async () => {
    await page.locator('.company-button').click();
    await page.locator('[data-connection-id]').click();
    await banner.waitFor();
  };
  await signIn(firm, '/?view=dashboard');
  await enter();
  await page.getByRole('link', { name: 'Customers', exact: true }).first().click();
  await page.locator('[data-view="customers"] tr', { hasText: 'Café' }).first().click();
  // The address must carry the record's id before the reload, or the checks after it would prove
  // nothing.
  await page.waitForURL(/id=1$/);
  await page.reload();
  // This wait also serves the two checks below: they look at the page once, without waiting, and
  // would pass too easily while it was still loading.
  await notice('You are back in your own books');
  assert.doesNotMatch(page.url(), /id=/);
  // In the firm's books the same id could open a different customer, and that record must not
  // appear.
  assert.equal(await page.getByRole('heading', { name: 'Our own client' }).count(), 0);

  await enter();
  // The relay goes off while the page is still in the client's books, so opening the vendors is
  // the first thing to meet the silence. The notice has to name the client's computer as the
  // cause.
  await bakery.post('/api/relay/toggle', { enabled: false });
  await page.getByRole('link', { name: 'Vendors', exact: true }).first().click();
  await notice("Client's computer appears to be off");
});
