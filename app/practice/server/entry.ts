import type { Area } from '../../frame/server/area.ts';
import { clientRoutes } from './remote/clients/client-routes.ts';
import { pairingRoutes } from './remote/clients/pairing-routes.ts';
import { proxyRoute } from './remote/clients/proxy.ts';
import { grantRoutes } from './remote/grants/grant-routes.ts';
import { runRelayAgent } from './remote/relay/relay-agent.ts';
import { relayRoutes } from './remote/relay/relay-routes.ts';
import { remoteCallerRules } from './remote-callers.ts';
import { schema } from './schema.ts';
import { workspaceRoutes } from './workspace/workspace-routes.ts';
import { workspaceSchema } from './workspace/workspace-schema.ts';

export const area: Area = {
  name: 'practice',
  schema: [...schema, ...workspaceSchema],
  routes: [...workspaceRoutes, ...grantRoutes, ...relayRoutes, ...clientRoutes, ...pairingRoutes, proxyRoute],
  callers: remoteCallerRules,
  accompany: runRelayAgent,
};
