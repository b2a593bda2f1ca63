/*
 * Maps the requests of the supplier screens to the functions that read and write suppliers and
 * their usual commission rates. Each handler passes on the company of the call, which limits what
 * can be seen or changed. Reads and the deletion of a rate get the shared database, whereas adding
 * a supplier and saving a rate open transactions of their own.
 */
import { database } from '../../../frame/server/database.ts';
import { Answer, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { listDepositAccounts } from '../travel-accounts.ts';
import { addSupplier, deleteRate, listRates, listSuppliers, readBootstrap, saveRate } from './suppliers.ts';

export const supplierRoutes: Route[] = [
  { method: 'GET', path: '/api/travel/bootstrap', handle: ({ companyId }) => readBootstrap(database, companyId) },
  { method: 'GET', path: '/api/travel/suppliers', handle: ({ companyId }) => listSuppliers(database, companyId) },
  {
    method: 'POST',
    path: '/api/travel/suppliers',
    handle: async ({ companyId, body }) => {
      // isNew only decides between 201 and 200 and is kept out of the body, so adding a known
      // supplier again succeeds and returns its id.
      const { isNew, ...supplier } = await addSupplier(companyId, body);
      return new Answer(isNew ? 201 : 200, supplier);
    },
  },
  {
    method: 'GET',
    path: '/api/travel/supplier-commission-rates',
    handle: ({ companyId }) => listRates(database, companyId),
  },
  {
    method: 'POST',
    path: '/api/travel/supplier-commission-rates',
    handle: async ({ companyId, body }) => created(await saveRate(companyId, body)),
  },
  {
    method: 'DELETE',
    path: '/api/travel/supplier-commission-rates/:id',
    handle: async (call) => {
      // An id that is absent and one of another company get the same "not found".
      await deleteRate(database, call.companyId, pathId(call, 'Rate not found'));
      return { message: 'Rate deleted' };
    },
  },
  { method: 'GET', path: '/api/travel/deposit-accounts', handle: ({ companyId }) => listDepositAccounts(companyId) },
];
