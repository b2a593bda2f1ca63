// Whatever shows or moves wages. All of it is for those who run the payroll.
import { authorOf } from '../../frame/server/audit.ts';
import { created, pathId, type Route } from '../../frame/server/routes.ts';
import { payrollRoles as roles } from '../../ledger/common/pay-readers.ts';
import { confirmRegister, parseRegister, previewRegister } from './import/payroll-import.ts';
import {
  deleteTemplate,
  listTemplates,
  missingTemplate,
  readProvider,
  saveProvider,
  saveTemplate,
} from './import/templates.ts';
import { readPaycheckSetup } from './paychecks/paycheck-setup.ts';
import { writePaycheck } from './paychecks/paychecks.ts';
import { payLiabilities, readLiabilities } from './reports/liabilities.ts';
import { findMisposting, repairMisposting } from './reports/misposting.ts';
import { readHistory, readOverview, readRecentRuns } from './reports/overview.ts';
import { readRegister, readYearToDate, summarizePayroll } from './reports/payroll-reports.ts';
import { readRunDetail } from './reports/run-detail.ts';
import { voidPayrollRun } from './runs/payroll-run.ts';

/** A register of thousands of employees with all of its columns. */
const largeBody = 50 * 1024 * 1024;

/**
 * A request finds its entry here by method and path, and the handler passes the call's company,
 * query, body or author on to the function that does the work. The closing map then adds roles and
 * roleRefusal to each entry, so a new entry needs no access rule of its own. Because the two come
 * after the spread, they would also replace a roles value written into an entry. The satisfies
 * check covers the literals before that step.
 */
export const payrollRoutes: Route[] = (
  [
    {
      method: 'GET',
      path: '/api/payroll/overview',
      failure: 'Could not load payroll overview',
      handle: ({ companyId, query }) => readOverview(companyId, query.year),
    },
    {
      method: 'GET',
      path: '/api/payroll/paycheck/setup',
      failure: 'Failed to load the paycheck form',
      handle: ({ companyId }) => readPaycheckSetup(companyId),
    },
    {
      method: 'POST',
      path: '/api/payroll/paycheck',
      failure: 'Failed to post the paycheck',
      // The paycheck is awaited first, so created wraps a finished result and a failed posting
      // never reaches it. The writer gets the author, not just the company, unlike the reading
      // handlers.
      handle: async (call) => created(await writePaycheck(authorOf(call), call.body)),
    },
    {
      method: 'GET',
      path: '/api/payroll/employee-ytd',
      failure: 'Failed to build employee year-to-date',
      handle: ({ companyId, query }) => readYearToDate(companyId, query),
    },
    {
      method: 'GET',
      path: '/api/reports/payroll-summary',
      failure: 'Failed to build payroll summary',
      handle: ({ companyId, query }) => summarizePayroll(companyId, query),
    },
    {
      method: 'GET',
      path: '/api/reports/payroll-register',
      failure: 'Failed to build payroll register',
      handle: ({ companyId, query }) => readRegister(companyId, query),
    },
    {
      method: 'GET',
      path: '/api/payroll/liabilities',
      failure: 'Failed to load payroll liabilities',
      handle: ({ companyId }) => readLiabilities(companyId),
    },
    {
      method: 'POST',
      path: '/api/payroll/liabilities/pay',
      failure: 'Failed to record payment',
      // As with the paycheck, the payment has to be recorded before created is called with its
      // result.
      handle: async (call) => created(await payLiabilities(authorOf(call), call.body)),
    },
    {
      method: 'GET',
      path: '/api/repair/payroll-tax-misposting',
      failure: 'Failed to look for misposted payroll withholding',
      handle: ({ companyId }) => findMisposting(companyId),
    },
    {
      method: 'POST',
      path: '/api/repair/payroll-tax-misposting',
      failure: 'Repair failed',
      // Takes nothing from the body: the repair depends only on who asks, while the GET on the
      // same path merely looks and needs just the company.
      handle: (call) => repairMisposting(authorOf(call)),
    },
    {
      method: 'POST',
      path: '/api/payroll/import/parse',
      access: 'upload',
      fileLimit: 20 * 1024 * 1024,
      accepts: { field: 'file', most: 1, extensions: { allowed: ['.csv'], refusal: 'Please upload a CSV file' } },
      failure: 'Failed to parse file',
      // One file at most is accepted, so the first element is the whole upload. The limit of 20 *
      // 1024 * 1024 comes to 20,971,520 bytes.
      handle: ({ files }) => parseRegister(files[0]),
    },
    {
      method: 'POST',
      path: '/api/payroll/import/preview',
      bodyLimit: largeBody,
      failure: 'Failed to preview the payroll',
      // The register travels in the body here and again on confirming, so both entries share one
      // limit of 52,428,800 bytes. With a lower one on confirming, a payroll could be previewed
      // and then not be posted.
      handle: ({ companyId, body }) => previewRegister(companyId, body),
    },
    {
      method: 'POST',
      path: '/api/payroll/import/confirm',
      bodyLimit: largeBody,
      failure: 'Failed to post the payroll',
      // Posting needs the author, where the preview does with the company.
      handle: (call) => confirmRegister(authorOf(call), call.body),
    },
    {
      method: 'POST',
      path: '/api/payroll/import/:id/void',
      failure: 'Failed to void the payroll run',
      // The result of the voiding is spread last, so a field of it called success or message would
      // replace the one set here. It is awaited inside the object, so the message of success
      // exists only once the voiding went through.
      handle: async (call) => ({
        success: true,
        message: 'Payroll run voided',
        ...(await voidPayrollRun(authorOf(call), pathId(call, 'Payroll run not found'))),
      }),
    },
    {
      method: 'GET',
      path: '/api/payroll/import/history',
      failure: 'Failed to fetch import history',
      handle: async ({ companyId }) => ({ success: true, imports: await readHistory(companyId) }),
    },
    {
      method: 'GET',
      path: '/api/payroll/import/recent',
      failure: 'Failed to get recent imports',
      handle: async ({ companyId }) => ({ success: true, imports: await readRecentRuns(companyId) }),
    },
    {
      method: 'GET',
      path: '/api/payroll/import/templates',
      failure: 'Failed to fetch templates',
      handle: async ({ companyId }) => ({ success: true, templates: await listTemplates(companyId) }),
    },
    {
      method: 'POST',
      path: '/api/payroll/import/templates',
      failure: 'Failed to save template',
      // The answer carries what saveTemplate returns, not the body that was sent.
      handle: async ({ companyId, body }) => ({ success: true, template: await saveTemplate(companyId, body) }),
    },
    {
      method: 'DELETE',
      path: '/api/payroll/import/templates/:id',
      failure: 'Failed to delete template',
      handle: async (call) => {
        // The company goes along with the id from the path, and the wait keeps a failed deletion
        // from being answered as a success.
        await deleteTemplate(call.companyId, pathId(call, missingTemplate));
        return { success: true, message: 'Template deleted' };
      },
    },
    {
      method: 'GET',
      path: '/api/payroll/import/:id',
      failure: 'Failed to read the payroll run',
      // The paths ending in history, recent and templates also fit this pattern, with their last
      // word as the id. They stand earlier in the list, and that order has to stay wherever the
      // first match wins.
      handle: (call) => readRunDetail(call.companyId, pathId(call, 'Payroll run not found')),
    },
    {
      method: 'GET',
      path: '/api/payroll/provider',
      failure: 'Failed to get payroll provider',
      handle: async ({ companyId }) => ({ success: true, provider: await readProvider(companyId) }),
    },
    {
      method: 'PATCH',
      path: '/api/payroll/provider',
      failure: 'Failed to set payroll provider',
      // Answers with the provider as saveProvider returns it, in the same shape as the GET on this
      // path, so a client can read both alike.
      handle: async ({ companyId, body }) => ({ success: true, provider: await saveProvider(companyId, body) }),
    },
  ] satisfies Route[]
).map((route) => ({ ...route, roles, roleRefusal: 'Only those who run the payroll see what people earn.' }));
