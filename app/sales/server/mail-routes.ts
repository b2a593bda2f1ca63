/*
 * Wires two POST routes to the functions that email and send an estimate. Each hands on the
 * author, the id from the path and the body as it came, unread here.
 */
import { authorOf } from '../../frame/server/audit.ts';
import { pathId, type Route } from '../../frame/server/routes.ts';
import { emailEstimate, sendEstimate } from './document-mails.ts';

export const mailRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/estimates/:id/email',
    failure: 'Failed to email estimate',
    handle: (call) => emailEstimate(authorOf(call), pathId(call, 'Estimate not found'), call.body),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/send',
    failure: 'Failed to send estimate',
    handle: (call) => sendEstimate(authorOf(call), pathId(call, 'Estimate not found'), call.body),
  },
];
