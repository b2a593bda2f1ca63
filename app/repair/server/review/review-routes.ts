// Review and repair: every member may look, administrators and accountants repair.
import { readsOnly } from '../../../frame/server/access/access.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, type CompanyRules, type Route, readId } from '../../../frame/server/routes.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import { applyRepairs, type RepairCaller } from './apply.ts';
import { repairKinds } from './kinds.ts';
import { hasNotice, scanBooks } from './scan.ts';
import { listRepairs, undoRepair } from './undo.ts';

const mayRepair: CompanyRules = {
  roles: ['accountant'],
  roleRefusal: 'Only an administrator or accountant can apply repairs.',
};

export const reviewRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/review-repair/scan',
    handle: async (call) => ({
      ...(await scanBooks(authorOf(call), seesPay(call.userRole))),
      can_apply: (call.userRole === 'admin' || call.userRole === 'accountant') && !readsOnly(call),
      history: await listRepairs(call.companyId),
    }),
  },
  {
    method: 'GET',
    path: '/api/review-repair/notice',
    handle: async ({ companyId }) => ({ show: await hasNotice(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/review-repair/apply',
    ...mayRepair,
    handle: (call) => {
      const { category, keys, all } = call.body ?? {};
      const kind = repairKinds.find((each) => each.key === category);
      if (!kind?.plan) throw badRequest('There is no repair of this kind');
      if (all === true) return applyRepairs(repairerOf(call), kind, 'all');
      if (!Array.isArray(keys) || keys.length === 0 || !keys.every((key) => typeof key === 'string'))
        throw badRequest('Please choose what to repair');
      return applyRepairs(repairerOf(call), kind, [...new Set<string>(keys)]);
    },
  },
  {
    method: 'POST',
    path: '/api/review-repair/undo',
    ...mayRepair,
    handle: async (call) => {
      const reopenedYears = await undoRepair(repairerOf(call), readId(call.body?.logId));
      return { success: true, reopenedYears };
    },
  },
];

function repairerOf(call: CompanyCall): RepairCaller {
  const { username, label = username, grantKind: grant, accessLevel: access_level } = call.user;
  if (call.localUserId !== null) return { ...authorOf(call), name: null, who: { label } };
  return { ...authorOf(call), name: label, who: { label, connection: 'remote access', grant, access_level } };
}
