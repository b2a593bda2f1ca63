// The desk: requests with their messages and files, who approves them, and what the company has decided for them.
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerStoredFile } from '../../../frame/server/downloads.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { recordPayment } from '../payment/record-payment.ts';
import { payViaZelle } from '../payment/zelle-payment.ts';
import { changeChain, createChain, deleteChain, listChains } from './approval-chains.ts';
import { deleteFile, readFile, uploadFile } from './files.ts';
import { addMessage } from './messages.ts';
import { changeQuickLink, createQuickLink, deleteQuickLink, listQuickLinks } from './quick-links.ts';
import { listCategories, listRequests, readRequest, readStats } from './request-lists.ts';
import { changeStatus, changeStatuses } from './request-status.ts';
import { changeRequest, deleteRequest, missingRequest, saveAsVendor, submitRequest } from './requests.ts';
import { loadTamrixSettings, saveDeskSettings } from './settings.ts';

/**
 * Hands pathId the same text that holdRequest uses for a row it can't find, so both speak of a
 * missing request in the same words.
 */
const requestId = (call: CompanyCall) => pathId(call, missingRequest);
const chainId = (call: CompanyCall) => pathId(call, 'Approval chain not found');
const linkId = (call: CompanyCall) => pathId(call, 'Quick link not found');
const fileId = (call: CompanyCall) => pathId(call, 'Attachment not found');

/** Whoever wants to pay would remove the approval first otherwise. */
const managers = {
  roles: ['manager'],
  roleRefusal: 'Only administrators and managers decide who approves payments.',
} as const;

/**
 * Each entry joins one method and path to one handler, and the handlers leave the rules to the
 * functions they call. Reads are given the company's id alone, while writes get `authorOf(call)`,
 * because they also log who acted. The company comes from the call and not from the body, so a
 * body can't name another one.
 */
export const requestRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/tamrix/stats',
    failure: 'Failed to fetch Tamrix stats',
    handle: async ({ companyId }) => ({ success: true, stats: await readStats(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/tamrix/requests',
    failure: 'Failed to fetch requests',
    // The result is spread, so `requests` and `total` stand beside `success` and not under a key
    // of their own.
    handle: async ({ companyId, query }) => ({ success: true, ...(await listRequests(companyId, query)) }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests',
    failure: 'Failed to create request',
    // Wrapped in `created`, so the answer has status 201. The other routes that add something
    // answer without it, and callers that compare status codes have to know the difference.
    handle: async (call) => created({ success: true, request: await submitRequest(authorOf(call), call.body) }),
  },
  {
    method: 'GET',
    path: '/api/tamrix/requests/:id',
    failure: 'Failed to fetch request',
    // Spread as well: the request, its activity, approvals, missing approvals, messages and
    // attachments are neighbours in the answer.
    handle: async (call) => ({ success: true, ...(await readRequest(call.companyId, requestId(call))) }),
  },
  {
    method: 'PATCH',
    path: '/api/tamrix/requests/:id',
    failure: 'Failed to update request',
    // The body may name just the fields to change. An `updated_at` in it goes on to the lock in
    // changeRequest.
    handle: async (call) => ({
      success: true,
      request: await changeRequest(authorOf(call), requestId(call), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/requests/:id',
    failure: 'Failed to delete request',
    // The deletion is awaited before the answer is built, so a refusal, such as the 409 for a
    // transfer under way, replaces the success message.
    handle: async (call) => {
      await deleteRequest(authorOf(call), requestId(call));
      return { success: true, message: 'Request deleted' };
    },
  },
  {
    method: 'PATCH',
    path: '/api/tamrix/requests/:id/status',
    writes: 'ownRule',
    failure: 'Failed to update request status',
    // With `ownRule` a viewer gets as far as this handler. The last argument tells changeStatus
    // that the role only reads, and there a viewer passes just for approving or rejecting a
    // request that names them.
    handle: async (call) => {
      const status = await changeStatus(authorOf(call), requestId(call), call.body, call.userRole === 'viewer');
      return { success: true, message: `Request ${status}` };
    },
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests/batch-status',
    writes: 'ownRule',
    failure: 'Failed to batch update requests',
    handle: async (call) => {
      // `updated` counts the requests found in this company, not the ids sent. Three ids of which
      // one belongs to another company give "2 requests updated to cancelled". No POST route here
      // has the bare form requests/:id, so `batch-status` isn't taken for an id.
      const { status, updated } = await changeStatuses(authorOf(call), call.body, call.userRole === 'viewer');
      return { success: true, updated, message: `${updated} requests updated to ${status}` };
    },
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests/:id/save-as-vendor',
    failure: 'Failed to save as vendor',
    // Takes no body: the payee's name and Zelle details come from the stored request.
    handle: async (call) => ({ success: true, vendor: await saveAsVendor(authorOf(call), requestId(call)) }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests/:id/convert',
    failure: 'Failed to record the payment',
    // What recordPayment returns is spread into the answer, so a key named `success` in it would
    // replace the one above.
    handle: async (call) => ({
      success: true,
      ...(await recordPayment(authorOf(call), requestId(call), call.body)),
    }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests/:id/pay-via-zelle',
    roles: ['manager', 'accountant'],
    failure: 'Failed to send the Zelle payment',
    handle: async (call) => {
      // Has to come before payViaZelle: what it throws ends the call before a payment is started.
      // It is checked in addition to the two roles named on the route.
      requireLocalPerson(call);
      return { success: true, ...(await payViaZelle(authorOf(call), requestId(call), call.body)) };
    },
  },
  {
    method: 'GET',
    path: '/api/tamrix/categories',
    failure: 'Failed to fetch categories',
    handle: async ({ companyId }) => ({ success: true, categories: await listCategories(companyId) }),
  },

  {
    method: 'POST',
    path: '/api/tamrix/requests/:id/messages',
    failure: 'Failed to add message',
    // The id in the path is the request's, not a message's. An empty message is answered with 400,
    // while a single space counts as text.
    handle: async (call) => ({
      success: true,
      message: await addMessage(authorOf(call), requestId(call), call.body),
    }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/requests/:id/attachments',
    // Files of 10 MB, as Base64.
    bodyLimit: 15 * 1024 * 1024,
    failure: 'Failed to upload attachment',
    // Base64 turns 3 bytes into 4 characters, so a file of 10 MB (10,485,760 bytes) arrives as
    // 13,981,014 characters. The limit of 15,728,640 leaves room for that and for the names and
    // JSON around it.
    handle: async (call) => ({
      success: true,
      attachment: await uploadFile(authorOf(call), requestId(call), call.body),
    }),
  },
  {
    method: 'GET',
    path: '/api/tamrix/attachments/:id/download',
    failure: 'Failed to download attachment',
    // The read is passed as a function, so answerStoredFile decides when it runs, and a bad id is
    // also met inside it. The answer is the file and not a JSON object like the others.
    handle: (call) => answerStoredFile(call, () => readFile(call.companyId, fileId(call))),
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/attachments/:id',
    failure: 'Failed to delete attachment',
    // The path names the attachment without its request, so the company in the author is what ties
    // it to its owner. Another company's attachment is answered with 404.
    handle: async (call) => {
      await deleteFile(authorOf(call), fileId(call));
      return { success: true, message: 'Attachment deleted' };
    },
  },

  {
    method: 'GET',
    path: '/api/tamrix/approval-chains',
    failure: 'Failed to fetch approval chains',
    // Reading the chains has no `managers` rule. Changing them has, because they decide whose
    // approval an amount needs.
    handle: async ({ companyId }) => ({ success: true, chains: await listChains(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/approval-chains',
    ...managers,
    failure: 'Failed to create approval chain',
    // `...managers` adds both the role and the wording of the refusal, so a bookkeeper who tries
    // this gets 403 with that sentence.
    handle: async (call) => ({ success: true, chain: await createChain(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/tamrix/approval-chains/:id',
    ...managers,
    failure: 'Failed to update approval chain',
    // Answers with a message and not with the changed chain, so a page that shows its steps has to
    // fetch the list again.
    handle: async (call) => {
      await changeChain(authorOf(call), chainId(call), call.body);
      return { success: true, message: 'Approval chain updated' };
    },
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/approval-chains/:id',
    ...managers,
    failure: 'Failed to delete approval chain',
    handle: async (call) => {
      await deleteChain(authorOf(call), chainId(call));
      return { success: true, message: 'Approval chain deleted' };
    },
  },

  {
    method: 'GET',
    path: '/api/tamrix/quick-links',
    failure: 'Failed to fetch quick links',
    handle: async ({ companyId }) => ({ success: true, quick_links: await listQuickLinks(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/quick-links',
    failure: 'Failed to create quick link',
    handle: async (call) => ({ success: true, quick_link: await createQuickLink(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/tamrix/quick-links/:id',
    failure: 'Failed to update quick link',
    // A body with just `is_active` leaves label, address and colour as they were, and the whole
    // link comes back.
    handle: async (call) => ({
      success: true,
      quick_link: await changeQuickLink(authorOf(call), linkId(call), call.body),
    }),
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/quick-links/:id',
    failure: 'Failed to delete quick link',
    handle: async (call) => {
      await deleteQuickLink(authorOf(call), linkId(call));
      return { success: true, message: 'Quick link deleted' };
    },
  },
  {
    method: 'GET',
    path: '/api/tamrix/settings',
    // The settings come without the `success` flag that the other JSON answers have, so a caller
    // can't test for it here.
    handle: async ({ companyId }) => ({ settings: await loadTamrixSettings(companyId) }),
  },
  {
    method: 'PUT',
    path: '/api/tamrix/settings',
    ...managers,
    failure: 'Failed to save Tamrix settings',
    // Under the same rule as the approval chains. The answer holds the settings as
    // saveDeskSettings returns them, so the page needn't load them again.
    handle: async (call) => ({ success: true, settings: await saveDeskSettings(authorOf(call), call.body) }),
  },
];
