// Who gets into a company's books from outside is for its administrators, signed in here.
import { isAdminOfCompany, isInstallationAdminRequest } from '../../../../frame/server/access/guards.ts';
import { query } from '../../../../frame/server/database.ts';
import { forbidden } from '../../../../frame/server/refusal.ts';
import type { SignedInCall } from '../../../../frame/server/routes.ts';

export async function requireAdministrator(call: SignedInCall, companyId: number): Promise<void> {
  if (await isAdminOfCompany(call, companyId)) return;
  throw forbidden('Only an administrator of this company can decide who gets into its books from outside.');
}

/** Whether other administrators have let somebody in, or wait for somebody whom they have invited. */
export async function othersExpectAccountants(call: SignedInCall): Promise<boolean> {
  if (isInstallationAdminRequest(call)) return false;
  const { rows } = await query(
    `SELECT FROM accountant_invitations invitation
     WHERE (status = 'pending' AND expires_at > now() OR status = 'accepted' AND EXISTS (
         SELECT FROM accountant_connections connection WHERE connection.invitation_id = invitation.id AND is_active
       )) AND NOT EXISTS (
         SELECT FROM company_users member JOIN user_roles role ON role.id = member.role_id
         WHERE member.user_id = $1 AND member.company_id = invitation.company_id AND lower(role_name) = 'admin'
       ) LIMIT 1`,
    [call.user.id],
  );
  return rows.length > 0;
}

export interface ActiveGrant {
  id: number;
  company_id: number;
  company_name: string;
  invitation_id: number;
  accountant_email: string;
  credential_hint: string | null;
  access_level: string;
  transport: string | null;
  connected_at: Date;
  last_accessed_at: Date | null;
  /** Whether the caller administers its company. */
  is_own: boolean;
}

/** All access that is open at the moment, latest first. What this installation itself reaches elsewhere is none of it. */
export async function activeGrants(call: SignedInCall): Promise<ActiveGrant[]> {
  const { rows } = await query<ActiveGrant>(
    `SELECT connection.id, connection.company_id, company.name AS company_name, connection.invitation_id,
       connection.accountant_email, connection.credential_hint, connection.access_level, connection.transport,
       connection.connected_at, connection.last_accessed_at,
       $2 OR EXISTS (
         SELECT FROM company_users member JOIN user_roles role ON role.id = member.role_id
         WHERE member.user_id = $1 AND member.company_id = connection.company_id AND lower(role_name) = 'admin'
       ) AS is_own
     FROM accountant_connections connection
     JOIN accountant_invitations invitation ON invitation.id = connection.invitation_id
       AND invitation.status = 'accepted'
     JOIN companies company ON company.id = connection.company_id
     WHERE connection.is_active ORDER BY connection.connected_at DESC, connection.id DESC`,
    [call.user.id, isInstallationAdminRequest(call)],
  );
  return rows;
}
