// The year's figures for the tax return, and which of its lines each account belongs to.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { readReadiness } from './readiness.ts';
import { buildReturnWorksheet, worksheetRows } from './return-worksheet.ts';
import { type CategoryList, readTaxCategories } from './tax-categories.ts';
import { taxYearOf } from './tax-figures.ts';
import { answerTaxCsv, taxFileName } from './tax-files.ts';
import { proposeTaxLines, readTaxForm, saveTaxForm, saveTaxLines } from './tax-mapping.ts';
import { buildTaxTrialBalance, trialBalanceCsvRows, trialBalanceWorkbook } from './tax-trial-balance.ts';
import { exportTxf } from './txf.ts';

/**
 * Makes a handler for one list of categories. The second argument is the key under which the list
 * is answered, and it can differ from the list's own name: 'balance' is answered as accounts. As a
 * const it has to stand above the routes, which call it while the module loads.
 */
const categories = (list: CategoryList, name: string) => async (call: CompanyCall) => {
  const taxYear = taxYearOf(call);
  return { taxYear, [name]: await readTaxCategories(call.companyId, taxYear, list) };
};

/**
 * The two answer functions at the end can be named here before they appear, because function
 * declarations are hoisted.
 */
export const returnRoutes: Route[] = [
  { method: 'GET', path: '/api/tax/expense-categories', handle: categories('expenses', 'expenses') },
  { method: 'GET', path: '/api/tax/income-categories', handle: categories('income', 'income') },
  { method: 'GET', path: '/api/tax/balance-sheet-categories', handle: categories('balance', 'accounts') },
  {
    method: 'GET',
    path: '/api/tax/form',
    failure: 'Failed to load tax form',
    // The form belongs to the company and not to a year, so neither this route nor the one that
    // saves it reads a tax year.
    handle: ({ companyId }) => readTaxForm(companyId),
  },
  {
    method: 'PUT',
    path: '/api/tax/form',
    failure: 'Failed to save tax form',
    handle: ({ companyId, body }) => saveTaxForm(companyId, body),
  },
  {
    method: 'POST',
    path: '/api/accounts/tax-lines',
    failure: 'Failed to save tax lines',
    handle: ({ companyId, body }) => saveTaxLines(companyId, body),
  },
  { method: 'GET', path: '/api/wizard/tax-mapping', handle: ({ companyId }) => proposeTaxLines(companyId) },
  {
    method: 'GET',
    path: '/api/tax/readiness',
    handle: (call) => readReadiness(call.companyId, taxYearOf(call)),
  },
  {
    method: 'GET',
    path: '/api/tax/return-worksheet',
    failure: 'Failed to build the return worksheet',
    handle: answerWorksheet,
  },
  {
    method: 'GET',
    path: '/api/tax/trial-balance-export',
    failure: 'Failed to build the tax trial balance',
    handle: answerTrialBalance,
  },
  {
    method: 'GET',
    path: '/api/tax/export-txf',
    handle: (call) => exportTxf(call.companyId, taxYearOf(call), todayLocal()),
  },
];

/**
 * Builds the worksheet in either case, since the file name needs the company from it, and then
 * decides on the shape of the answer.
 */
async function answerWorksheet(call: CompanyCall) {
  const taxYear = taxYearOf(call);
  const worksheet = await buildReturnWorksheet(call.companyId, taxYear);
  // Only csv, in upper or lower case, gives a file. Any other format is answered as JSON and not
  // refused, unlike in the trial balance below.
  if (call.query.format?.toLowerCase() !== 'csv') return worksheet;
  return answerTaxCsv(call, taxFileName(worksheet.company, 'return-worksheet', taxYear), worksheetRows(worksheet));
}

/**
 * Answers one report in three shapes: the object itself for json, its rows for csv, or a workbook
 * for xlsx.
 */
async function answerTrialBalance(call: CompanyCall) {
  const taxYear = taxYearOf(call);
  // An empty format counts as json, just like a missing one.
  const format = (call.query.format || 'json').toLowerCase();
  // Comes before the report is built, so a mistyped format costs no reading of the books.
  if (!['json', 'csv', 'xlsx'].includes(format)) throw badRequest('format must be json, csv or xlsx');
  // Only whole=1 asks for the whole report; whole=true is taken as no.
  const report = await buildTaxTrialBalance(call.companyId, taxYear, call.query.whole === '1');
  if (format === 'json') return report;
  const name = taxFileName(report.company, 'tax-trial-balance', taxYear);
  if (format === 'csv') return answerTaxCsv(call, name, trialBalanceCsvRows(report));
  const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
  // The extension is added here, whereas answerTaxCsv is given the bare name.
  return answerFile(call, { name: `${name}.xlsx`, type, content: await trialBalanceWorkbook(report) });
}
