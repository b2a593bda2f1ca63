// What belongs to one contract: its obligations, modifications, estimates and invoices.
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import type { ListedContract } from '../../common/revenue/contracts.ts';
import { _getOwnedContractOrFail } from './contracts.ts';
import { changeEstimate, createEstimate, deleteEstimate, listEstimates } from './estimates.ts';
import { bindInvoice, listEligibleInvoices, listLinks, reconcileContract, unbindInvoice } from './invoice-links.ts';
import {
  applyModification,
  changeModification,
  deleteModification,
  listModifications,
  proposeModification,
} from './modifications.ts';
import {
  allocatePrice,
  changeObligation,
  createObligation,
  deleteObligation,
  listObligations,
  reportProgress,
} from './obligations.ts';
import { noContract } from './planning.ts';

/**
 * No parameter name is passed, so this one reads the plain `:id` of the path, the contract itself.
 */
const contractId = (call: CompanyCall) => pathId(call, noContract);
/**
 * The last argument has to match the placeholder in the route's path: `oid` here for `:oid`, and
 * likewise `mid`, `vid` and `lid` below. Rename one and the other must follow.
 */
const obligationId = (call: CompanyCall) => pathId(call, 'Obligation not found', 'oid');
const modificationId = (call: CompanyCall) => pathId(call, 'Modification not found', 'mid');
const estimateId = (call: CompanyCall) => pathId(call, 'Variable consideration not found', 'vid');
const linkId = (call: CompanyCall) => pathId(call, 'Link not found', 'lid');
const path = '/api/revenue-recognition/contracts/:id';

/** For routes that read or delete what the contract has, after it was found among the company's. */
const ofContract = async <T>(call: CompanyCall, work: (contract: ListedContract) => Promise<T>): Promise<T> =>
  work(await _getOwnedContractOrFail(database, contractId(call), call.companyId));

/**
 * Ownership of the contract is settled in one of two ways. Some handlers go through ofContract;
 * the others hand the company and the contract id to the called function, and those for
 * obligations look the contract up again inside their own transaction.
 */
export const obligationRoutes: Route[] = [
  {
    method: 'GET',
    path: `${path}/obligations`,
    failure: 'Failed to list obligations',
    // The query behind this filters by contract id alone, so the lookup in ofContract is what
    // keeps another company's obligations out of the answer.
    handle: (call) => ofContract(call, ({ id }) => listObligations(database, id)),
  },
  {
    method: 'POST',
    path: `${path}/obligations`,
    failure: 'Failed to create obligation',
    // No ofContract here: createObligation holds the contract for the company itself, in the same
    // transaction as the insert.
    handle: async (call) => created(await createObligation(authorOf(call), contractId(call), call.body)),
  },
  {
    method: 'PUT',
    path: `${path}/obligations/:oid`,
    failure: 'Failed to update obligation',
    // Answers the obligation as it is read again after any new planning, not as the body described
    // it.
    handle: (call) => changeObligation(authorOf(call), contractId(call), obligationId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/obligations/:oid`,
    failure: 'Failed to delete obligation',
    // The deletion resolves to nothing, so the answer is built here, and is reached only if no
    // refusal was thrown on the way.
    handle: async (call) => {
      await deleteObligation(authorOf(call), contractId(call), obligationId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/allocate`,
    failure: 'Failed to allocate',
    // allocatePrice resolves to a finished sentence, which goes out as the message.
    handle: async (call) => ({ message: await allocatePrice(authorOf(call), contractId(call), call.body) }),
  },
  {
    method: 'POST',
    path: `${path}/progress`,
    failure: 'Failed to save the progress',
    // Answers as created even when the report changes nothing; `id` and `entry` are then null and
    // the message says so.
    handle: async (call) => created(await reportProgress(authorOf(call), contractId(call), call.body)),
  },
  {
    method: 'GET',
    path: `${path}/modifications`,
    failure: 'Failed to list modifications',
    handle: (call) => ofContract(call, ({ id }) => listModifications(database, id)),
  },
  {
    method: 'POST',
    path: `${path}/modifications`,
    failure: 'Failed to create modification',
    handle: async (call) => created(await proposeModification(authorOf(call), contractId(call), call.body)),
  },
  {
    method: 'PATCH',
    path: `${path}/modifications/:mid`,
    failure: 'Failed to update modification',
    // Both ids come from the path, so an id in the body does not choose the modification.
    handle: (call) => changeModification(authorOf(call), contractId(call), modificationId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/modifications/:mid`,
    failure: 'Failed to delete modification',
    handle: async (call) => {
      await deleteModification(authorOf(call), contractId(call), modificationId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/modifications/:mid/apply`,
    failure: 'Failed to apply modification',
    // Whatever applyModification resolves to is answered under `changed`.
    handle: async (call) => ({
      changed: await applyModification(authorOf(call), contractId(call), modificationId(call)),
    }),
  },
  {
    method: 'GET',
    path: `${path}/variable-consideration`,
    failure: 'Failed to list variable consideration',
    handle: (call) => ofContract(call, ({ id }) => listEstimates(database, id)),
  },
  {
    method: 'POST',
    path: `${path}/variable-consideration`,
    failure: 'Failed to create variable consideration',
    // Estimates get the company id instead of an author, so no actor is passed on from here.
    handle: async (call) => created(await createEstimate(call.companyId, contractId(call), call.body)),
  },
  {
    method: 'PUT',
    path: `${path}/variable-consideration/:vid`,
    failure: 'Failed to update variable consideration',
    handle: (call) => changeEstimate(call.companyId, contractId(call), estimateId(call), call.body),
  },
  {
    method: 'DELETE',
    path: `${path}/variable-consideration/:vid`,
    failure: 'Failed to delete variable consideration',
    // The estimate's id is read inside the callback, after the contract was found. A request with
    // a wrong contract is therefore refused for the contract first, whatever its `:vid` holds.
    handle: (call) =>
      ofContract(call, async ({ id }) => {
        await deleteEstimate(database, id, estimateId(call));
        return { success: true };
      }),
  },
  {
    method: 'GET',
    path: `${path}/eligible-invoices`,
    failure: 'Failed to list eligible invoices',
    // Passes the whole listed contract, where the lists above need only its id.
    handle: (call) => ofContract(call, (contract) => listEligibleInvoices(database, contract)),
  },
  {
    method: 'GET',
    path: `${path}/links`,
    failure: 'Failed to list links',
    handle: (call) => ofContract(call, (contract) => listLinks(database, contract)),
  },
  {
    method: 'POST',
    path: `${path}/link-invoice`,
    failure: 'Failed to link invoice',
    handle: async (call) => created(await bindInvoice(call.companyId, contractId(call), call.body)),
  },
  {
    method: 'DELETE',
    path: `${path}/links/:lid`,
    failure: 'Failed to delete link',
    // As with estimates, the contract is looked up before the link's id is read, and its own id
    // limits what unbindInvoice is asked to remove.
    handle: (call) =>
      ofContract(call, async ({ id }) => {
        await unbindInvoice(database, id, linkId(call));
        return { success: true };
      }),
  },
  {
    method: 'GET',
    path: `${path}/reconciliation`,
    failure: 'Failed to compute reconciliation',
    handle: (call) => ofContract(call, (contract) => reconcileContract(database, contract)),
  },
];
