/*
 * Connects the web calls for sign-up forms and for the registrations they bring to the functions
 * that do the work. A handler takes the company or the author from the call, the id from the path
 * and the values from the body or query, and wraps the outcome in an object with success set to
 * true. Rules about the content live in the called functions, which refuse by throwing. Two small
 * helpers read the ids, so that a missing form and a missing registration are worded differently.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { readCatalog } from './form-fields.ts';
import { checkNow, processRegistrationPortals } from './poller.ts';
import { changePortal, createPortal, deletePortal, listPortals, rotateToken, setLiveMode } from './portals.ts';
import { drawPortalCode } from './qr-code.ts';
import {
  approveRegistration,
  countPending,
  listRegistrations,
  rejectRegistration,
  restoreRegistration,
} from './review.ts';

const portalId = (call: CompanyCall) => pathId(call, 'Registration portal not found');
/**
 * The wording can be replaced, because rejecting and restoring also depend on the state that a
 * registration is in.
 */
const registrationId = (call: CompanyCall, missing = 'Registration not found') => pathId(call, missing);

export const registrationRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/registration-portals/field-catalog',
    failure: 'Failed to load fields',
    handle: async (call) => ({ success: true, ...(await readCatalog(call.companyId)) }),
  },
  {
    method: 'GET',
    path: '/api/registration-portals',
    failure: 'Failed to load registration portals',
    handle: async (call) => ({ success: true, portals: await listPortals(call.companyId) }),
  },
  {
    method: 'POST',
    path: '/api/registration-portals',
    failure: 'Failed to create registration portal',
    handle: async (call) => created(await createPortal(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/registration-portals/:id',
    failure: 'Failed to update registration portal',
    // Needs no wrapper: the saved form already comes with success and with the outcome of
    // publishing.
    handle: (call) => changePortal(authorOf(call), portalId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/registration-portals/:id',
    failure: 'Failed to delete registration portal',
    handle: async (call) => {
      await deletePortal(authorOf(call), portalId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/registration-portals/:id/rotate-token',
    failure: 'Failed to generate a new link',
    // share_url is null where no online service is set up, although the token has changed all the
    // same.
    handle: async (call) => ({ success: true, share_url: await rotateToken(authorOf(call), portalId(call)) }),
  },
  {
    method: 'GET',
    path: '/api/registration-portals/:id/qr',
    failure: 'Failed to generate QR code',
    // An empty format in the query becomes undefined, so that the default of drawPortalCode
    // applies and a PNG is drawn.
    handle: async (call) =>
      answerFile(call, await drawPortalCode(call.companyId, portalId(call), call.query.format || undefined)),
  },
  {
    method: 'POST',
    path: '/api/registration-portals/:id/live',
    failure: 'Failed to change live mode',
    handle: async (call) => {
      // Null means that live mode has ended, and then no pass is started. The forced pass covers
      // the forms of all companies and catches its own errors, so its promise can be dropped. If
      // another pass is running, it returns at once.
      const live_until = await setLiveMode(authorOf(call), portalId(call), call.body);
      // The first look is taken at once, and nobody waits for it.
      if (live_until) void processRegistrationPortals({ force: true });
      return { success: true, live_until };
    },
  },
  {
    method: 'POST',
    path: '/api/registration-portals/sync',
    // Has no failure text of its own: checkNow words its refusals itself, for a missing credential
    // and for a relay that can't be reached.
    handle: async (call) => ({ success: true, imported: await checkNow(call.companyId) }),
  },
  {
    method: 'GET',
    path: '/api/registration-submissions',
    failure: 'Failed to load registrations',
    handle: async (call) => ({ success: true, submissions: await listRegistrations(call.companyId, call.query) }),
  },
  {
    method: 'GET',
    path: '/api/registration-submissions/pending-count',
    // A count that fails is answered as 0, so this call succeeds even then.
    handle: async (call) => ({ success: true, pending_count: await countPending(call.companyId).catch(() => 0) }),
  },
  {
    method: 'POST',
    path: '/api/registration-submissions/:id/approve',
    failure: 'Failed to approve registration',
    handle: async (call) => {
      // With a customer's id the registration is merged into that customer; without one it becomes
      // a new customer.
      const { merge_into_customer_id } = fieldsOf(call.body);
      return {
        success: true,
        ...(await approveRegistration(authorOf(call), registrationId(call), merge_into_customer_id)),
      };
    },
  },
  {
    method: 'POST',
    path: '/api/registration-submissions/:id/reject',
    failure: 'Failed to reject registration',
    handle: async (call) => {
      await rejectRegistration(authorOf(call), registrationId(call, 'Registration not found or already handled'));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/registration-submissions/:id/restore',
    failure: 'Failed to restore registration',
    handle: async (call) => {
      await restoreRegistration(authorOf(call), registrationId(call, 'Only rejected registrations can be restored'));
      return { success: true };
    },
  },
];
