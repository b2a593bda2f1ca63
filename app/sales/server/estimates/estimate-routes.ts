/*
 * Maps requests under `/api/estimates` to the functions that read, change, print and bill
 * estimates. `kindRoutes` builds routes from four handlers, and the other entries are written out
 * here. Printing and PDF share one loader, which refuses a missing estimate before anything is
 * drawn. The billing routes pass on the author instead of a bare company id, and answer through
 * `created`.
 */
import type { EstimateRecord } from '../../../documents/common/paper/document-record.ts';
import { generateEstimatePrintHtml } from '../../../documents/common/paper/paper-page.ts';
import { kindRoutes } from '../../../documents/server/kind-routes.ts';
import { generateEstimatePdfBuffer } from '../../../documents/server/paper/document-pdf.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerFile, answerPaper } from '../../../frame/server/downloads.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { loadEstimateForPdf } from '../papers.ts';
import { billDraws, billPercentage, convertEstimate } from './billing.ts';
import { estimateKind } from './estimate-kind.ts';
import { listEstimates, readEstimate, readProgress } from './estimate-reads.ts';
import { changeEstimate, createEstimate, markEstimate } from './estimates.ts';

const estimateId = (call: CompanyCall) => pathId(call, 'Estimate not found');

async function paperRecord(call: CompanyCall): Promise<EstimateRecord> {
  const estimate = await loadEstimateForPdf(call.companyId, estimateId(call));
  if (!estimate) throw notFound('Estimate not found');
  return estimate;
}

async function drawPdf(estimate: EstimateRecord): Promise<Buffer> {
  try {
    // The `await` is needed: a promise returned as it is would reject outside this `try`, and the
    // handling below would be skipped.
    return await generateEstimatePdfBuffer(estimate);
  } catch (error) {
    // A refusal already has its status and message and goes on unchanged. Other errors are logged
    // and become a 500 with their message.
    if (error instanceof Refusal) throw error;
    console.error('An estimate could not be drawn:', error);
    throw new Refusal(500, `Failed to generate PDF: ${(error as Error).message}`);
  }
}

export const estimateRoutes: Route[] = [
  ...kindRoutes(estimateKind, '/api/estimates', {
    list: listEstimates,
    read: readEstimate,
    create: createEstimate,
    change: changeEstimate,
  }),
  {
    method: 'GET',
    path: '/api/estimates/:id/print',
    failure: 'Failed to generate print view',
    handle: async (call) => answerPaper(call, generateEstimatePrintHtml(await paperRecord(call))),
  },
  {
    method: 'GET',
    path: '/api/estimates/:id/pdf',
    handle: async (call) => {
      const estimate = await paperRecord(call);
      // An estimate whose number is missing or empty is downloaded as `Estimate-draft.pdf`.
      const name = `Estimate-${estimate.estimate_number || 'draft'}.pdf`;
      return answerFile(call, { name, type: 'application/pdf', content: await drawPdf(estimate) });
    },
  },
  {
    method: 'GET',
    path: '/api/estimates/:id/progress',
    // Unlike its neighbours, this route has no 404 of its own for an unknown estimate:
    // `readProgress` takes a null id and answers zeros with an empty list.
    handle: (call) => readProgress(call.companyId, readId(call.params.id)),
  },
  {
    method: 'PUT',
    path: '/api/estimates/:id/status',
    failure: 'Failed to update estimate status',
    handle: async (call) => {
      // A request without a body passes undefined, which `markEstimate` refuses as an invalid
      // status.
      const estimate = await markEstimate(call.companyId, estimateId(call), call.body?.status);
      return { message: `Estimate status updated to ${estimate.status}`, estimate };
    },
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/convert',
    failure: 'Failed to convert estimate',
    handle: async (call) => created(await convertEstimate(authorOf(call), estimateId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/progress-invoice',
    failure: 'Failed to create progress invoice',
    handle: async (call) => created(await billPercentage(authorOf(call), estimateId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/invoice-draws',
    failure: 'Failed to invoice draws',
    handle: async (call) => created(await billDraws(authorOf(call), estimateId(call), call.body)),
  },
];
