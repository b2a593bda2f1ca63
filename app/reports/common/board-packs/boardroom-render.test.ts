/*
 * Pins down how figures and periods are worded, then feeds one shared pack full of hostile markup
 * to the print, viewer and fragment renderers. The renderers are called directly and their output
 * is examined as plain strings, so no browser is needed. What must hold in each output is that
 * such text stays text, that drafts are left out and that figures are still formatted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type DocumentInput,
  documentTitle,
  renderDocument,
  renderFragment,
  renderViewerDocument,
} from './boardroom-render.ts';
import { fmtValue, periodLabel } from './table-text.ts';

test('figures and periods are written as on paper', () => {
  // The sign is judged on the rounded digits, so -0.004 gives 0.00 without brackets. Negative
  // percentages carry a true minus sign, not a hyphen.
  const values: [unknown, string | undefined, string][] = [
    [null, 'currency', '—'],
    ['', 'percent', '—'],
    ['abc', 'ratio', '—'],
    [0, 'text', '0'],
    [-0.004, 'currency', '0.00'],
    [-12.5, 'currency', '(12.50)'],
    [1234567.891, undefined, '1,234,567.89'],
    [-5, 'percent', '−5.0%'],
    [45, 'days', '45.0 days'],
    ['7', 'count', '7'],
  ];
  for (const [value, unit, text] of values) assert.equal(fmtValue(value, unit), text);
  const periods: [string, string | null, string][] = [
    ['2026-07-01', '2026-09-30', 'Q3 2026'],
    ['2026-02-01', '2026-04-30', 'Feb 1 – Apr 30, 2026'],
    ['2024-02-01', '2024-02-29', 'February 2024'],
    ['2026-01-01', '2026-12-31', 'Year 2026'],
    ['2025-07-01', '2026-06-30', 'Jul 1, 2025 – Jun 30, 2026'],
    ['2026-01-01', null, ''],
  ];
  for (const [start, end, text] of periods) assert.equal(periodLabel(start, end), text);
});

/**
 * Would close a style element, open a script, and then end a quoted CSS string or attribute.
 */
const hostile = '</style><script>alert(1)</script>"\\';
const input: DocumentInput = {
  ...{ companyName: hostile, logo: null, packName: 'Pack', title: hostile, confidentiality: hostile },
  ...{ periodStart: '2026-09-01', periodEnd: '2026-09-30', asOfDate: '2026-09-30', revisionNo: 3 },
  ...{ generatedOn: '2026-10-05', firstGeneratedOn: '2026-10-01', commentaryEnabled: true, commentary: hostile },
  changeSummary: [{ key: 'a', label: hostile, from: null, to: 0, unit: 'currency' }],
  sections: [
    {
      ...{ key: 'one', label: hostile },
      model: {
        ...{ title: hostile, subtitle: hostile, labelHeader: hostile, notes: [hostile], unit: 'percent' },
        columns: [{ label: hostile }, { label: 'Status', unit: 'text', badge: true }],
        rows: [{ kind: 'line', label: hostile, values: [12.5, hostile], tones: [null, 'bad'] }],
      },
    },
  ],
  insights: [
    { report_key: 'one', text: `Approved ${hostile}`, status: 'approved' },
    { report_key: 'one', text: 'Only a draft', status: 'draft' },
  ],
};

test('whatever the books hold stays text, and only what was approved is shown', () => {
  // The title itself is hostile, so just its end is compared.
  assert.ok(documentTitle(input).endsWith('— September 2026 (Revision 3)'));
  for (const page of [renderDocument(input), renderViewerDocument(input), renderFragment(input).html]) {
    // The one match is the page's own style element; a single unescaped text would raise the
    // count.
    assert.equal(page.match(/<\/style>/g)!.length, 1);
    assert.ok(!/<script/i.test(page));
    assert.ok(page.includes('Approved &lt;/style&gt;') && !page.includes('Only a draft'));
    assert.ok(page.includes('12.5%'));
  }
  const { html, sections } = renderFragment(input);
  // Splitting at an id that occurs once leaves two pieces; a missing id would give one, a repeated
  // one three or more.
  for (const { id } of sections) assert.equal(html.split(`id="${id}"`).length, 2, 'Each page is there once');
});
