/*
 * Builds the four routes that list, create, change and delete the contacts of a customer or
 * vendor. The kind passed in decides the path, the wording and the tables used. Each handler takes
 * the company from the call and the ids from the path, then leaves the work to the contact
 * functions.
 */
import { database } from '../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import {
  type ContactKind,
  createContact,
  deleteContact,
  readContacts,
  updateContact,
  vendorContacts,
} from './contacts.ts';

export function contactRoutes(kind: ContactKind): Route[] {
  const path = `/api/${kind.party.table}/:id/contacts`;
  // Compared by identity, so a copy of `vendorContacts` would get the customers' wording.
  const noun = kind === vendorContacts ? 'vendor contact' : 'contact';
  const partyId = (call: CompanyCall) => pathId(call, `${kind.party.word} not found`);
  const contactId = (call: CompanyCall) => pathId(call, 'Contact not found', 'contactId');
  return [
    {
      method: 'GET',
      path,
      failure: `Failed to list ${noun}s`,
      // Reads without looking up the party first: an id that the company does not have gives an
      // empty list, whereas creating under it is refused.
      handle: async (call) => ({ contacts: await readContacts(database, kind, call.companyId, partyId(call)) }),
    },
    {
      method: 'POST',
      path,
      failure: `Failed to create ${noun}`,
      handle: async (call) => created({ contact: await createContact(kind, call.companyId, partyId(call), call.body) }),
    },
    {
      method: 'PUT',
      path: `${path}/:contactId`,
      failure: `Failed to update ${noun}`,
      handle: async (call) => ({
        contact: await updateContact(kind, call.companyId, partyId(call), contactId(call), call.body),
      }),
    },
    {
      method: 'DELETE',
      path: `${path}/:contactId`,
      failure: `Failed to delete ${noun}`,
      handle: async (call) => {
        await deleteContact(kind, call.companyId, partyId(call), contactId(call));
        return { success: true };
      },
    },
  ];
}
