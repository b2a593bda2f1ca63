/*
 * Checks what is told and printed about a statement, from the fixed sentences up to the finished
 * PDF. The first test calls the shared functions directly; the other two go through the routes of
 * one test server, with one company between them. The last test also runs a small HTTP server in
 * place of the language model, and its steps build on each other: first no key is stored, then the
 * model answers, then it fails.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { generateRuleBasedNarrative, normalizeReportDataForExport } from '../../common/board-report.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * Spaces, an ampersand and a full stop in the name show what the file name makes of them.
 */
const books = await owner.createCompany('Acme & Co.');

test('a statement is told in a few sentences', () => {
  // The data passes through the same normalization as in the routes, so cases may leave out lists
  // and totals.
  const tell = (type: string, data: object) =>
    generateRuleBasedNarrative(type, normalizeReportDataForExport(type, data), 'Acme', '2026-01-01', '2026-06-30');
  // The patterns hold the figures that must be derived. Other income joins revenue: 300 + 0.50 =
  // 300.50, and 100 of that is 33.3%. Costs of goods come from the rows where their total is
  // absent: 40 + 30 + 5 = 75. Without revenue the margin is 0.0% instead of a division by zero.
  const cases: [type: string, data: object, says: RegExp][] = [
    [
      'income-statement',
      { totals: { totalIncome: 0, totalExpenses: 5, netIncome: -5 } },
      /a net loss of \$5\.00\. The net profit margin was 0\.0%\. Management/,
    ],
    [
      'income-statement',
      { totals: { totalIncome: 300, totalOtherIncome: 0.5, netIncome: 100 } },
      /revenue of \$300\.50 .* was 33\.3%\. The business/,
    ],
    [
      'income-statement',
      {
        costOfGoodsSold: [{ periodActivity: 40 }],
        totals: { totalIncome: 100, totalExpenses: 30, totalOtherExpenses: 5, netIncome: 25 },
      },
      /revenue of \$100\.00 and total expenses of \$75\.00, resulting in a net profit of \$25\.00/,
    ],
    ['income-statement', { totals: {} }, /break-even results of \$0\.00\./],
    [
      'balance-sheet',
      { totals: { totalAssets: 5, totalLiabilities: 5 } },
      /^As of 2026-06-30, .* positive equity position\.$/,
    ],
    ['balance-sheet', { totals: { totalAssets: 5, totalLiabilities: 6 } }, /financial stress/],
    ['cash-flow', { netChange: -7 }, /a net decrease in cash of \$7\.00/],
    ['other', {}, /not available/],
  ];
  for (const [type, data, says] of cases) assert.match(tell(type, data), says);
});

test('the board-ready PDF has the rows that were on screen, over as many pages as they need', async () => {
  const row = (accountName: string, balance: unknown) => ({ accountName, balance });
  // Sixty rows are too many for one page. Among them are an amount sent as text, a row of 0, a
  // null in place of a row and a section that is no list; none of these may stop the PDF. The
  // total is 60 × 1 + 2.50.
  const report_data = {
    asOfDate: '2026-06-30',
    currentAssets: [
      ...Array.from({ length: 60 }, (_, index) => row(`Bank ${index}`, 1)),
      row('<b>“Safe”</b>', '2.5'),
      row('Empty', 0),
      null,
    ],
    equity: 'nonsense',
    totals: { totalAssets: 62.5, totalEquity: 62.5 },
  };
  // The day sent beside the report differs from the report's own on purpose: the file name and the
  // heading must show the latter.
  const body = { report_type: 'balance-sheet', report_data, date_to: '2027-12-31', narrative: 'All is well.' };
  const { status, body: text, headers } = await books.post('/api/reports/board-ready-pdf', body);
  assert.equal(status, 200, text);
  // Characters other than letters and digits turn into underscores one by one, so "Acme & Co."
  // ends up as "Acme___Co_", and one more joins the date.
  assert.match(headers.get('content-disposition')!, /Board_Ready_balance_sheet_Acme___Co__2026-06-30\.pdf/);
  // Asked a second time with plain fetch, because reading the PDF takes its bytes.
  const answer = await fetch(`${server.url}/api/reports/board-ready-pdf`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${books.token}`,
      'X-Company-ID': String(books.companyId),
      'Content-Type': 'application/json',
    },
    body: JSON.stringify(body),
  });
  const pages = await readPdf(new Uint8Array(await answer.arrayBuffer()));
  assert.equal(pages.length, 2);
  assert.match(pages[0]!, /As of June 30, 2026\nAll is well\./);
  // Markup in an account name is printed as it was typed, and the text '2.5' as an amount.
  assert.match(pages.join('\n'), /<b>“Safe”<\/b> \$2\.50/);
  assert.doesNotMatch(pages.join('\n'), /Empty/);
  assert.match(pages[1]!, /Page 2 of 2/);
  assert.equal((await books.post('/api/reports/board-ready-pdf', { report_type: 'x' })).status, 400);
});

test('the language model tells of the statement, and rules do where it fails', async () => {
  const report_data = {
    asOfDate: '2026-06-30',
    otherAssets: [{ accountName: 'Oven', balance: 5 }],
    totals: { totalAssets: 5 },
  };
  const tell = async () =>
    (await books.post('/api/reports/ai-narrative', { report_type: 'balance-sheet', report_data })).body.narrative;
  // No key is stored yet, so the rules speak.
  assert.match(await tell(), /^As of 2026-06-30, Acme & Co\./);
  let asked = '';
  let isWell = true;
  // Keeps the prompt for the check below and answers in the form of the Messages API. The blanks
  // around its text show that the answer gets trimmed.
  const model = createServer(async (request, response) => {
    asked = ((await json(request)) as any).messages[0].content;
    response.writeHead(isWell ? 200 : 500, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ stop_reason: 'end_turn', content: [{ type: 'text', text: ' The oven is paid. ' }] }));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => model.close());
  // The port is chosen by the system and known only once the server listens, so the address can't
  // be set earlier.
  await once(model, 'listening');
  process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  await owner.post('/api/ai/agent-config', { byo_enabled: true, api_key: 'sk-test' });
  assert.equal(await tell(), 'The oven is paid.');
  // The row was sent under `otherAssets`, but the prompt has it in the joined list of assets. The
  // `s` flag lets the pattern run across lines.
  assert.match(asked, /"totalAssets":5.*\nassets: \[\["Oven",5\]\]/s);
  // An error of the model must not reach the reader: the request still succeeds, with the sentence
  // of the rules.
  isWell = false;
  assert.match(await tell(), /^As of 2026-06-30, Acme & Co\./);
});
