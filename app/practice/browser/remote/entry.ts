// What remote access offers to the page, on both sides of it.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { clientBooks, fill } from '../../../frame/browser/places.ts';
import { isAtHome } from '../../../frame/browser/requests/remote-client.ts';
import { isManager, state } from '../../../frame/browser/state.ts';
import { readConnectedClients } from './connected-clients.ts';

/**
 * Each of these imports its module when called. The browser runs a module once and hands the same
 * instance to later calls, so what a module holds, such as the staff list in client-staff.ts,
 * outlives a single showing.
 */
const mode = () => import('./client-mode.ts');
const dashboard = () => import('./client-dashboard.ts');
const invitations = () => import('./settings/invitations.ts');
const relay = () => import('./settings/relay-panel.ts');
const network = () => import('./settings/private-network.ts');
const clients = () => import('./settings/connected-clients.ts');
const staff = () => import('./settings/client-staff.ts');
const database = () => import('./settings/remote-database.ts');

/**
 * Shared by the sections about people and connections. The last entry under settings stands under
 * 'database' instead.
 */
const section = 'accountant-access';
/** Administrators alone decide who gets into the books; the server knows them. */
const administers = () => isAtHome() && ((state.role ?? 'admin') === 'admin' || state.user?.isPrimaryAdmin === true);
/**
 * A role that isn't set counts as 'admin', here as in the test above, so a missing role doesn't
 * hide the section. 'viewer' and 'contractor' are turned away.
 */
const worksInBooks = () => isAtHome() && !['viewer', 'contractor'].includes(state.role ?? 'admin');

/**
 * The functions above go in uncalled, so building this object imports none of the modules behind
 * them. The strings given to offer() are names of exports: whoever renames an export has to rename
 * it here as well.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'clientStaffModal', load: staff },
    { id: 'connectionProfileModal', load: database },
  ],
  settings: [
    {
      section,
      title: 'Who can open these books from outside',
      isOffered: administers,
      // The import is awaited first, so a failed import rejects this promise just as a failure of
      // the panel itself does.
      show: async (container) => (await relay()).showRelayPanel(container),
    },
    {
      section,
      title: 'Invite Your Accountant',
      isOffered: administers,
      show: async (container) => (await invitations()).showInvitations(container),
    },
    {
      section,
      title: 'Private network (VPN)',
      isOffered: administers,
      show: async (container) => (await network()).showPrivateNetwork(container),
    },
    {
      section,
      title: 'Connect to a client',
      isOffered: worksInBooks,
      show: async (container) => (await clients()).showConnectedClients(container),
    },
    {
      section,
      title: 'Client staff',
      isOffered: administers,
      show: async (container) => (await staff()).showClientStaff(container),
    },
    {
      section: 'database',
      title: 'This database from elsewhere',
      // Goes by isManager() and not by the role tests above, so changing those doesn't change who
      // is offered this section.
      isOffered: () => isAtHome() && isManager(),
      show: async (container) => (await database()).showRemoteDatabase(container),
    },
  ],
  tiles: [
    {
      id: 'remoteClientDashboard',
      isWide: true,
      // While isAtHome() holds, this yields false and the dashboard module isn't imported.
      fill: async (tile) => !isAtHome() && (await dashboard()).loadRemoteClientDashboard(tile),
    },
  ],
  published: [
    offer(dashboard, 'displayRemoteClientTransactions', 'remoteAwareApiCall', 'updateRemoteClientDashboard'),
    offer(mode, 'exitRemoteClientMode', 'selectClientCompany', 'showRemoteModeBanner'),
    offer(
      invitations,
      'copyToClipboard',
      'createAccountantInvitation',
      'displayActiveAccountants',
      'displayPendingInvitations',
      'loadAccountantInvitations',
      'revokeAccountantAccess',
      'revokeAccountantInvitation',
    ),
    offer(relay, 'loadRelayPanel', 'revokeRelayConnection', 'toggleRelayConnection'),
    offer(network, 'checkTailscaleStatus', 'runTailscaleShare'),
    offer(clients, 'acceptClientInvitation', 'disconnectFromClient', 'displayConnectedClients', 'loadConnectedClients'),
    offer(
      staff,
      'closeClientStaffModal',
      'deactivateClientStaff',
      'loadClientStaff',
      'openClientStaffAssignments',
      'showAddClientStaffModal',
      'toggleClientStaffAllAccess',
    ),
    offer(
      database,
      'copyConnectionLink',
      'deleteConnectionProfile',
      'displayConnectionProfiles',
      'downloadConnectionFile',
      'editConnectionProfile',
      'loadConnectionProfiles',
      'openConnectionProfileModal',
      'testConnectionProfile',
      'toggleRemoteAccess',
    ),
  ],
  fills: [
    fill(clientBooks, {
      read: readConnectedClients,
      // Hands on the boolean of openClient: false means that the client's books weren't opened.
      open: async (client) => (await mode()).openClient(client),
      // leaveEndedClient returns at once unless the mode is on, so a call that comes after the
      // user has gone home changes nothing. Otherwise it marks the dirty forms clean before it
      // leaves.
      leave: async (reason) => (await mode()).leaveEndedClient(reason),
    }),
  ],
};
