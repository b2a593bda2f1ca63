/*
 * Checks scheduled reminders, reminders on request and payment receipts through a test server
 * whose mail is caught. Scheduled runs are started by calling `processPaymentReminders` with a
 * chosen time, while due dates are counted from today's local date. Each test makes its own
 * company with one customer, and `bill` writes the invoices. The first test builds on itself:
 * every run depends on what earlier runs have already sent.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { processPaymentReminders } from './reminders.ts';

const server = await startTestServer();
const owner = await server.register();
const morning = new Date('2026-07-01T15:00:00Z');

async function shop() {
  const books = await owner.createCompany('Bakery');
  const customer = (await books.post('/api/customers', { customer_name: 'Hotel', email: 'office@hotel.example' })).body;
  /** Due that many days ago. */
  const bill = async (daysAgo: number, fields: object = {}) => {
    // A negative number lies ahead: `bill(-2)` is due in two days.
    const due_date = addDays(todayLocal(), -daysAgo);
    const items = [{ unit_price: 1234.5 }];
    // Dated thirty days before it is due, unless `fields`, spread last, says otherwise.
    const invoice = { customer_id: customer.id, invoice_date: addDays(due_date, -30), due_date, items, ...fields };
    return (await books.post('/api/invoices', invoice)).body;
  };
  return { books, customerId: customer.id as number, bill };
}

test('each step goes out once, the newest of those that were missed, and none for what was due before', async () => {
  const { books, customerId, bill } = await shop();
  // 'soon' is no number of days; the settings are still answered as sent, and the runs below go by
  // the other steps.
  const settings = { enabled: true, days_before_due: 3, days_after_due: [7, 14, 'soon'] };
  assert.deepEqual((await books.put('/api/settings/reminders', settings)).body.settings, settings);
  const mails = await catchMail(books);
  // Nine days late is past the step of 7, two days ahead is within the 3 before the due date, and
  // the third is about to be paid.
  const [old, upcoming, paid] = [await bill(9), await bill(-2), await bill(-1)];
  // Only the amount is changed, not the status, so it is the open balance that has to keep this
  // invoice out.
  await query('UPDATE invoices SET amount_paid = total_amount WHERE id = $1', [paid.id]);
  await bill(-3, { status: 'draft' });
  // Written within the days before its due date.
  await bill(-2, { invoice_date: todayLocal() });
  const run = async () => {
    // Empties the array that the caught mails land in, so each run answers with its own mails
    // only.
    mails.length = 0;
    await processPaymentReminders(morning);
    return mails.map((mail) => /INV-\d+/.exec(mail.subject)?.[0]);
  };
  await processPaymentReminders(new Date('2026-07-01T09:00:00Z'));
  assert.equal(mails.length, 0, 'Nobody is written to at night');
  await query('UPDATE companies SET is_active = FALSE WHERE id = $1', [books.companyId]);
  assert.deepEqual(await run(), [], 'a deactivated company writes to nobody');
  await query('UPDATE companies SET is_active = TRUE WHERE id = $1', [books.companyId]);
  // Just one mail: the late invoice was due before reminders began for this company, and the paid
  // one, the draft and the one written inside the three days get none.
  assert.deepEqual(await run(), [upcoming.invoice_number]);
  assert.deepEqual(await run(), []);

  // As late as `old`, but with a payment plan of 3 times 411.50. It never turns up in the runs
  // below.
  const planned = await bill(9);
  const plan = { number_of_installments: 3, installment_amount: 411.5, frequency: 'monthly', start_date: todayLocal() };
  assert.equal((await books.post(`/api/invoices/${planned.id}/payment-plans`, plan)).status, 201);
  // Moves the start of reminders back, so that `old` is no longer too old. At nine days late it
  // has passed step 7 but not 14.
  await query("UPDATE companies SET reminders_since = '2020-01-01' WHERE id = $1", [books.companyId]);
  assert.deepEqual(await run(), [old.invoice_number]);
  // The customer's own steps replace those of the company. Steps 8 and 9 have both been reached at
  // nine days, and only the newer goes out, as `after_9`.
  const own = { enabled: true, days_before_due: null, days_after_due: [8, 9] };
  await books.put(`/api/customers/${customerId}/reminder-settings`, own);
  assert.deepEqual(await run(), [old.invoice_number]);
  const history = (await books.get(`/api/invoices/${old.id}/reminders`)).body;
  assert.deepEqual(
    history.map((each: any) => [each.reminder_type, each.success]),
    [
      ['after_9', true],
      ['after_7', true],
    ],
  );
});

// The first request finds no mail server and the second does, so the history holds one of each
// outcome, newest first.
test('a reminder on request says what is open; without a mail server it is noted only', async () => {
  const { books, bill } = await shop();
  const viewer = await books.addMember('viewer');
  await expectRefusal(viewer.put('/api/settings/reminders', { enabled: true }), 403, /Only admins and managers/);
  await expectRefusal(books.put('/api/settings/reminders', { enabled: 'true' }), 400, 'enabled must be a boolean');
  assert.equal((await books.get('/api/settings/reminders')).body.send_time, '09:00');

  const { id, invoice_number } = await bill(5);
  const noted = await books.post(`/api/invoices/${id}/send-reminder`, {});
  assert.equal(noted.body.message, 'Reminder logged (email service not configured)');
  const mails = await catchMail(books);
  const sent = await books.post(`/api/invoices/${id}/send-reminder`, {});
  assert.deepEqual(sent.body, { message: 'Reminder sent successfully', email: 'office@hotel.example' });
  assert.equal(mails[0]!.subject, `Payment Reminder: Invoice ${invoice_number} - Bakery`);
  assert.match(mails[0]!.part('text/plain').toString(), /Amount due: \$1234\.50/);
  const history = (await books.get(`/api/invoices/${id}/reminders`)).body;
  assert.deepEqual(
    history.map((each: any) => each.error_message),
    [null, 'Email service not configured'],
  );
  // The status alone is enough for the refusal; no payment was booked.
  await query("UPDATE invoices SET status = 'paid' WHERE id = $1", [id]);
  await expectRefusal(books.post(`/api/invoices/${id}/send-reminder`, {}), 400, 'Invoice is already paid');
});

test('a receipt names what was paid and asks for nothing', async () => {
  const { books, bill } = await shop();
  // The terms are given so that the last check can prove the receipt leaves them out.
  const { id, invoice_number } = await bill(5, { payment_terms: 'Net 30' });
  await expectRefusal(books.get(`/api/invoices/${id}/receipt-pdf`), 400, /Nothing was paid/);
  const bank = (await books.get('/api/accounts')).body[0].id;
  // 1000 of 1234.50 is paid, which leaves the 234.50 that mail and PDF have to name.
  const payment = { amount: 1000, payment_date: '2026-03-10', payment_method: 'Cash', deposit_account_id: bank };
  assert.equal((await books.post(`/api/invoices/${id}/payment`, payment)).status, 201);
  const mails = await catchMail(books);
  // The blanks around the address are trimmed, as the answer shows.
  const email = { toEmail: ' ann@hotel.example ', customMessage: 'See you soon!' };
  assert.equal(
    (await books.post(`/api/invoices/${id}/email-receipt`, email)).body.message,
    'Receipt sent to ann@hotel.example',
  );
  // The `s` flag lets the dots run across line breaks, so this checks the order too: message,
  // amount paid, amount still open.
  assert.match(mails[0]!.part('text/plain').toString(), /See you soon!.*\$1,000\.00.*\$234\.50/s);
  const text = JSON.stringify(await readPdf(mails[0]!.part('application/pdf')));
  for (const part of ['RECEIPT', invoice_number, '$1,000.00', 'Still open: $234.50', 'Mar 10, 2026 · Cash'])
    assert.ok(text.includes(part), part);
  assert.ok(!/Balance Due|Due Date|Net 30/.test(text));
});
