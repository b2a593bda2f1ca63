/*
 * Lets a company's administrators invite an accountant into its books, list the invitations and
 * withdraw one. Those handlers pass requireAdministrator before they touch an invitation, while
 * the installation's own details are open to whoever is signed in. An invitation is saved first,
 * then read back, and only then mailed, so the code sent out is one that the database holds.
 */
import { limitRequests } from '../../../../admin/server/attempts.ts';
import { textOrNull, validateEmail } from '../../../../frame/common/field-rules.ts';
import { companyToRead } from '../../../../frame/server/access/guards.ts';
import { actorOf } from '../../../../frame/server/audit.ts';
import { query } from '../../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../../frame/server/refusal.ts';
import { saveOnce } from '../../../../frame/server/request-keys.ts';
import { type CompanyCall, type Route, readId } from '../../../../frame/server/routes.ts';
import { getTailscaleIP, shownInstallationId } from '../identity.ts';
import { startRelayAgent } from '../relay/relay-agent.ts';
import { getRelayConfig } from '../relay/relay-config.ts';
import { requireAdministrator } from './administrators.ts';
import { mailInvitation } from './invitation-mail.ts';
import { createInvitation, type Invitation } from './invitations.ts';
import { revokeInvitation } from './revocation.ts';

export const grantRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accountant-access/installation-info',
    access: 'signedIn',
    failure: 'Failed to get installation info',
    handle: async () => {
      const tailscaleIP = getTailscaleIP();
      return { installationId: await shownInstallationId(), tailscaleIP, hasTailscale: tailscaleIP !== null };
    },
  },
  {
    method: 'POST',
    path: '/api/accountant-access/invite',
    failure: 'Failed to create invitation',
    handle: invite,
  },
  {
    method: 'GET',
    path: '/api/accountant-access/invitations',
    failure: 'Failed to list invitations',
    handle: async (call) => {
      await requireAdministrator(call, call.companyId);
      const invitations = await listInvitations(call.companyId);
      // Only the status counts here, not expires_at. A revoked invitation is in the full list but
      // in neither of these two.
      const having = (status: string) => invitations.filter((invitation) => invitation.status === status);
      return { invitations, pending: having('pending'), accepted: having('accepted') };
    },
  },
  {
    method: 'DELETE',
    path: '/api/accountant-access/invitations/:id',
    failure: 'Failed to revoke invitation',
    handle: revoke,
  },
];

async function invite(call: CompanyCall): Promise<object> {
  const { companyId: named, accountantEmail, accessLevel, notes } = call.body;
  const companyId = await companyToRead(call, named);
  // Asked for the company that companyToRead answered, which is also the one the invitation is
  // saved for. It may be another than call.companyId, so checking that one would prove nothing.
  await requireAdministrator(call, companyId);
  const email = textOrNull(accountantEmail);
  if (!validateEmail(email)) throw badRequest("Please enter the accountant's e-mail address.");
  if (accessLevel !== 'full' && accessLevel !== 'read_only')
    throw badRequest('Please choose whether the accountant may change the books or only look at them.');
  // Anybody may register and create a company, and the mail goes out in the name of this installation.
  await limitRequests([{ key: `accountant invitations ${call.user.id}`, most: 50 }]);
  // Turns true only when saveOnce runs the callback. Where it answers with an id saved earlier,
  // this stays false and no second mail goes out.
  let isNew = false;
  const saved = await saveOnce(companyId, call.body, async (client) => {
    isNew = true;
    const fields = { companyId, email: email!, accessLevel, notes: textOrNull(notes) } as const;
    return { id: (await createInvitation(client, actorOf(call), fields)).id };
  });
  // What saveOnce gives back holds the id alone, so the code and the expiry are read from the row,
  // for a repeated request just as for a new one.
  const { rows } = await query<Invitation>('SELECT * FROM accountant_invitations WHERE id = $1', [saved.id]);
  const invitation = rows[0]!;
  const config = await getRelayConfig();
  // The mail names the relay connection if the relay is enabled and is_home holds, otherwise the
  // Tailscale address. With neither, the place is null and the mail tells the accountant to ask
  // for it.
  const connectionId = config?.enabled && config.is_home ? config.connection_id : null;
  // Not awaited, so the answer doesn't wait for the agent to start.
  void startRelayAgent();
  const emailSent = isNew && (await mailInvitation(invitation, connectionId ?? getTailscaleIP()));
  return {
    invitation: {
      id: invitation.id,
      invitationCode: invitation.invitation_code,
      accountantEmail: invitation.accountant_email,
      accessLevel: invitation.access_level,
      expiresAt: invitation.expires_at,
    },
    connectionId,
    tailscaleIP: getTailscaleIP(),
    emailSent,
  };
}

/**
 * Names just two of the selected columns; the rows carry the others as well, and the page receives
 * them all.
 */
interface ListedInvitation {
  id: number;
  status: string;
}

async function listInvitations(companyId: number): Promise<ListedInvitation[]> {
  // Rows without a grant_kind count as 'accountant', so only those of another kind are left out.
  // The id settles the order of invitations created at the same moment.
  const { rows } = await query<ListedInvitation>(
    `SELECT id, accountant_email, invitation_code, tailscale_ip, access_level, created_at, expires_at, accepted_at, status,
       notes
     FROM accountant_invitations WHERE company_id = $1 AND COALESCE(grant_kind, 'accountant') = 'accountant'
     ORDER BY created_at DESC, id DESC`,
    [companyId],
  );
  return rows;
}

async function revoke(call: CompanyCall): Promise<object> {
  await requireAdministrator(call, call.companyId);
  // An id that reads as null equals no row in SQL, so it ends as not found, just like an
  // invitation of another company or kind. revokeInvitation is thus handed only rows of the
  // company whose administrator was checked.
  const { rows } = await query<Invitation>(
    `SELECT * FROM accountant_invitations
     WHERE id = $1 AND company_id = $2 AND COALESCE(grant_kind, 'accountant') = 'accountant'`,
    [readId(call.params.id), call.companyId],
  );
  if (!rows[0]) throw notFound('Invitation not found');
  await revokeInvitation(call, rows[0]);
  return { success: true, message: 'Invitation revoked' };
}
