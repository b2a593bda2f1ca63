/*
 * Connects requests for an invoice's files and notes with the functions that store them. Uploads,
 * downloads and deletions read their ids from the path first, then pass the company or the author
 * on, so that the work is done within one company.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { answerStoredFile } from '../../../frame/server/downloads.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { addAttachment, listAttachments, readAttachment, removeAttachment, saveInvoiceNotes } from './attachments.ts';

const invoiceId = (call: CompanyCall, missing = 'Invoice not found') => pathId(call, missing);
const attachmentId = (call: CompanyCall) => pathId(call, 'Attachment not found', 'attachmentId');

export const attachmentRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/invoices/:id/attachments',
    access: 'upload',
    failure: 'Failed to upload attachment',
    handle: async (call) => {
      // Only the first file in the form field `file` is taken. Without one, undefined goes on, and
      // `addAttachment` has to refuse it.
      const file = call.files.find((each) => each.field === 'file');
      return created(await addAttachment(authorOf(call), invoiceId(call), file));
    },
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/attachments',
    failure: 'Failed to list attachments',
    // No refusal for an invoice of another company: its list is simply empty.
    handle: ({ companyId, params }) => listAttachments(companyId, readId(params.id)),
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/attachments/:attachmentId',
    failure: 'Failed to download attachment',
    handle: (call) => {
      const id = attachmentId(call);
      // Names the attachment, not the invoice, so the message is the same whichever of the two ids
      // is wrong.
      const ofInvoice = invoiceId(call, 'Attachment not found');
      return answerStoredFile(call, () => readAttachment(call.companyId, ofInvoice, id));
    },
  },
  {
    method: 'DELETE',
    path: '/api/invoices/:id/attachments/:attachmentId',
    failure: 'Failed to delete attachment',
    handle: async (call) => {
      const id = attachmentId(call);
      await removeAttachment(authorOf(call), invoiceId(call, 'Attachment not found'), id);
      return { message: 'Attachment deleted successfully' };
    },
  },
  {
    method: 'PATCH',
    path: '/api/invoices/:id/notes',
    failure: 'Failed to update notes',
    handle: (call) => saveInvoiceNotes(call.companyId, invoiceId(call), call.body),
  },
];
