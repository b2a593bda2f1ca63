/*
 * Ties the web addresses for signing estimates to the functions that do the work. Routes for staff
 * hand on the company of the call, while the public ones have only the token in the path, from
 * which estimate and company follow. Handlers merely read parameters and shape answers; the rules
 * are kept by the functions they call, which throw their refusals.
 */
import { type Call, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import {
  type AnswerOrigin,
  acceptByToken,
  declineByToken,
  readAcceptanceEvents,
  readLine,
  readPublicEstimate,
} from './acceptance.ts';
import { readAcceptanceSettings, storeAcceptanceSettings } from './acceptance-settings.ts';
import { checkAcceptances, sendForAcceptance } from './signature-requests.ts';

/**
 * Takes the time once per call, so that the stored acceptance, its hash and the answer to the
 * signer all name the same moment. The browser's name is cut by `readLine` to 200 characters.
 */
const originOf = ({ ip, headers }: Call): AnswerOrigin => ({
  ip,
  userAgent: readLine(headers['user-agent']),
  at: new Date(),
});

export const acceptanceRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/estimates/:id/send-for-acceptance',
    failure: 'Failed to send for acceptance',
    handle: (call) => sendForAcceptance(call.companyId, pathId(call, 'Estimate not found'), call.body),
  },
  {
    method: 'POST',
    path: '/api/estimates/check-acceptances',
    failure: 'Failed to check acceptances',
    // Body and `estimateId` may both be missing; the check then isn't limited to one estimate.
    handle: (call) => checkAcceptances(call.companyId, call.body?.estimateId),
  },
  {
    method: 'GET',
    path: '/api/estimates/:id/acceptance-events',
    failure: 'Failed to fetch events',
    // An id that reads as null matches no row in SQL, so the answer is an empty list and not an
    // error.
    handle: async (call) => ({ events: await readAcceptanceEvents(call.companyId, readId(call.params.id)) }),
  },
  {
    method: 'GET',
    path: '/api/acceptance-settings',
    handle: (call) => readAcceptanceSettings(call.companyId),
  },
  {
    method: 'PUT',
    path: '/api/acceptance-settings',
    roles: ['manager'],
    handle: async (call) => {
      await storeAcceptanceSettings(call.companyId, call.body);
      return { message: 'Acceptance settings updated' };
    },
  },
  {
    method: 'GET',
    path: '/api/public/estimates/by-token/:token',
    access: 'public',
    failure: 'Failed to load the estimate',
    handle: (call) => readPublicEstimate(call.params.token!),
  },
  {
    method: 'POST',
    path: '/api/public/estimates/by-token/:token/accept',
    access: 'public',
    failure: 'Failed to record acceptance',
    handle: (call) => acceptByToken(call.params.token!, call.body, originOf(call)),
  },
  {
    method: 'POST',
    path: '/api/public/estimates/by-token/:token/decline',
    access: 'public',
    failure: 'Failed to record decline',
    // `declineByToken` returns nothing, so the answer is worded here, whereas `acceptByToken`
    // brings its own with time and hash.
    handle: async (call) => {
      await declineByToken(call.params.token!, call.body, originOf(call));
      return { message: 'Estimate declined' };
    },
  },
];
