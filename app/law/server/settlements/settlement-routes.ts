/*
 * Maps the HTTP calls for contingency recoveries onto the functions that record, list, delete,
 * distribute and print them. The handlers take the company from the call, and the changing ones
 * get their database client from the wrapper around them: saveOnce for recording, transaction for
 * deleting, postOnce for distributing. A settlement is recorded before it can be distributed or
 * printed, as those paths need its id.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { transaction } from '../../../frame/server/database.ts';
import { answerPdf } from '../../../frame/server/downloads.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { distributeRecovery } from './distribution.ts';
import { deleteRecovery, listRecoveries, recordRecovery } from './recoveries.ts';
import { drawSettlement } from './statement.ts';

const recoveryId = (call: CompanyCall) => pathId(call, 'Settlement not found');

export const settlementRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/contingency-recoveries',
    handle: ({ companyId, query }) => listRecoveries(companyId, query.matter_id),
  },
  {
    method: 'POST',
    path: '/api/contingency-recoveries',
    handle: async (call) =>
      created(await saveOnce(call.companyId, call.body, (client) => recordRecovery(client, authorOf(call), call.body))),
  },
  {
    method: 'DELETE',
    path: '/api/contingency-recoveries/:id',
    handle: async (call) => {
      await transaction((client) => deleteRecovery(client, authorOf(call), recoveryId(call)));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/contingency-recoveries/:id/distribute',
    handle: (call) => {
      const id = recoveryId(call);
      // The path's id comes last, so it wins over an id in the body. With it, equal bodies sent
      // for two settlements still differ in what postOnce receives.
      const asked = { ...fieldsOf(call.body), id };
      return postOnce(call.companyId, asked, (client) => distributeRecovery(client, authorOf(call), id, call.body));
    },
  },
  {
    method: 'GET',
    path: '/api/contingency-recoveries/:id/statement.pdf',
    handle: async (call) => {
      const id = recoveryId(call);
      return answerPdf(call, `settlement-statement-${id}.pdf`, await drawSettlement(call.companyId, id));
    },
  },
];
