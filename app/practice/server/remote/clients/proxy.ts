// Carries what an accountant's page asks of a client's books to the client's installation.
import { fieldsOf, textOrNull } from '../../../../frame/common/field-rules.ts';
import { requireLocalPerson } from '../../../../frame/server/access/guards.ts';
import { forbidden, Refusal } from '../../../../frame/server/refusal.ts';
import { type Route, readId, type SignedInCall } from '../../../../frame/server/routes.ts';
import { isRemoteEndpointEverAllowed } from '../../remote-allow-list.ts';
import { callClient } from './call-client.ts';
import { notAssigned } from './client-routes.ts';
import { findClientAt, placeOf } from './connections.ts';
import { passOn } from './passing-on.ts';

export const proxyRoute: Route = {
  method: 'POST',
  path: '/api/accountant-access/proxy',
  access: 'signedIn',
  handle: carry,
};

const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

async function carry(call: SignedInCall): Promise<unknown> {
  requireLocalPerson(call);
  const { clientIP, relayConnectionId, transport, targetCompanyId, endpoint, method, body } = fieldsOf(call.body);
  const sent = methods.find((each) => each === String(method ?? 'GET').toUpperCase());
  if (!sent || !isRemoteEndpointEverAllowed(endpoint)) throw forbidden('Endpoint not allowed for remote access');
  const companyId = readId(targetCompanyId);
  const address = transport === 'relay' ? null : (textOrNull(clientIP) ?? '');
  const connection = await findClientAt(call.user.id, address, textOrNull(relayConnectionId), companyId);
  // Both lead the page back to the accountant's own books.
  if (!connection?.may_use && !connection?.is_colleague)
    throw new Refusal(404, 'Connection not found', { accessEnded: true });
  if (!connection.may_use) throw forbidden(notAssigned, { accessEnded: true });
  // Left to choose, the client's server might open another company of that place, which the user isn't to see.
  const request = { endpoint: String(endpoint), method: sent, body, companyId: connection.company_id };
  return passOn(call, await callClient(placeOf(connection), request));
}
