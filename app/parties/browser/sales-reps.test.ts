/*
 * Tests the settings of the sales reps and the select that documents use, in a browser against a
 * started test server and its database. The first test leads one rep through creation, a linked
 * vendor, a new percent and deactivation, each step building on the record the last one left. The
 * second fills the select directly, in a row it adds to the page itself. Both share one page, but
 * each works in a company of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const row = (name: string) => page.locator('#salesRepsList tbody tr', { hasText: name });
/**
 * Waits until the form is no longer busy, since the vendors are offered only after their list was
 * loaded.
 */
const opened = () => page.locator('#salesRepModal:not([aria-busy])').waitFor();
const agree = (name: string) => page.locator('#confirmModal').getByRole('button', { name, exact: true }).click();

test('a rep is paid through a vendor, and keeps that vendor when it is out of use', async () => {
  const books = await owner.createCompany();
  const openSettings = async () => {
    await signIn(books);
    await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
    await page.evaluate(() => (window as any).showContent('settings', 'tracking-dimensions'));
  };
  await openSettings();

  await press('Add Sales Rep');
  await opened();
  // A rep that isn't saved has no id to link a vendor to, so the button only shows a notice.
  await press('Create matching vendor');
  await notice('Save the rep first, then click "Create matching vendor" to auto-create the linked vendor.');
  await page.locator('#salesRepName').fill('Ada Lovelace');
  // The space and the percent sign are cut before sending, so this arrives as 12.5.
  await page.locator('#salesRepCommission').fill('12.5 %');
  await press('Save');
  await row('Ada Lovelace').getByRole('button', { name: 'Edit' }).click();
  await opened();
  await press('Create matching vendor');
  await agree('Create');
  await notice('Vendor created and linked');
  await page.locator('#salesRepCreateVendorBtn').waitFor({ state: 'hidden' });
  // The form is still the one opened above: the new vendor is chosen in it without reopening.
  assert.equal(await page.locator('#salesRepVendor option:checked').innerText(), 'Ada Lovelace · 1099');
  // Ticking the box needs a percent to apply, so a blank one must be refused at the field.
  await page.locator('#salesRepCommission').fill('');
  await page.locator('#salesRepApplyToBookings').check();
  await press('Save');
  assert.equal(
    await page.locator('#salesRepCommission').evaluate((percent: HTMLInputElement) => percent.validationMessage),
    'You ticked "apply to unpaid bookings" but the Default Commission % is blank. Set a % first.',
  );

  const { body: reps } = await books.get('/api/sales-reps');
  // One booking is unpaid and one is paid, so the notice further down must count one.
  await query(
    `INSERT INTO travel_bookings (company_id, sales_rep_id, status, agent_commission_percent)
     VALUES ($1, $2, 'booked', 5), ($1, $2, 'paid', 5)`,
    [books.companyId, reps[0].id],
  );
  // The open form still has the vendor in its select, and so sends the link with the next save.
  await query('UPDATE vendors SET is_active = false WHERE id = $1', [reps[0].vendor_id]);
  await page.locator('#salesRepCommission').fill('10');
  await press('Save');
  await agree('Apply');
  await notice('Saved. Updated 1 unpaid booking to 10%.');

  // The vendor is on no list any more, and the form keeps it all the same.
  await openSettings();
  await row('Ada Lovelace').getByRole('button', { name: 'Edit' }).click();
  await opened();
  await page.locator('#salesRepInitials').fill('AL');
  await press('Save');
  await row('Ada Lovelace (AL)').waitFor();
  // Only the initials were typed, but a save sends the vendor and the percent as well. Had the
  // form failed to offer the vendor, the link would have been sent as null.
  const { body: saved } = await books.get('/api/sales-reps');
  assert.deepEqual(
    { vendor: saved[0].vendor_id, percent: Number(saved[0].default_commission_percent) },
    { vendor: reps[0].vendor_id, percent: 10 },
  );

  await row('Ada Lovelace').getByRole('button', { name: 'Delete' }).click();
  await agree('Delete');
  await page.getByText('Deactivate instead of deleting.').waitFor();
  await agree('Deactivate');
  await row('Ada Lovelace (AL) inactive').waitFor();
});

test('documents offer the active reps, and keep their own', async () => {
  const books = await owner.createCompany();
  const [ada, bob] = [
    (await books.post('/api/sales-reps', { name: 'Ada', initials: 'AL' })).body,
    (await books.post('/api/sales-reps', { name: 'Bob' })).body,
  ];
  await books.patch(`/api/sales-reps/${bob.id}`, { is_active: false });
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  // The row is built anew for each call, so that neither options nor a `hidden` class are left
  // from the call before.
  const offered = (selectedId: number | null) =>
    page.evaluate(async (selectedId) => {
      document.getElementById('row')?.remove();
      document.body.insertAdjacentHTML(
        'beforeend',
        '<p id="row" class="dp-sales-rep-row"><select id="rep"></select></p>',
      );
      await (window as any).dpPopulateSalesRepDropdown('rep', selectedId);
      const select = document.getElementById('rep') as HTMLSelectElement;
      return {
        texts: [...select.options].map(({ text }) => text),
        value: select.value,
        isShown: select.checkVisibility(),
      };
    }, selectedId);

  const none = '-- No Sales Rep --';
  assert.deepEqual(await offered(null), { texts: [none, 'Ada (AL)'], value: '', isShown: true });
  // Bob is inactive and is offered only because the record already names him.
  assert.deepEqual(await offered(bob.id), { texts: [none, 'Ada (AL)', 'Bob'], value: String(bob.id), isShown: true });
  // A failed request counts as an empty list. A stored id must still end up as the value of the
  // select, while without one the row is hidden.
  await page.route('**/api/sales-reps', (route) => route.fulfill({ status: 500, json: { error: 'Out of order' } }));
  assert.equal((await offered(ada.id)).value, String(ada.id));
  assert.deepEqual(await offered(null), { texts: ['-- No reps --'], value: '', isShown: false });
  await page.unroute('**/api/sales-reps');
});
