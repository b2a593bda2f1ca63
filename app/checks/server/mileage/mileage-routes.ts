import { refusalOf } from '../../../frame/server/answers.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { changeTrip, createTrip, deleteTrip, missingTrip, readMileage, summarizeMileage } from './mileage.ts';
import { importMileage, previewMileage } from './mileage-import.ts';
import { recordTripExpense } from './trip-expense.ts';

const tripId = (call: CompanyCall) => pathId(call, missingTrip);

export const mileageRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/mileage',
    failure: 'Failed to fetch mileage logs',
    handle: ({ companyId, query }) => readMileage(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/mileage/summary',
    failure: 'Failed to fetch mileage summary',
    handle: ({ companyId, query }) => summarizeMileage(companyId, query.year),
  },
  {
    method: 'POST',
    path: '/api/mileage',
    failure: 'Failed to create mileage log',
    handle: async (call) => created({ success: true, mileage: await createTrip(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/mileage/:id',
    failure: 'Failed to update mileage log',
    handle: async (call) => ({ success: true, mileage: await changeTrip(authorOf(call), tripId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/mileage/:id',
    failure: 'Failed to delete mileage log',
    handle: async (call) => {
      await deleteTrip(authorOf(call), tripId(call));
      return { success: true, message: 'Mileage log deleted' };
    },
  },
  {
    method: 'POST',
    path: '/api/mileage/:id/create-expense',
    failure: 'Failed to create mileage expense',
    handle: async (call) => {
      const expense = await recordTripExpense(authorOf(call), tripId(call), call.body);
      return { success: true, message: `Mileage expense of $${expense.amount} recorded`, ...expense };
    },
  },
  {
    method: 'POST',
    path: '/api/mileage/import/preview',
    access: 'upload',
    fileLimit: 20 * 1024 * 1024,
    failure: 'The file could not be read',
    handle: ({ companyId, files }) => tellSuccess(async () => ({ trips: await previewMileage(companyId, files[0]) })),
  },
  {
    method: 'POST',
    path: '/api/mileage/import/commit',
    bodyLimit: 20 * 1024 * 1024,
    failure: 'Mileage import failed',
    handle: (call) => tellSuccess(() => importMileage(authorOf(call), call.body)),
  },
];

/** Programs that import tell by `success` how it went, in refusals too. */
async function tellSuccess(work: () => Promise<object>): Promise<object> {
  try {
    return { success: true, ...(await work()) };
  } catch (error) {
    const refusal = refusalOf(error);
    throw refusal ? new Refusal(refusal.status, refusal.message, { success: false, ...refusal.flags }) : error;
  }
}
