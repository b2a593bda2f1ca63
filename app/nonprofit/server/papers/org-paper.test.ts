/*
 * Draws small papers through `pdfToBuffer` and reads their text back page by page, so the tests
 * see what a reader would see. One test covers the letterhead, errors and the format of amounts,
 * the other a table that needs two pages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { drawOrgLetterhead, type Letterhead, pdfToBuffer, vMoney } from './org-paper.ts';

test('the letterhead leaves out what is missing, and the text goes on below it', async () => {
  // The second case has both postal codes and both tax numbers, and `postal_code` and `ein` win.
  // The third has only `zip` and `tax_id`, which then take their place.
  const cases: [org: Letterhead, lines: string[]][] = [
    [{}, ['Organization']],
    [
      { name: 'Grace', city: 'Lyon', postal_code: '69001', zip: '1', ein: '12-3', tax_id: '4' },
      ['Grace', 'Lyon, 69001', 'EIN: 12-3'],
    ],
    [
      { name: 'Hope', address: 'Main St 1', state: 'TX', zip: '75001', phone: '555', tax_id: '4' },
      ['Hope', 'Main St 1', 'TX, 75001', '555', 'EIN: 4'],
    ],
  ];
  for (const [org, lines] of cases) {
    const pdf = await pdfToBuffer((document) => {
      drawOrgLetterhead(document, org);
      document.write('Below');
    });
    assert.deepEqual(await readPdf(pdf), [[...lines, 'Below'].join('\n')]);
  }
  // An error thrown while drawing must reach the caller as a rejection, not end in half a
  // document.
  await assert.rejects(
    pdfToBuffer(() => {
      throw new Error('No figures');
    }),
    /No figures/,
  );
  assert.equal(vMoney('-1234.5'), '−$1,234.50');
});

test('a long table goes on with its heads on the next page', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => [`Gift ${index + 1}`, vMoney(index)]);
  const pdf = await pdfToBuffer((document) =>
    document.table([{ title: 'What' }, { title: 'Amount', width: 80, isAmount: true }], rows),
  );
  const pages = await readPdf(pdf);
  assert.equal(pages.length, 2);
  for (const text of pages) assert.match(text, /^What Amount\nGift /);
});
