/*
 * Checks branding and the payment block through a test server, and the envelope layout and paper
 * style by calling their functions directly. One server and one registered owner serve the file,
 * but each of the first two tests creates its own company, so neither sees what the other saved.
 * Within those two the order matters, because later steps read what earlier ones stored.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { defaultBranding, getPdfStyleConfig } from '../../common/paper/branding.ts';
import { getEnvelopeLayoutIn } from '../../common/paper/envelope.ts';
import { renderInvoicePaymentBlockHtml } from '../../common/paper/payment-block.ts';
import { portalBranding } from './branding-store.ts';

const server = await startTestServer();
const owner = await server.register();

test('branding has defaults until it is saved, keeps its logo, and takes nothing that could reach a page as markup', async () => {
  const books = await owner.createCompany();
  const path = '/api/invoice-branding';
  assert.deepEqual((await books.get(path)).body, defaultBranding);
  // Removing a logo before anything is saved succeeds and creates no record: the next read still
  // gives the defaults.
  assert.equal((await books.delete(`${path}/logo`)).body.message, 'Logo removed');
  assert.deepEqual((await books.get(path)).body, defaultBranding);

  const logo = { logo_data: 'aGVsbG8=', logo_mime_type: 'image/svg+xml' };
  // Each case breaks one rule, in the order in which saveLogo checks them. The long text is one
  // character over the limit and otherwise well formed.
  const cases: [object, string][] = [
    [{ logo_mime_type: 'image/png' }, 'Logo data and MIME type are required'],
    [{ ...logo, logo_mime_type: 'image/jpg' }, 'Invalid image type. Allowed: PNG, JPEG, GIF, SVG, WebP'],
    [{ ...logo, logo_data: 'a'.repeat(3_000_001) }, 'Logo too large. Maximum file size is 2MB.'],
    [{ ...logo, logo_data: '"><script>' }, 'The logo could not be read'],
  ];
  for (const [body, error] of cases) assert.equal((await books.post(`${path}/logo`, body)).body.error, error);
  assert.equal((await books.post(`${path}/logo`, logo)).body.success, true);
  // The body doesn't mention the logo, which must survive. Nor was show_logo ever sent: its true
  // comes from the record that the upload created.
  const saved = await books.put(path, { brand_color: '#123456', accent_color: '', thank_you_message: ' Thanks! ' });
  const { brand_color, thank_you_message, logo_data, show_logo } = saved.body.branding;
  assert.deepEqual(
    [brand_color, thank_you_message, logo_data, show_logo],
    ['#123456', 'Thanks!', logo.logo_data, true],
  );
  assert.equal((await books.put(path, { brand_color: 'red;}</style>' })).status, 400);

  const portal = await portalBranding(books.companyId!);
  // The accent was saved empty, so the brand colour stands in for it.
  assert.deepEqual([portal!.accent_color, portal!.logo], ['#123456', 'data:image/svg+xml;base64,aGVsbG8=']);
  const member = await books.addMember('bookkeeper');
  assert.equal((await member.put(path, { brand_color: '#000000' })).status, 403);
});

test('the payment block is replaced whole, shows only while it is switched on, and never holds an account number', async () => {
  const books = await owner.createCompany();
  const path = '/api/company/invoice-payment-block';
  assert.deepEqual((await books.get(path)).body, { company_id: books.companyId, show_on_invoices: false });
  // Only the last four digits may be kept: '00 1234 4821' is stored as '4821'.
  const fields = { ach_account_number_last4: '00 1234 4821', check_payable_to: '<b>Me</b>', custom_instructions: '' };
  const saved = (await books.put(path, { show_on_invoices: true, ...fields })).body;
  assert.deepEqual([saved.ach_account_number_last4, saved.custom_instructions], ['4821', null]);
  const box = renderInvoicePaymentBlockHtml(saved);
  // The s flag lets the dot cross line breaks between the escaped name and the masked number.
  assert.match(box, /&lt;b&gt;Me&lt;\/b&gt;.*…4821/s);
  assert.doesNotMatch(box, /Zelle|Other<|<b>/);
  // The string 'true' doesn't switch the block on, and the payee left out of this body is cleared,
  // not kept.
  const off = (await books.put(path, { show_on_invoices: 'true', zelle_email: 'a@b.example' })).body;
  assert.deepEqual([off.show_on_invoices, off.check_payable_to], [false, null]);
  assert.equal(renderInvoicePaymentBlockHtml(off), '');
  const { entries } = (await books.get('/api/audit-log?action=payment_details_changed')).body;
  // The newest entry compares the two saves. custom_instructions was null both times and is
  // absent; switching the block off isn't listed either.
  assert.deepEqual(entries[0].changes, {
    zelle_email: { from: null, to: 'a@b.example' },
    check_payable_to: { from: '<b>Me</b>', to: null },
    ach_account_number_last4: { from: '4821', to: null },
  });
});

test('nudges move the address within an inch, and the document below it only downwards', () => {
  // Without nudges, left is 1, top 2.45 and clear 3.7. A nudge of 0.4 down moves top to 2.85 and
  // clear to 4.1, while 0.2 up moves only top, to 2.25. The 2 and -5 are cut to 1 and -1, giving 2
  // and 1.45.
  const cases: [unknown, unknown, left: number, top: number, clear: number][] = [
    [0.3, -0.2, 1.3, 2.25, 3.7],
    ['0.25in', 0.4, 1.25, 2.85, 4.1],
    [2, -5, 2, 1.45, 3.7],
    [undefined, 'up', 1, 2.45, 3.7],
  ];
  for (const [envelope_offset_x, envelope_offset_y, ...expected] of cases) {
    const { left, top, clear } = getEnvelopeLayoutIn({ envelope_offset_x, envelope_offset_y });
    // Rounded to hundredths, since sums of decimal fractions are not exact in floating point.
    assert.deepEqual(
      [left, top, clear].map((inches) => Math.round(inches * 100) / 100),
      expected,
    );
  }
});

test('papers fall back to a safe look', () => {
  // 'url(x)' is no colour, so the accent falls back to the brand colour; the style name is matched
  // whatever its case.
  const style = getPdfStyleConfig({ brand_color: '#123456', accent_color: 'url(x)', template_style: 'Classic' });
  assert.deepEqual([style.style, style.accentColor, style.envelopeWindow], ['classic', '#123456', false]);
  assert.deepEqual([getPdfStyleConfig({}).style, getPdfStyleConfig(null).brandColor], ['modern', '#2563eb']);
});
