/*
 * Tests the printing settings through the HTTP routes of a running test server. One owner is
 * registered for the whole file, and each test creates its own company, so what one saves can't
 * show up in the other. The first test follows check settings and signature through saving,
 * refusal and removal; the second checks how printer choices are cleaned before they are stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { DEFAULT_CHECK_POSITIONS } from '../../common/print-settings.ts';

const server = await startTestServer();
const owner = await server.register();

test('settings and signature are saved apart, and what was never saved has its default', async () => {
  const books = await owner.createCompany();
  const read = async () => (await books.get('/api/check-print-settings')).body;
  // Carries the start of a PNG and then plain text, which is enough as only the first bytes are
  // checked. latin1 keeps \x89 a single byte.
  const png = Buffer.from('\x89PNG\r\n\x1a\n a signature', 'latin1').toString('base64');
  const upload = (signature_image: string, signature_mime_type: string) =>
    books.post('/api/check-print-settings/signature', { signature_image, signature_mime_type });
  const defaults = await read();
  assert.deepEqual([defaults.check_layout, defaults.font_size, defaults.print_payee_address], ['top', 12, false]);
  assert.deepEqual(defaults.positions, DEFAULT_CHECK_POSITIONS);

  assert.equal((await upload(png, 'image/png')).status, 200);
  assert.deepEqual(await read(), { ...defaults, signature_image: png, signature_mime_type: 'image/png' });
  // Sends one position alone, so that the merge with the defaults shows below. The signature must
  // survive this save.
  await books.put('/api/check-print-settings', { positions: { date: { x: 7, y: 1 } }, checks_per_page: 3 });
  const saved = await read();
  assert.deepEqual([saved.checks_per_page, saved.signature_image], [3, png]);
  assert.deepEqual(saved.positions, { ...DEFAULT_CHECK_POSITIONS, date: { x: 7, y: 1 } });

  // In turn: no image, a type that isn't allowed, a PNG sent as SVG, characters outside base64
  // after a genuine start, and a text of 3,000,012 characters. The first 12 characters decode to 9
  // bytes, enough to hold the PNG mark.
  const refusals = [
    ['', 'image/png'],
    [png, 'image/bmp'],
    [png, 'image/svg+xml'],
    [`${png.slice(0, 12)}"><script>`, 'image/png'],
    [png.slice(0, 12) + 'A'.repeat(3_000_000), 'image/png'],
  ] as const;
  for (const [image, type] of refusals) assert.equal((await upload(image, type)).status, 400, type);
  // Exactly 3,000,000 characters still pass: the limit itself is allowed.
  assert.equal((await upload(png.slice(0, 12) + 'A'.repeat(3_000_000 - 12), 'image/png')).status, 200);
  await books.delete('/api/check-print-settings/signature');
  assert.equal((await read()).signature_image, null);
});

test('each kind of document has at most one printer', async () => {
  const books = await owner.createCompany();
  const save = async (routes: unknown) => (await books.put('/api/print-routing-settings', { routes })).body.routes;
  // The printer's name is trimmed, the text 'false' is not the boolean and gives true, and the
  // label entry is dropped.
  assert.deepEqual(await save({ invoice: { printer: ' Tray 2 ', silent: 'false' }, label: { printer: 'Zebra' } }), {
    invoice: { printer: 'Tray 2', silent: true },
  });
  // A name of 300 characters is cut to 255, and a printer that isn't text drops its entry.
  assert.deepEqual(await save({ check: { printer: 'x'.repeat(300), silent: false }, invoice: { printer: 7 } }), {
    check: { printer: 'x'.repeat(255), silent: false },
  });
  assert.deepEqual((await books.get('/api/print-routing-settings')).body, {
    routes: { check: { printer: 'x'.repeat(255), silent: false } },
  });
  assert.deepEqual(await save('none'), {});
});
