/*
 * Drives the bank feeds page in a browser against a test server and a simulated cloud service.
 * Each test prepares the accounts and lines that `cloud` will answer with, signs in to a new
 * company, acts through the page and then checks notices, rows or the staged lines in the
 * database. Server, browser page and `cloud` are shared, so the tests run in order and what one
 * leaves behind is there for the next. The last one removes the installation's credential for
 * good, so tests that need it belong before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

// The pages may speak with the cloud service that is set up when the server starts.
const cloud = await startBankCloud();
/**
 * One user owns all the companies. Every test creates its own, which keeps lines and links of the
 * others out of its lists.
 */
const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
/**
 * Exact, as names overlap: "Connect" would otherwise also match "Connect a bank".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Looks the row up anew at each use, so a locator that was made once still works after the page is
 * redrawn or loaded again.
 */
const feed = (name: string) => page.locator('.feed', { hasText: name });

/** Stand for the providers' windows: the user has signed in at once, or leaves. */
await page.route('https://js.stripe.com/**', (route) =>
  route.fulfill({
    contentType: 'text/javascript',
    body: `window.Stripe = () => ({ collectFinancialConnectionsAccounts: async () => window.leaves
      ? { error: { type: 'api_error', message: 'The user cancelled' } } : { financialConnectionsSession: {} } });`,
  }),
);
// Opening the window reports success at once with the token `public`, the key under which a test
// puts its connection into `cloud.plaidConnections`.
await page.route('https://cdn.plaid.com/**', (route) =>
  route.fulfill({
    contentType: 'text/javascript',
    body: `window.Plaid = { create: ({ onSuccess }) => ({ open: () => onSuccess('public', { institution: null }) }) };`,
  }),
);

/**
 * Reads past the page what was really staged for one company. Lines of the same day come in the
 * order of their ids, so the result can be compared as a whole.
 */
async function linesOf(books: CompanySession): Promise<string[]> {
  const { rows } = await query<{ line: string }>(
    `SELECT concat_ws(' ', source_date, source_amount, source_description) AS line FROM pending_transactions
     WHERE company_id = $1 ORDER BY source_date, id`,
    [books.companyId],
  );
  return rows.map((row) => row.line);
}

test('a checking account and a card are linked and synced, whatever closes the page', async () => {
  const books = await owner.createCompany('Lovelace Bakery');
  const bank = 'First Harbour & Waterfront Savings Bank of Greater Portland';
  cloud.stripeAccounts = [
    { stripe_account_id: 'fca_check', institution_name: bank, display_name: 'Business Checking', last_four: '1234' },
    { stripe_account_id: 'fca_card', institution_name: bank, display_name: 'Gold Card', last_four: '9876' },
  ];
  // Stripe counts time in seconds and Date.parse in milliseconds: 2027-01-04 becomes 1799020800.
  const at = (day: string) => Date.parse(`${day}T00:00:00Z`) / 1000;
  // Amounts are in cents: -1250 has to arrive as -12.50 and 50_000 as 500.00, which the comparison
  // of the staged lines checks below.
  const line = (id: string, day: string, amount: number, description: string) => {
    return { id, amount, description, status: 'posted', currency: 'usd', transacted_at: at(day) };
  };
  cloud.stripeRefreshes.set('fca_check', [
    [
      line('a', '2027-01-04', -1250, 'COFFEE'),
      line('b', '2027-01-05', 50_000, 'SALES'),
      line('c', '2027-01-06', -99, 'FEE'),
    ],
  ]);
  cloud.stripeRefreshes.set('fca_card', [[line('d', '2027-01-07', -8800, 'HOTEL')]]);

  await signIn(books, '/?view=bank-feeds');
  await page.getByText('No banks connected yet').waitFor();
  await screenshot('bank-feeds-empty');
  // The simulated Stripe window reads this flag when it is called, so the same page can first
  // cancel and then succeed without loading again.
  await page.evaluate(() => Object.assign(window, { leaves: true }));
  await button('Connect a bank').click();
  await screenshot('bank-feeds-connect');
  await button('United States').click();
  await notice('Bank linking cancelled.');
  await page.evaluate(() => Object.assign(window, { leaves: false }));
  // The second way to the same link: this button skips the question about the country.
  await button('Link Bank with Stripe').click();
  await notice('Linked 2 bank account(s) via Stripe!');
  await page.getByText('2 connected accounts are not linked to a ledger account yet.').waitFor();
  await screenshot('bank-feeds-unlinked');

  const [checking, card] = [feed('••1234'), feed('••9876')];
  // Read once from the first row, as both rows offer the same ledger accounts.
  const options = await checking.locator('option').allInnerTexts();
  // Finds the full label by a part of it, since a label may also carry number and currency.
  // Waiting for the status makes sure that one link is made before the next is chosen.
  const choose = async (row: typeof checking, name: string) => {
    await row.locator('select').selectOption({ label: options.find((option) => option.includes(name))! });
    await row.getByText('Connected · synced').waitFor();
  };
  await choose(checking, 'Business Checking');
  await choose(card, 'Credit Card');

  // The window closes while the bank answers.
  const answered = page.waitForRequest((request) => request.url().endsWith('/refresh'));
  // The wait for the request was set up before this click; set up afterwards it could miss a
  // request that had already gone out.
  await checking.getByRole('button', { name: /^Sync/ }).click();
  await answered;
  // Leaves while the request is still under way, so whatever the page would have done with the
  // answer is lost.
  await page.goto('/?view=bank-feeds');
  await checking.getByRole('button', { name: /^Sync/ }).click();
  // Either notice is right: it depends on whether the server had staged the lines of the
  // interrupted sync before the second one began.
  await Promise.any([notice('ready to review'), notice('Up to date')]);
  await button('Sync all').click();
  // The card's single line. The three of the checking account are staged already and must not be
  // counted again.
  await notice('1 new transaction ready to review in Bank Import.');
  await screenshot('bank-feeds-linked');
  await checking.getByRole('button', { name: /^Refresh the balance/ }).click();
  await checking.getByText('$950.00 · $900.50 available').waitFor();
  // Four lines, each once, although the checking account was synced three times.
  assert.deepEqual(await linesOf(books), [
    '2027-01-04 -12.50 COFFEE',
    '2027-01-05 500.00 SALES',
    '2027-01-06 -0.99 FEE',
    '2027-01-07 -88.00 HOTEL',
  ]);

  const error = 'Data cannot be refreshed on inactive accounts.';
  // Plans a refusal by the cloud for the next sync. The row then has to offer "Reconnect" in place
  // of "Sync", and linking again has to revive it.
  cloud.planned.push({ path: 'refresh-transactions', status: 400, body: { error } });
  await card.getByRole('button', { name: /^Sync/ }).click();
  await card.getByText('Needs reconnecting').waitFor();
  await screenshot('bank-feeds-dead');
  await card.getByRole('button', { name: /^Reconnect/ }).click();
  await card.getByText('Connected · synced').waitFor();

  await button('Client invitations').click();
  await page.getByText('No invitations sent yet.').waitFor();
  // Two hours back is 2 × 60 × 60,000 = 7,200,000 ms, which the list has to word as "2 hours ago".
  const sent = new Date(Date.now() - 2 * 60 * 60_000).toISOString();
  // Set only after the empty list was seen. The list shows what stands here, so `cloud.mailed` is
  // what proves that the form really sent the address.
  cloud.invitations = [{ id: 1, client_email: 'pat@example.com', status: 'sent', created_at: sent }];
  await button('Invite a client').click();
  await page.getByLabel('Client email').fill('pat@example.com');
  await button('Send invitation').click();
  await notice('Invitation sent to pat@example.com.');
  await page.getByText('sent · 2 hours ago').waitFor();
  assert.deepEqual(cloud.mailed, ['pat@example.com']);

  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('bank-feeds-dark');
  // Narrow as a phone for one picture; the width is put back before the test goes on to
  // disconnect.
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('bank-feeds-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await card.getByRole('button', { name: /^Disconnect/ }).click();
  // Sought inside the dialog, because the buttons of the rows have names that begin with
  // "Disconnect" too.
  await page.locator('#confirmModal').getByRole('button', { name: 'Disconnect' }).click();
  await notice('••9876 disconnected.');
  await card.waitFor({ state: 'detached' });
});

test('a Canadian account asks before it records into another currency, and works again once the user has signed in', async () => {
  const books = await owner.createCompany('Maple Bakery');
  const accounts = [{ id: 'plaid_1', name: 'Chequing', lastFour: '0001', currency: 'CAD' }];
  cloud.plaidConnections.set('public', { connectionId: 'item_1', institution: 'Maple Bank', accounts });
  // Both changes come before signing in, so that the page loads with a Canadian company whose
  // ledger accounts are all in USD. The CAD account then fits none of them, and every choice leads
  // to the question.
  await query(`UPDATE accounts SET currency_code = 'USD' WHERE company_id = $1`, [books.companyId]);
  await query(`UPDATE companies SET country = 'Canada' WHERE id = $1`, [books.companyId]);
  await signIn(books, '/?view=bank-feeds');
  await button('Connect a bank').click();
  await button('Canada').click();
  await notice('Connected Maple Bank — 1 account. Choose which ledger account each one belongs to.');
  await button('Link Bank with Stripe').waitFor({ state: 'hidden' });
  const choice = feed('••0001').locator('select');
  // Index 0 is the placeholder with an empty value, so 1 is the first ledger account.
  await choice.selectOption({ index: 1 });
  await page.getByText('Link them anyway?').waitFor();
  await screenshot('bank-feeds-currency');
  await button('Cancel').click();
  // After "Cancel" the row must not look linked. Being back at the placeholder also lets the same
  // account be chosen again, as a select reports only changes.
  assert.equal(await choice.inputValue(), '');
  await choice.selectOption({ index: 1 });
  await button('Link them anyway').click();
  await notice('Account linked.');

  // Plaid gives money that leaves an account as a positive amount: 12.5 has to be staged as
  // -12.50.
  cloud.plaidChanges.set('plaid_1', [
    { added: { transaction_id: 'a', date: '2027-01-04', amount: 12.5, name: 'COFFEE' } },
  ]);
  // The first sync is refused as if the sign-in had expired. Reconnecting then has to bring the
  // waiting line without another click on sync.
  cloud.planned.push({ path: '/transactions/sync', status: 400, body: { error: 'reauth_required' } });
  await button('Sync Maple Bank ••0001 now').click();
  await notice('This bank needs to be reconnected.');
  await button('Reconnect Maple Bank ••0001').click();
  await notice('1 new transaction ready to review in Bank Import.');
  await feed('••0001').getByText('Connected · synced').waitFor();
  assert.deepEqual(await linesOf(books), ['2027-01-04 -12.50 COFFEE']);
});

test('older links go on working, and a window that closes before its lines are staged loses none', async () => {
  const books = await owner.createCompany('Hopper Events');
  const accounts = [
    { id: 'acc_check', name: 'Checking', type: 'depository', subtype: 'checking', lastFour: '1234' },
    { id: 'acc_card', name: 'Gold', type: 'credit', subtype: 'credit_card', lastFour: '5678' },
  ];
  cloud.connections = [{ id: 7, institution_name: 'Harbour Bank', status: 'active', accounts }];
  // The card's amounts are turned round on the way: a purchase of 120.50 is staged as -120.50, a
  // payment of -300.00 as 300.00.
  cloud.tellerLines.set('acc_card', [
    { id: 'a', date: '2027-01-04', description: 'HOTEL', amount: '120.50' },
    { id: 'b', date: '2027-01-05', description: 'PAYMENT', amount: '-300.00' },
  ]);
  await signIn(books, '/?view=bank-feeds');
  await button('Connect Credit Card to a bank').click();
  // The dialog is marked busy while it loads; the filter is filled only after that.
  await page.locator('#bankMappingModal:not([aria-busy])').waitFor();
  await page.locator('#bankAccountSearchFilter').fill('5678');
  await screenshot('bank-feeds-mapping');
  await button('Connect').click();
  await notice('Account connected successfully!');

  // A handler that neither answers nor passes the request on keeps it hanging. It takes one
  // request, so the next sync gets through to the server.
  await page.route('**/stage-teller', () => {}, { times: 1 });
  const staging = page.waitForRequest('**/stage-teller');
  const sync = button('Sync Gold ••••5678 into Credit Card');
  await sync.click();
  await staging;
  // Leaves after the lines were fetched and before any was stored. The next sync has to fetch both
  // again, which it could not if they already counted as taken.
  await page.goto('/?view=bank-feeds');
  assert.deepEqual(await linesOf(books), []);
  await sync.click();
  await notice('Synced 2 transactions. Ready for matching.');
  await page.getByText('HOTEL').first().waitFor();
  await page.goBack();
  await sync.waitFor();
  await screenshot('bank-feeds-older');
  // A third sync gets the same lines from the bank and must add none.
  await sync.click();
  await notice('No new transactions to import');
  assert.deepEqual(await linesOf(books), ['2027-01-04 -120.50 HOTEL', '2027-01-05 300.00 PAYMENT']);
});

test('a list of links that was asked for earlier and comes later is not shown', async () => {
  await signIn(await owner.createCompany(), '/?view=bank-feeds');
  await button('Link Bank with Stripe').waitFor();
  // The page's own requests have to be over, or one of them would use up the single answer that is
  // held back below.
  await page.waitForLoadState('networkidle');
  // Holds back the answer to the first request until the later list is drawn.
  const laterIsShown = Promise.withResolvers<void>();
  await page.route(
    '**/api/stripe-fc/accounts',
    async (route) => {
      await laterIsShown.promise;
      await route.fulfill({ json: { accounts: [{ id: 1, institution_name: 'Overtaken Bank' }] } });
    },
    { times: 1 },
  );
  // Starts two loads and waits for the second only. The promise of the first is kept on the
  // window, since returning it would make `evaluate` wait for an answer that is still held back.
  await page.evaluate(() => {
    const page = window as any;
    page.earlier = page.BankFeeds.refresh();
    return page.BankFeeds.refresh();
  });
  laterIsShown.resolve();
  // The overtaken load has to run to its end before the count means anything; by then it has had
  // its chance to draw.
  await page.evaluate(() => (window as any).earlier);
  assert.equal(await page.getByText('Overtaken Bank').count(), 0);
});

test('an installation that the bank service does not know says so in place of offering links', async () => {
  // The page of the test before may still ask about its banks.
  await page.goto('about:blank');
  // Taken from the environment of this process and not put back.
  delete process.env.INSTALLATION_CREDENTIAL;
  const refused: string[] = [];
  // Collects every refused request from here on. The list must stay empty: a page that knows the
  // installation is unregistered asks for nothing that it would be denied.
  page.on('response', (response) => void (response.status() >= 400 && refused.push(response.url())));
  await signIn(await owner.createCompany(), '/?view=bank-feeds');
  await page.getByText('This installation is not registered with the bank connection service yet.').waitFor();
  assert.equal(await button('Connect a bank').isDisabled(), true);
  await page.getByText('No banks connected yet').waitFor();
  await page.waitForLoadState('networkidle');
  await screenshot('bank-feeds-unregistered');
  // Counts instead of checking visibility: the button must not be in the page at all.
  assert.equal(await button('Link Bank with Stripe').count(), 0);
  assert.deepEqual(refused, []);
});
