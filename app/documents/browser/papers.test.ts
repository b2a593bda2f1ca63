/*
 * Drives a browser against a running test server to check that what a company sets for its papers
 * and e-mails takes effect. Server, company and page are made once, while the module loads, and
 * both tests use them. The first test goes through the settings in order, branding, payment
 * details, a custom field and a template, then makes an invoice over the API and reads its printed
 * page. Its later checks rest on those earlier saves, so a step can't be moved or dropped alone.
 * The second edits, keeps and resets an e-mail text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Lovelace Bakery');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280, height: 1400 });

/** A red dot. */
const logo = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * The type makes the account eligible for the template's receivable choice, and number and name
 * form the option text "1299 - Hotels" that is picked there.
 */
const receivableFields = { accountNumber: '1299', accountName: 'Hotels', accountType: 'Accounts Receivable' };
/**
 * Matches part of a label, which can find several elements; Playwright refuses to act on more than
 * one, hence the first.
 */
const setting = (name: string) => page.getByLabel(name, { exact: false }).first();
const section = (name: string) => page.locator('.side-list').getByText(name, { exact: true }).click();

test('what a company chooses for its papers is what its printed invoice shows', async () => {
  // Made before the settings open, so that the account is there when the template editor fills its
  // choice.
  const receivable = (await books.post('/api/accounts', receivableFields)).body;
  await signIn(books, '/?view=settings');
  await section('Invoice Branding');
  await page.locator('#brandingBrandColor').fill('#0f766e');
  await page.locator('#brandingThankYou').fill('See you at breakfast');
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'logo.png', mimeType: 'image/png', buffer: logo });
  await notice('Logo uploaded successfully');
  await setting('Window envelopes').check();
  await page.locator('#brandingEnvelopeOffsetX').fill('0.25');
  // The wait for the popup has to be listening before the click, or a window that opens quickly
  // would be missed.
  const [envelope] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('button', { name: 'Print test page' }).click(),
  ]);
  // The nudge was typed but not saved yet, so this also shows that the test page takes the form as
  // it stands.
  await envelope.getByText('Current nudge: 0.25″ right, 0.00″ down').waitFor();
  // 1 inch without a nudge plus 0.25.
  assert.equal(await envelope.locator('.env-address').evaluate((address) => address.style.left), '1.25in');
  await envelope.close();
  await setting('Window envelopes').uncheck();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Invoice branding settings saved!');

  await setting('Print these details on invoices').check();
  await page.getByLabel('Checks payable to').fill('Lovelace Bakery');
  await page.getByRole('button', { name: 'Save ways to pay' }).click();
  await notice('Payment block settings saved');

  await page.getByRole('button', { name: 'Add field' }).click();
  await page.getByLabel('Label', { exact: true }).fill('Booking #');
  await page.keyboard.press('Enter');
  await notice('Custom field added');
  // The label "Booking #" has become the key booking, under which the invoice below sends its
  // value.
  await page.locator('#invoiceCustomFieldsList').getByText('booking', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'New Template' }).click();
  // Opening the editor runs its fill, which writes every input; anything typed before that is done
  // could be overwritten.
  await page.locator('#templateEditorModal:not([aria-busy])').waitFor();
  await page.getByLabel('Name', { exact: true }).fill("Ada's hotel guests");
  await page.getByLabel('Default template').check();
  // The invoice below is sent with the terms "Net 20", and the printed page must not show them
  // because of this box.
  await page.getByLabel('Payment terms').uncheck();
  await page.locator('#templateEditorModal').getByLabel('Booking #').check();
  await page.locator('#tplEditArAccountId').selectOption({ label: '1299 - Hotels' });
  await screenshot('template-fields');
  await page.getByRole('tab', { name: 'Arrangement' }).click();
  await page.getByLabel('Arrange the fields yourself').check();
  const chip = (name: string) => page.locator('.template-chip', { hasText: name });
  await chip('Closing line').press('ArrowRight');
  // A drop on a chip puts the dragged one before it, so the terms must now lead the first region.
  // The text filter takes partial matches, hence the first chip found for "Date".
  await chip('Terms and conditions').dragTo(chip('Date').first());
  assert.equal(
    await page.locator('.template-region').first().locator('.template-chip').first().innerText(),
    'Terms and conditions',
  );
  await chip('Terms and conditions').press('Delete');
  await screenshot('template-layout');
  await page.getByRole('tab', { name: 'Look' }).click();
  await screenshot('template-look');
  // The settings behind the dialog have a Save button too; the last one belongs to the template
  // editor.
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  await notice('Template created');
  await page.getByRole('button', { name: "Edit: Ada's hotel guests" }).waitFor();
  await page.locator('.content-title:visible').first().scrollIntoViewIfNeeded();
  await screenshot('branding-settings');

  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  await page.evaluate((id) => (window as any).openNewInvoiceModal(id), customer.id);
  const form = page.locator('#newInvoiceModal');
  // A new invoice starts with the default template and, through it, with the receivable account
  // chosen there.
  assert.equal(await form.locator('#invoiceTemplateId option:checked').innerText(), "Ada's hotel guests (default)");
  assert.equal(await form.locator('#invoiceArAccountId').inputValue(), String(receivable.id));
  await form.getByLabel('Booking #').fill('B-77');
  // Leaving the template and coming back must not lose what was typed into its custom field.
  await form.locator('#invoiceTemplateId').selectOption('');
  await form.locator('#invoiceTemplateId').selectOption({ index: 1 });
  assert.equal(await form.getByLabel('Booking #').inputValue(), 'B-77');
  const { id: template_id } = (await books.get('/api/invoice-templates')).body[0];
  const invoice = await books.post('/api/invoices', {
    customer_id: customer.id,
    invoice_date: '2027-06-14',
    payment_terms: 'Net 20',
    template_id,
    custom_fields: { booking: 'B-77' },
    items: [{ description: 'Buffet', quantity: 2, unit_price: 50 }],
  });
  await page.goto('/?view=invoices');
  await page.getByText('Harbour Hotel').first().waitFor();
  // Printing is refused with a notice while the invoice isn't open, so the same invoice is opened
  // next and printed by its button.
  await page.evaluate((id) => (window as any).printInvoice(id), invoice.body.id);
  await notice('Please open the invoice first');
  await page.evaluate((id) => (window as any).openInvoiceDetailModal(id), invoice.body.id);
  const [paper] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('button', { name: 'Print', exact: true }).click(),
  ]);
  await paper.getByText('See you at breakfast').waitFor();
  const text = (await paper.locator('body').innerText()).replace(/\s+/g, ' ');
  // Two buffets at 50 make the 100.00 in the line and in the balance. Line breaks were squeezed
  // into single spaces above, so the pattern can run across cells.
  assert.match(text, /Booking # B-77 Balance Due \$100\.00 .*Buffet 2\.00 \$50\.00 \$100\.00/);
  assert.match(text, /Make payable to: Lovelace Bakery/);
  assert.doesNotMatch(text, /Net 20/);
  // A picture that fails to load has a naturalWidth of 0, so 5 shows that the uploaded logo really
  // arrived on the page.
  assert.equal(await paper.locator('.logo img').evaluate((image) => (image as HTMLImageElement).naturalWidth), 5);
  await paper.screenshot({ path: 'dist/screenshots/invoice-paper.png' });
});

test('a company reads and changes the texts of its e-mails', async () => {
  await signIn(books, '/?view=settings');
  await section('Email Templates');
  await page.locator('#emailTemplateType').selectOption('estimate');
  // The placeholder marks that the estimate's text has loaded; typing earlier could be
  // overwritten.
  await page.getByText('{{estimate_number}}').waitFor();
  await page.locator('#emailTemplateSubject').fill('Our offer {{estimate_number}}');
  await page.locator('#emailSignature').fill('Ada, Harbour Bakery');
  await screenshot('email-templates');
  // Changing the type with unsaved text brings up a question, and Cancel must keep both the
  // estimate and the edited subject.
  await page.locator('#emailTemplateType').selectOption('invoice');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await page.locator('#emailTemplateSubject').inputValue(), 'Our offer {{estimate_number}}');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Email template saved!');
  await page.getByRole('button', { name: 'Back to the usual text' }).click();
  await page.getByRole('button', { name: 'Reset', exact: true }).click();
  await notice('Template reset to default');
  // The notice can come before the form is refilled, so this waits for the subject itself. The
  // signature must survive the reset.
  await page.waitForFunction(() => /^Estimate/.test((document.getElementById('emailTemplateSubject') as any).value));
  assert.equal(await page.locator('#emailSignature').inputValue(), 'Ada, Harbour Bakery', 'it is still being written');
});
