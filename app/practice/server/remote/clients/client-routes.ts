/*
 * Lists the clients a user may work for and lets that user mark one as just used or end it. Both
 * changes first pass through one check, which yields the connection's id or throws, so the updates
 * themselves need no further condition on the user.
 */
import { requireLocalPerson } from '../../../../frame/server/access/guards.ts';
import { query } from '../../../../frame/server/database.ts';
import { forbidden, notFound } from '../../../../frame/server/refusal.ts';
import { pathId, type Route, type SignedInCall } from '../../../../frame/server/routes.ts';
import { clientsOfUser, findClient } from './connections.ts';

export const notAssigned = 'You are not assigned to this client';

export const clientRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accountant-access/clients',
    access: 'signedIn',
    failure: 'Failed to list clients',
    handle: async (call) => {
      requireLocalPerson(call);
      const { rows } = await query<{ client_only_staff: boolean }>(
        'SELECT client_only_staff FROM users WHERE id = $1',
        [call.user.id],
      );
      return { clients: await clientsOfUser(call.user.id), clientOnlyStaff: rows[0]?.client_only_staff ?? false };
    },
  },
  {
    method: 'POST',
    path: '/api/accountant-access/touch/:connectionId',
    access: 'signedIn',
    failure: 'Failed to update access time',
    handle: async (call) => {
      const id = await usableConnection(call);
      await query('UPDATE accountant_connections SET last_accessed_at = now() WHERE id = $1', [id]);
      return { success: true };
    },
  },
  {
    method: 'DELETE',
    path: '/api/accountant-access/disconnect/:connectionId',
    access: 'signedIn',
    failure: 'Failed to disconnect',
    handle: async (call) => {
      const id = await usableConnection(call);
      // The row stays, so that pairing again through rememberClient can revive it under the same
      // id, with its assignments.
      await query('UPDATE accountant_connections SET is_active = false, disconnected_at = now() WHERE id = $1', [id]);
      return { success: true, message: 'Disconnected from client' };
    },
  },
];

async function usableConnection(call: SignedInCall): Promise<number> {
  requireLocalPerson(call);
  const connection = await findClient(call.user.id, pathId(call, 'Connection not found', 'connectionId'));
  // The order matters: to strangers an existing connection looks just like a missing one, while a
  // colleague without an assignment learns that it exists and gets a 403. An undefined connection
  // ends here too.
  if (!connection?.may_use && !connection?.is_colleague) throw notFound('Connection not found');
  if (!connection.may_use) throw forbidden(notAssigned);
  return connection.id;
}
