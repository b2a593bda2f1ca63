/*
 * Gathers what the practice brings to the server into one `Area`: tables, routes, rules for remote
 * callers and the relay agent. The workspace and the remote access each supply their own lists,
 * which are spread into one flat array. `proxyRoute` is a single route and goes in as it is.
 */
import type { Area } from '../../frame/server/area.ts';
import { offerAccessThrough } from '../../tax-center/server/package/access-offer.ts';
import { clientRoutes } from './remote/clients/client-routes.ts';
import { pairingRoutes } from './remote/clients/pairing-routes.ts';
import { proxyRoute } from './remote/clients/proxy.ts';
import { staffRoutes } from './remote/clients/staff.ts';
import { grantRoutes } from './remote/grants/grant-routes.ts';
import { networkRoutes } from './remote/grants/network-routes.ts';
import { packageAccess } from './remote/grants/package-access.ts';
import { remoteDataRoutes } from './remote/grants/remote-data.ts';
import { runRelayAgent } from './remote/relay/relay-agent.ts';
import { relayRoutes } from './remote/relay/relay-routes.ts';
import { remoteCallerRules } from './remote-callers.ts';
import { schema } from './schema.ts';
import { workspaceRoutes } from './workspace/workspace-routes.ts';
import { workspaceSchema } from './workspace/workspace-schema.ts';

export const area: Area = {
  name: 'practice',
  schema: [...schema, ...workspaceSchema],
  routes: [
    ...workspaceRoutes,
    ...grantRoutes,
    ...relayRoutes,
    ...clientRoutes,
    ...pairingRoutes,
    proxyRoute,
    ...staffRoutes,
    ...networkRoutes,
    ...remoteDataRoutes,
  ],
  callers: remoteCallerRules,
  accompany: runRelayAgent,
  // The arrow puts the call off until `connect` is run; importing this module does not offer any
  // access yet.
  connect: () => offerAccessThrough(packageAccess),
};
