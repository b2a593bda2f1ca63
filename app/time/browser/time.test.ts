// A shop's week: people clock in at the tablet and on their phones, a manager reviews the hours, payroll and a customer get
// theirs.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { hire } from '../../../tools/testing/time-clock.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const anna = await hire(books, 'Anna', { employee_number: '7' });
const ben = await hire(books, 'Ben', { employment_type: 'contractor' });
await hire(books, 'Maximiliane-Theodora');
await books.post(`/api/employees/${anna}/time-clock-pin`, { pin: '004217' });
await books.post(`/api/employees/${ben}/time-clock-pin`, { pin: '1234', require_photo: false });
await books.post('/api/projects', { name: 'Harbour Hotel kitchen', code: 'HH-1', hourly_rate: 80 });

test('at the kiosk people clock in with a photo and out with a note', async () => {
  const { page, screenshot } = await openBrowser({ width: 1024, height: 768, hasCamera: true });
  await books.put('/api/time-clock/settings', { require_project: true });
  const { device, device_token: token } = (await books.post('/api/time-clock/kiosk/pair', { device_name: 'Door' }))
    .body;
  await page.goto('/kiosk');
  await page.getByRole('button', { name: 'Pair Kiosk' }).click();
  await page.getByText('Paste the device token first').waitFor();
  await page.getByLabel('Device token').fill('f'.repeat(64));
  await page.getByRole('button', { name: 'Pair Kiosk' }).click();
  await page.getByText('Invalid kiosk device token').waitFor();
  await screenshot('kiosk-pair');
  await page.getByLabel('Device token').fill(token);
  await page.keyboard.press('Enter');
  await page.getByText('3 employees · 0 clocked in').waitFor();
  assert.equal(await page.getByRole('button', { name: 'Maximiliane' }).isDisabled(), true);
  await screenshot('kiosk-employees');

  await page.getByRole('button', { name: 'Anna Berg' }).click();
  for (const digit of '9999') await page.getByRole('button', { name: digit, exact: true }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByText('Incorrect PIN').waitFor();
  await page.keyboard.type('004217');
  assert.equal(await page.locator('#pinDisplay .filled').count(), 6);
  await screenshot('kiosk-pin');
  await page.keyboard.press('Enter');
  await page.getByText('Clocking In — Anna').waitFor();
  await page.getByText('Captured', { exact: true }).waitFor();
  const clockIn = page.getByRole('button', { name: 'Clock In' });
  assert.equal(await clockIn.isDisabled(), true);
  await page.getByLabel('Project').selectOption('[HH-1] Harbour Hotel kitchen');
  await screenshot('kiosk-capture');
  // The punch arrives, its answer doesn't: who wanted to clock in is told so.
  await page.route('**/punch-in', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await clockIn.click();
  await page.getByText('Clocked in — Anna').waitFor();
  await screenshot('kiosk-confirm');
  await page.getByRole('button', { name: 'Done' }).click();
  await page.getByText('3 employees · 1 clocked in').waitFor();

  await page.getByRole('button', { name: 'Anna Berg' }).click();
  await page.keyboard.type('004217');
  await page.keyboard.press('Enter');
  await page.getByLabel('Notes').fill('Opened the shop');
  await page.getByText('00:00:0').waitFor();
  await screenshot('kiosk-punchout');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.getByText('Clocked out — Anna').waitFor();
  const [punch] = (await books.get('/api/time-clock/punches')).body.punches;
  assert.deepEqual(
    [punch.first_name, punch.has_photo, punch.punch_in_latitude, punch.project_code, punch.punch_out_notes],
    ['Anna', true, 40.75, 'HH-1', 'Opened the shop'],
  );

  await books.delete(`/api/time-clock/devices/${device.id}`);
  await page.getByRole('button', { name: 'Done' }).click();
  await page.getByRole('heading', { name: 'Pair this device' }).waitFor();
  assert.equal(await page.evaluate(() => localStorage.length), 0);
});

test('a contractor clocks in on a phone, by a link of their own', async () => {
  const { page, screenshot } = await openBrowser({ width: 390, height: 780, hasCamera: true });
  await page.emulateMedia({ colorScheme: 'dark' });
  await books.put('/api/time-clock/settings', { require_project: false, require_notes_on_clockout: true });
  const link = (await books.post(`/api/employees/${ben}/time-clock-self-punch-link`, {})).body;
  await page.goto(`/punch/${link.self_punch_token}`);
  await page.getByText('Off the clock').waitFor();
  await screenshot('punch-home');
  await page.getByRole('button', { name: 'Clock In' }).click();
  await page.keyboard.type('1234');
  await page.getByRole('button', { name: 'Continue' }).click();
  // His own rule holds, not the company's.
  await page.getByText('Not required').waitFor();
  await page.getByText(/Captured \(±\d+m\)/).waitFor();
  await screenshot('punch-capture');
  await page.getByRole('button', { name: 'Clock In' }).click();
  await page.getByText('Have a great shift!').waitFor();
  await page.getByText('On the clock').waitFor();
  await screenshot('punch-clocked-in');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.keyboard.type('1234');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.getByText('Notes required at clock-out').waitFor();
  await page.getByLabel('Notes').fill('Shelves');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.getByText('Thanks for your work today.').waitFor();
  await books.delete(`/api/employees/${ben}/time-clock-self-punch-link`);
  await page.getByText('Punch link not found or revoked').waitFor();
});
