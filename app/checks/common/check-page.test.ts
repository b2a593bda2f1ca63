import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numberToWords } from './amount-words.ts';
import { nextCheckNumber } from './check-numbers.ts';
import { checkDocument, type StartSlot } from './check-page.ts';
import { type CheckPrintSettings, DEFAULT_CHECK_POSITIONS, readPrintSettings } from './print-settings.ts';
import type { PrintedCheck } from './printed-check.ts';

function settings(changes: Partial<CheckPrintSettings> = {}): CheckPrintSettings {
  const signature = { signature_image: null, signature_mime_type: null };
  return { ...readPrintSettings({}), ...signature, positions: DEFAULT_CHECK_POSITIONS, ...changes };
}

const check = (payee: string, more: Partial<PrintedCheck> = {}): PrintedCheck => {
  return { date: '2026-05-06', payee, amount: 1234.05, ...more };
};

test('amounts are written in words', () => {
  const cases: [amount: number | string, words: string][] = [
    [0, 'Zero dollars and 00/100'],
    [0.07, 'Zero dollars and 07/100'],
    [1, 'One dollars and 00/100'],
    [19.07, 'Nineteen dollars and 07/100'],
    [40, 'Forty dollars and 00/100'],
    [110, 'One Hundred Ten dollars and 00/100'],
    [1001, 'One Thousand One dollars and 00/100'],
    [15000, 'Fifteen Thousand dollars and 00/100'],
    [5.999, 'Six dollars and 00/100'],
    ['1234567.89', 'One Million Two Hundred Thirty Four Thousand Five Hundred Sixty Seven dollars and 89/100'],
    [2_000_000_000.05, 'Two Billion dollars and 05/100'],
    ['nothing', 'Zero dollars and 00/100'],
  ];
  assert.deepEqual(
    cases.map(([amount]) => [amount, numberToWords(amount)]),
    cases,
  );
});

test('a number is continued where it is clear how', () => {
  const cases: [number: string, next: string | null][] = [
    ['1024', '1025'],
    ['CHK0099', 'CHK0100'],
    ['999', '1000'],
    ['A-12-B', 'A-13-B'],
    ['99999999999999999999', '100000000000000000000'],
    ['12-34', null],
    ['EFT', null],
  ];
  assert.deepEqual(
    cases.map(([number]) => [number, nextCheckNumber(number)]),
    cases,
  );
});

/** On each sheet the payees, and how many inches below its top they stand. */
function payeesOn(checkSettings: CheckPrintSettings, payees: string[], startSlot?: StartSlot): [string, number][][] {
  const page = checkDocument(
    checkSettings,
    payees.map((payee) => check(payee)),
    startSlot,
  );
  const sheets = page.split('<div class="check-page">').slice(1);
  return sheets.map((content) =>
    [...content.matchAll(/left: 1.1in; top: ([\d.]+)in">(\w+)</g)].map(([, top, payee]) => [payee!, Number(top)]),
  );
}

test('checks go into the free slots of a used sheet, then onto the next', () => {
  const three = settings({ checks_per_page: 3, top_margin: 0.25 });
  assert.deepEqual(payeesOn(three, ['Ada', 'Ben', 'Cleo', 'Dan'], 1), [
    [
      ['Ada', 4.9],
      ['Ben', 8.4],
    ],
    [
      ['Cleo', 1.4],
      ['Dan', 4.9],
    ],
  ]);
  assert.deepEqual(payeesOn(settings({ check_layout: 'bottom' }), ['Ada', 'Ben']), [[['Ada', 8.15]], [['Ben', 8.15]]]);
});

test('the face has what the settings ask for, and texts stay texts', () => {
  const textsOf = (more: Partial<CheckPrintSettings>, printed: Partial<PrintedCheck> = {}) =>
    [
      ...checkDocument(settings({ print_voucher_stubs: false, ...more }), [check('Ada & <b>Co</b>', printed)]).matchAll(
        /class="field"[^>]*>([^<]*)</g,
      ),
    ].map(([, text]) => text);
  const words = 'One Thousand Two Hundred Thirty Four dollars and 05/100';
  assert.deepEqual(textsOf({}, { memo: 'Rent', payeeAddress: '1 Main St' }), [
    '5/6/2026',
    'Ada &amp; &lt;b&gt;Co&lt;/b&gt;',
    '$1,234.05',
    `${words} ${'*'.repeat(70 - words.length)}`,
    'Rent',
  ]);
  const plain = { show_dollar_sign: false, fill_amount_words: false, print_payee_address: true };
  assert.deepEqual(textsOf(plain, { payee: 'Ada', payeeAddress: '1 Main St\nReno' }), [
    '5/6/2026',
    'Ada',
    'Ada\n1 Main St\nReno',
    '1,234.05',
    words,
  ]);
  assert.equal(textsOf(plain, { payee: 'Ada', payeeAddress: 'ADA\nReno' })[2], 'ADA\nReno');
  const page = checkDocument(settings({ font_size: 24 }), [check('x'.repeat(100))]);
  const sizes = [...page.matchAll(/font-size: ([\d.]+)pt/g)].map(([, size]) => Number(size));
  assert.deepEqual(sizes, [22.5, 6.8, 18.7, 13.5], 'Everything stays on the sheet, and the payee before the amount');
  const noted = checkDocument(settings({}), [{ ...check('Ada'), memo: 'x'.repeat(60) }]);
  assert.match(noted, /font-size: 8.8pt">x{60}</, 'A memo ends before the signature');
  const signed = settings({ signature_image: 'AAAA', signature_mime_type: 'image/png' });
  assert.match(checkDocument(signed, [check('Ada')]), /<img [^>]*src="data:image\/png;base64,AAAA"[^>]*width: 2.3in/);
  assert.doesNotMatch(checkDocument({ ...signed, print_signature: false }, [check('Ada')]), /<img/);
});

test('settings that make no sense get their defaults, and positions stay on the sheet', () => {
  const read = (given: unknown) => readPrintSettings(given);
  assert.deepEqual(
    [30, 5, 0, 'large', '9.5'].map((font_size) => read({ font_size }).font_size),
    [24, 7, 12, 12, 9.5],
  );
  assert.deepEqual(
    [0, 1, 9].map((slot_height) => read({ slot_height }).slot_height),
    [3.5, 2.5, 5],
  );
  assert.deepEqual(
    [-1, 0, 3].map((top_margin) => read({ top_margin }).top_margin),
    [0, 0, 2],
  );
  assert.deepEqual(
    ['3', 3, 2].map((checks_per_page) => read({ checks_per_page }).checks_per_page),
    [3, 3, 1],
  );
  const positions = {
    date: { x: 7, y: 0.5, color: 'red' },
    payee: { x: '1in; background: red', y: 1 },
    signature: { x: -4, y: 99, width: 1 },
    other: { x: 1, y: 1 },
  };
  assert.deepEqual(read({ positions }).positions, { date: { x: 7, y: 0.5 }, signature: { x: 0, y: 11, width: 1 } });
});
