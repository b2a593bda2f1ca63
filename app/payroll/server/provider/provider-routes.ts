// The connection with a payroll provider is for administrators: whoever connects one decides who gets all identity numbers.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { askOtherBrowser, markBrowser } from '../../../frame/server/access/outside-sign-in.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { Answer, type Route } from '../../../frame/server/routes.ts';
import { completeOAuth, initiateOAuth, readPendingCompany, requireProvider } from './authorization.ts';
import {
  createConnection,
  disconnectProvider,
  getConnection,
  importPayrollRun,
  readSyncLog,
  syncEmployees,
} from './payroll-connector.ts';

/**
 * Shared by all routes here but the callback. The provider sends the browser back to that one by a
 * plain GET, so it is public and relies on `state` instead of a role.
 */
const roles = ['admin'];
/**
 * Serves both as the path of the callback route and as the path given to `markBrowser`. The two
 * have to stay equal, or the mark set at the start would not belong to the address where it is
 * looked for.
 */
const callbackPath = '/api/payroll/oauth/callback';

export const providerRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/payroll/oauth/initiate',
    roles,
    failure: 'The sign-in at the payroll provider could not be started',
    handle: async (call) => {
      const begun = await initiateOAuth(call.companyId, call.localUserId, fieldsOf(call.body).provider);
      // Needs the `state` that `initiateOAuth` has just made. The mark lets the callback tell the
      // browser that began from one that was merely sent the link.
      markBrowser(call, callbackPath, begun.state);
      return begun;
    },
  },
  {
    method: 'GET',
    path: callbackPath,
    access: 'public',
    failure: 'OAuth failed',
    handle: async (call) => {
      // A missing `state` becomes an empty string, so that it takes the same path as an unknown
      // one, and `completeOAuth` decides about it.
      const { code, state = '' } = call.query;
      if (!code) return new Answer(400, 'Missing OAuth code or provider');
      const company = await readPendingCompany(state);
      // Asked before the code is exchanged, because a state counts once: a question that came
      // later would have used it up. Where no pending company is found there is nothing to ask,
      // and the refusal comes from `completeOAuth`.
      const question = company && askOtherBrowser(call, `Connect your payroll with the books of ${company}?`);
      if (question) return question;
      try {
        const provider = await completeOAuth(code, state);
        return { success: true, message: 'OAuth completed successfully', provider };
      } catch (error) {
        // The browser shows it as it is.
        if (!(error instanceof Refusal)) throw error;
        // Only a 500 gets the prefix, as in "OAuth failed: OAuth token exchange failed: 422".
        // Refusals of another status are passed on in their own words.
        return new Answer(error.status, error.status === 500 ? `OAuth failed: ${error.message}` : error.message);
      }
    },
  },
  {
    method: 'GET',
    path: '/api/payroll/connection',
    roles,
    failure: 'Failed to read the payroll connection',
    handle: async ({ companyId }) => {
      const connection = await getConnection(companyId);
      if (!connection) return { connected: false };
      // Picked by name, since the row also holds both encrypted tokens, which must not reach the
      // answer.
      const { provider, external_company_id, last_synced_at } = connection;
      return { connected: true, provider, external_company_id, last_synced_at };
    },
  },
  {
    method: 'POST',
    path: '/api/payroll/connection',
    roles,
    failure: 'Failed to connect the payroll provider',
    handle: async ({ companyId, body }) => {
      const fields = fieldsOf(body);
      const [access_token, refresh_token] = [readText(fields.access_token), readText(fields.refresh_token)];
      // The check for presence comes first, so that an absent provider is told as a missing field
      // and not as an invalid one.
      if (!fields.provider || !access_token || !refresh_token) throw badRequest('Missing required fields');
      const provider = requireProvider(fields.provider);
      // Without a time the connection is stored with null. A text that is no time gives an invalid
      // `Date` whose `getTime()` is NaN, which the next line refuses before it can reach the
      // database.
      const expires_at = isEmptyField(fields.expires_at) ? null : new Date(String(fields.expires_at));
      if (expires_at && Number.isNaN(expires_at.getTime())) throw badRequest('expires_at must be a time');
      const tokens = { access_token, refresh_token, expires_at };
      const externalId = readText(fields.external_company_id);
      const { created_at } = await createConnection(database, companyId, provider, tokens, externalId);
      // Put together anew rather than taken from the stored row, so that the tokens stay out of
      // the answer.
      const connection = { provider, external_company_id: externalId, created_at };
      return { success: true, message: `Connected to ${provider} successfully`, connection };
    },
  },
  {
    method: 'DELETE',
    path: '/api/payroll/connection',
    roles,
    failure: 'Failed to disconnect the payroll provider',
    handle: async ({ companyId }) => {
      await disconnectProvider(companyId);
      return { success: true, message: 'Payroll provider disconnected' };
    },
  },
  {
    method: 'POST',
    path: '/api/payroll/sync/employees',
    roles,
    failure: 'Failed to sync the employees',
    handle: async ({ companyId }) => {
      const sync = await syncEmployees(companyId);
      // Employees whom the provider refused do not make the request fail. They are counted in the
      // message, and the spread adds the result of each.
      return { message: `Synced ${sync.success} employees, ${sync.failed} failed`, ...sync };
    },
  },
  {
    method: 'POST',
    path: '/api/payroll/provider-import/:payrollRunId',
    roles,
    failure: 'Failed to import the payroll run',
    handle: async (call) => {
      // Only the JSON value `true` counts. The text "true", the number 1 or a missing field all
      // leave the check for a run with the same wages in force.
      const allowsSameRun = fieldsOf(call.body).allow_same_run === true;
      const payrollRun = await importPayrollRun(authorOf(call), call.params.payrollRunId!, allowsSameRun);
      return { success: true, message: 'Payroll run imported successfully', payrollRun };
    },
  },
  {
    method: 'GET',
    path: '/api/payroll/sync-log',
    roles,
    failure: 'Failed to read the sync log',
    handle: async ({ companyId }) => ({ logs: await readSyncLog(companyId) }),
  },
];
