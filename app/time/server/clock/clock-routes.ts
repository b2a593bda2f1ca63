// The time clock's routes: for kiosks, for personal links, for members of the company, and for those who run it.
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import {
  behind,
  behindOrMember,
  type Call,
  type CompanyCall,
  pathId,
  type Route,
  readId,
} from '../../../frame/server/routes.ts';
import { addressForDevices } from '../../../frame/server/secure/own-address.ts';
import { missingEmployee } from '../../../payroll/server/employees/employees.ts';
import { clockManagers, managesClock } from '../../common/time-clock.ts';
import { listOpenProjects } from '../projects/projects.ts';
import { punchRulesOf, readRules, readSettings } from './clock-settings.ts';
import { authenticateKiosk, checkKioskPin, listKioskEmployees, listKiosks, pairKiosk, unpairKiosk } from './kiosks.ts';
import {
  authenticateSelfPunch,
  checkLinkPin,
  isLinkToken,
  makeLink,
  readLink,
  readLinkInfo,
  revokeLink,
} from './links.ts';
import { findOpenPunch, listOpenPunches, readMyClock } from './open-punches.ts';
import { exportHours, listPayrollFiles, missingFile, readPayrollFile } from './payroll-files.ts';
import { listEmployeeStatus, removePin, setPin } from './pins.ts';
import { punchGuard, tcResolvePunchContext } from './punch-context.ts';
import { punchIn, punchOut } from './punches.ts';
import {
  approvePunch,
  approvePunches,
  changePunch,
  listPunches,
  missingPunch,
  readPhoto,
  rejectPunch,
} from './review.ts';
import { changeSettings } from './rule-changes.ts';

/** The photo as text is a third longer than its 2 MB. */
const bodyLimit = 5 * 1024 * 1024;

/**
 * These two serve both callers that punchGuard lets through and members. Their handlers don't tell
 * the two apart: tcResolvePunchContext turns either kind of call into the context that the punch
 * works on. Only punching in raises the body limit, for its photo.
 */
const punchRoutes = behindOrMember(punchGuard, [
  {
    method: 'POST',
    path: '/api/time-clock/punch-in',
    writes: 'viewersToo',
    bodyLimit,
    // The context is awaited before the punch begins, so a call that can't be resolved ends here
    // and books nothing.
    handle: async (call) => ({ punch: await punchIn(await tcResolvePunchContext(call), call.body) }),
  },
  {
    method: 'POST',
    path: '/api/time-clock/punch-out',
    writes: 'viewersToo',
    handle: async (call) => ({ punch: await punchOut(await tcResolvePunchContext(call), call.body) }),
  },
]);

/**
 * No user is signed in at a kiosk. The handlers go by the companyId on the call, which must
 * therefore come from the kiosk's own authentication and not from a parameter.
 */
const kioskRoutes = behind(authenticateKiosk, [
  {
    method: 'GET',
    path: '/api/time-clock/kiosk/employees',
    handle: async ({ companyId }) => ({ employees: await listKioskEmployees(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/kiosk/settings',
    // No employee is named here, so these are the company's rules without anybody's own exceptions
    // for photo and position. A company that has set nothing gets photo and position required,
    // project and notes not. punchRulesOf leaves out the PIN lockout and overtime numbers, which a
    // kiosk page doesn't need.
    handle: async ({ companyId }) => ({ settings: punchRulesOf(await readRules(database, companyId)) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/kiosk/projects',
    handle: async ({ companyId }) => ({ projects: await listOpenProjects(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/kiosk/active-for-employee',
    handle: async ({ companyId, query }) => {
      const employeeId = readId(query.employee_id);
      // A missing or unreadable id is refused, so that the page can't take the answer for the
      // state of some employee.
      if (employeeId === null) throw badRequest('employee_id required');
      return { punch: await findOpenPunch(companyId, employeeId) };
    },
  },
  { method: 'POST', path: '/api/time-clock/verify-pin', handle: checkKioskPin },
]);

/**
 * The token in the address stands for the sign-in. As with kiosks, the company that a handler
 * reads from is the one on the call.
 */
const linkRoutes = behind(authenticateSelfPunch, [
  { method: 'GET', path: '/api/time-clock/self-punch/:token/info', handle: readLinkInfo },
  {
    method: 'GET',
    path: '/api/time-clock/self-punch/:token/projects',
    handle: async ({ companyId }) => ({ projects: await listOpenProjects(companyId) }),
  },
  { method: 'POST', path: '/api/time-clock/self-punch/:token/verify-pin', handle: checkLinkPin },
]);

const memberRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/time-clock/active',
    // Every member may ask, so there are no roles on this route. The role goes along as a flag
    // instead, which tells listOpenPunches whether it answers somebody who runs the clock.
    handle: async ({ companyId, userRole }) => ({ active: await listOpenPunches(companyId, managesClock(userRole)) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/my-active',
    // The user is the one of the call, so nobody can ask for another's clock by changing a
    // parameter.
    handle: ({ companyId, user }) => readMyClock(companyId, user.id),
  },
  {
    method: 'GET',
    path: '/api/time-clock/settings',
    // Unlike the kiosk's settings, these keep an unset value as it is stored, so that a form can
    // tell it from a chosen one. Reading them also adds the company's settings row if there is
    // none yet.
    handle: async ({ companyId }) => ({ settings: await readSettings(database, companyId) }),
  },
];

/**
 * Accountants may read hours and files, but stay out of managerRoutes, which get clockManagers
 * alone.
 */
const payrollReaders = [...clockManagers, 'accountant'];

const hoursRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/time-clock/punches',
    roles: payrollReaders,
    handle: ({ companyId, query, userRole }) => listPunches(companyId, query, managesClock(userRole)),
  },
  {
    method: 'GET',
    path: '/api/time-clock/export-csv',
    roles: payrollReaders,
    handle: async (call) => {
      // This has to come before the export: once punches are marked as exported, tcComputeOT
      // counts them as paid and no longer changes their split into regular hours and overtime.
      refuseMarkingByReaders(call);
      return answerFile(call, await exportHours(authorOf(call), call.localUserId, call.query));
    },
  },
  {
    method: 'GET',
    path: '/api/time-clock/payroll-files',
    roles: payrollReaders,
    handle: async ({ companyId }) => ({ files: await listPayrollFiles(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/payroll-files/:id',
    roles: payrollReaders,
    handle: async (call) => answerFile(call, await readPayrollFile(call.companyId, pathId(call, missingFile))),
  },
];

/** The one address that is read and yet changes something. */
function refuseMarkingByReaders({ user, query }: CompanyCall): void {
  // All three conditions must hold. A remote accountant without full access can still export as
  // long as the query doesn't ask for marking.
  if (query.mark_exported === 'true' && user.isRemoteAccountant && user.accessLevel !== 'full')
    throw forbidden('Insufficient permissions for this action');
}

/**
 * Takes from the union only routes whose access is 'company' or left out. A public route in
 * managerRoutes is thus a type error, and each handler there can count on a CompanyCall.
 */
type MemberRoute = Extract<Route, { access?: 'company' }>;

const employeeId = (call: CompanyCall) => pathId(call, missingEmployee);
/**
 * Gives a function instead of an address, because the token is known only inside makeLink and
 * readLink. The path must stay the same as that of the punch page in pageRoutes.
 */
const linkAddress = (call: Call) => (token: string) => addressForDevices(call, `/punch/${token}`);

/** For administrators and managers who work here: with a PIN or a punch link somebody could clock in for others. */
const managerRoutes: MemberRoute[] = [
  {
    method: 'PUT',
    path: '/api/time-clock/settings',
    handle: async ({ companyId, body }) => ({ settings: await changeSettings(companyId, body) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/employee-status',
    handle: async ({ companyId }) => ({ employees: await listEmployeeStatus(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/time-clock/devices',
    handle: async ({ companyId }) => ({ devices: await listKiosks(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/time-clock/kiosk/pair',
    // The address is added here since it depends on the call, which pairKiosk doesn't get. It
    // leads to the kiosk page in pageRoutes.
    handle: async (call) => ({
      ...(await pairKiosk(authorOf(call), call.localUserId, call.body)),
      kiosk_url: addressForDevices(call, '/kiosk'),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/time-clock/devices/:id',
    handle: async (call) => {
      // Read once for both uses: the answer names the very id that was unpaired, and only after
      // unpairKiosk has succeeded.
      const deleted = pathId(call, 'Device not found');
      await unpairKiosk(authorOf(call), deleted);
      return { deleted };
    },
  },
  {
    method: 'POST',
    path: '/api/employees/:id/time-clock-pin',
    handle: (call) => setPin(authorOf(call), employeeId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/employees/:id/time-clock-pin',
    handle: (call) => removePin(authorOf(call), employeeId(call)),
  },
  {
    method: 'POST',
    path: '/api/employees/:id/time-clock-self-punch-link',
    handle: (call) => makeLink(authorOf(call), employeeId(call), linkAddress(call)),
  },
  {
    method: 'GET',
    path: '/api/employees/:id/time-clock-self-punch-link',
    handle: (call) => readLink(call.companyId, employeeId(call), linkAddress(call)),
  },
  {
    method: 'DELETE',
    path: '/api/employees/:id/time-clock-self-punch-link',
    handle: (call) => revokeLink(authorOf(call), employeeId(call)),
  },
  {
    method: 'GET',
    path: '/api/time-clock/punches/:id/photo',
    handle: async ({ companyId, params, reply }) => {
      // An id that can't be read is passed on as null instead of being refused, so it can end in
      // the same bare 404 as a punch without a photo.
      const photo = await readPhoto(companyId, readId(params.id));
      if (!photo) return reply.status(404).send();
      // Being private, the photo may stay in the viewer's browser for an hour, but not in a shared
      // cache. The headers must be set before the photo is returned, as returning it sends the
      // reply.
      reply.type('image/jpeg').header('Cache-Control', 'private, max-age=3600');
      return photo;
    },
  },
  {
    method: 'POST',
    path: '/api/time-clock/punches/:id/approve',
    handle: (call) => approvePunch(authorOf(call), call.localUserId, pathId(call, missingPunch)),
  },
  {
    method: 'POST',
    path: '/api/time-clock/punches/bulk-approve',
    handle: (call) => approvePunches(authorOf(call), call.localUserId, call.body),
  },
  {
    method: 'POST',
    path: '/api/time-clock/punches/:id/reject',
    handle: async (call) => ({
      punch: await rejectPunch(authorOf(call), call.localUserId, pathId(call, missingPunch), call.body),
    }),
  },
  {
    method: 'PATCH',
    path: '/api/time-clock/punches/:id',
    handle: async (call) => ({
      punch: await changePunch(authorOf(call), call.localUserId, pathId(call, missingPunch), call.body),
    }),
  },
];

/** Small pages of their own, for devices on which nobody signs in. */
const pageRoutes: Route[] = [
  { method: 'GET', path: '/kiosk', access: 'public', handle: ({ reply }) => reply.sendFile('kiosk.html') },
  {
    method: 'GET',
    path: '/punch/:token',
    access: 'public',
    // isLinkToken sees nothing but the token itself. Whether a link still holds is decided when
    // the page calls the self-punch routes, so the page can open for a link that has ended.
    handle: ({ params, reply }) =>
      isLinkToken(params.token)
        ? reply.sendFile('punch.html')
        : reply.status(404).type('text/plain').send('Invalid punch link'),
  },
];

/**
 * Manager routes get their roles and the check for a local person here, in one place, so a route
 * added to that list can't miss them. Both stand after the spread, or the route's own handle would
 * replace the guarded one.
 */
export const clockRoutes: Route[] = [
  ...punchRoutes,
  ...kioskRoutes,
  ...linkRoutes,
  ...memberRoutes,
  ...hoursRoutes,
  ...managerRoutes.map(
    (route): Route => ({
      ...route,
      roles: clockManagers,
      handle(call) {
        // Its result is ignored, so it can stop a call only by throwing, and it must do so before
        // the handler changes anything.
        requireLocalPerson(call);
        return route.handle(call);
      },
    }),
  ),
  ...pageRoutes,
];
