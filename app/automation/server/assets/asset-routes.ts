/*
 * Maps HTTP requests on fixed assets to the functions that keep the register and the depreciation.
 * Handlers hold no rules of their own: they take the author, the asset's id and the raw body from
 * the call, pass them on and shape the answer. Checking the body is left to the functions called.
 */
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { addAsset, changeAsset, deleteAsset, readRegister } from './assets.ts';
import {
  generateSchedule,
  missingAsset,
  postDepreciation,
  postDueDepreciation,
  readSchedule,
  takeBackDepreciation,
} from './depreciation.ts';

/**
 * An id that cannot be read is answered with the same message as an asset that does not exist.
 */
const assetId = (call: CompanyCall) => pathId(call, missingAsset);

export const assetRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accountant/fixed-assets',
    // The company may be another than the current one, so companyToRead decides on access before
    // anything is read.
    handle: async (call) => readRegister(await companyToRead(call, call.query.companyId)),
  },
  {
    method: 'POST',
    path: '/api/accountant/fixed-assets',
    handle: async (call) => created({ asset: await addAsset(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/fixed-assets/:id',
    handle: async (call) => ({ asset: await changeAsset(authorOf(call), assetId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/fixed-assets/:id',
    handle: async (call) => {
      await deleteAsset(authorOf(call), assetId(call));
      return { message: 'Asset deleted' };
    },
  },
  {
    method: 'GET',
    path: '/api/fixed-assets/:id/schedule',
    // This reads by the current company, so another company's asset gives an empty list rather
    // than a 404.
    handle: ({ companyId, params }) => readSchedule(companyId, readId(params.id)),
  },
  {
    method: 'POST',
    path: '/api/fixed-assets/:id/generate-schedule',
    handle: async (call) => ({ periods: await generateSchedule(authorOf(call), assetId(call)) }),
  },
  {
    method: 'POST',
    path: '/api/fixed-assets/:id/post-depreciation',
    handle: (call) => postDepreciation(authorOf(call), assetId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/fixed-assets/post-due',
    // The assets are named in the body, so this path has no id.
    handle: (call) => postDueDepreciation(authorOf(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/fixed-assets/:id/take-back-depreciation',
    handle: async (call) => {
      const { reopenedYears } = await takeBackDepreciation(authorOf(call), assetId(call), call.body);
      return { message: 'Depreciation taken back', reopenedYears };
    },
  },
];
