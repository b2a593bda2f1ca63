import { callerOf } from '../../documents/server/document-writer.ts';
import { pathId, type Route } from '../../frame/server/routes.ts';
import { emailEstimate, sendEstimate } from './document-mails.ts';

export const mailRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/estimates/:id/email',
    failure: 'Failed to email estimate',
    handle: (call) => emailEstimate(callerOf(call), pathId(call, 'Estimate not found'), call.body),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/send',
    failure: 'Failed to send estimate',
    handle: (call) => sendEstimate(callerOf(call), pathId(call, 'Estimate not found'), call.body),
  },
];
