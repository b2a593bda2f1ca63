import { actorOf, auditChange } from '../../../../frame/server/audit.ts';
import { transaction } from '../../../../frame/server/database.ts';
import type { SignedInCall } from '../../../../frame/server/routes.ts';
import { closeUnusedLine } from '../relay/relay-agent.ts';
import { endInvitations, type Invitation } from './invitations.ts';

/** Ends an invitation and the access that it led to. Answers whether the line to the relay was closed, as nobody is left. */
export async function revokeInvitation(
  call: SignedInCall,
  { id, company_id: companyId, accountant_email: email }: Pick<Invitation, 'id' | 'company_id' | 'accountant_email'>,
): Promise<boolean> {
  await transaction(async (client) => {
    await endInvitations(client, [id]);
    const summary = `Ended the access of ${email || 'an accountant'} from outside`;
    auditChange(client, companyId, actorOf(call), 'accountant_invitation', id, 'revoke', summary);
  });
  return closeUnusedLine();
}
