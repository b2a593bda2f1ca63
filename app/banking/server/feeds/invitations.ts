// Firms invite clients to link their own banks. The cloud service sends the mail and keeps the invitations; each names the
// company for which it was sent.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BankInvitation } from '../../common/bank-feeds.ts';
import { callAdminFCProxy, refusalOfProxy } from './stripe-proxy.ts';

export async function inviteClient(companyId: number, name: string, body: unknown): Promise<unknown> {
  const { client_email, client_name, custom_message, request_key } = fieldsOf(body);
  if (!client_email) throw badRequest('Client email is required');
  const company = name || 'Your bookkeeping firm';
  const fields = {
    company_id_hint: companyId,
    company_name: company,
    connection_label: `${company} - ${client_name || client_email}`,
    client_email,
    client_name: client_name ?? '',
    custom_message: custom_message ?? '',
  };
  // A form that is sent again after a lost answer must not mail its invitation again.
  const requestKey = readText(request_key) ? `${companyId}-${request_key}` : undefined;
  return ask('create', fields, requestKey);
}

export async function listInvitations(companyId: number): Promise<{ invitations: BankInvitation[] }> {
  const { invitations } = await ask('list');
  const isOwn = ({ company_id_hint: hint }: BankInvitation) => !hint || readId(hint) === companyId;
  return { invitations: Array.isArray(invitations) ? invitations.filter(isOwn) : [] };
}

export async function cancelInvitation(companyId: number, body: unknown): Promise<unknown> {
  const { invitation_id: id } = fieldsOf(body);
  if (!id) throw badRequest('invitation_id is required');
  const { invitations } = await listInvitations(companyId);
  if (!invitations.some((invitation) => String(invitation.id) === String(id))) throw notFound('Invitation not found');
  return ask('cancel', { invitation_id: id });
}

/**
 * Takes over what clients have linked. The cloud service may hand an invitation out only once, so the accounts of other
 * companies' invitations are stored for these; one without a company goes to whoever asks.
 */
export async function claimInvitations(companyId: number) {
  const { claimed: answer } = await ask('claim');
  const claimed = (Array.isArray(answer) ? answer : []).map(fieldsOf);
  let added = 0;
  for (const invitation of claimed) {
    const owner = invitation.company_id_hint ? readId(invitation.company_id_hint) : companyId;
    const count = owner === null ? 0 : await addAccounts(owner, invitation);
    if (owner === companyId) added += count;
  }
  const own = claimed.filter(({ company_id_hint: hint }) => !hint || readId(hint) === companyId);
  return { success: true, claimed: own, accounts_added: added };
}

/** Accounts that the company has already stay as they are. */
async function addAccounts(companyId: number, invitation: Record<string, unknown>): Promise<number> {
  const { accounts, connection_label, client_name, client_email } = invitation;
  const linked = (Array.isArray(accounts) ? accounts : [])
    .map(fieldsOf)
    .filter((each) => readText(each.stripe_account_id));
  const column = (name: string, otherwise: string | null = null) =>
    linked.map((account) => readText(account[name]) ?? otherwise);
  const { rowCount } = await database.query(
    `INSERT INTO stripe_fc_accounts (
       company_id, connection_label, linked_at, stripe_account_id, stripe_customer_id, institution_name, display_name,
       last_four, account_type, account_subtype
     )
     SELECT companies.id, $2, now(), account.*
     FROM companies, unnest($3::text[], $4::text[], $5::text[], $6::text[], $7::text[], $8::text[], $9::text[]) account
     WHERE companies.id = $1
     ON CONFLICT (company_id, stripe_account_id) DO NOTHING`,
    [
      companyId,
      readText(connection_label) ?? `Client Link - ${client_name || client_email || ''}`,
      column('stripe_account_id'),
      column('stripe_customer_id'),
      column('institution_name', 'Unknown Bank'),
      column('display_name', 'Bank Account'),
      linked.map((account) => readText(account.last_four) ?? readText(account.last4)),
      column('category', 'depository'),
      column('subcategory', 'checking'),
    ],
  );
  return rowCount;
}

async function ask(operation: string, fields?: object, requestKey?: string): Promise<Record<string, unknown>> {
  const path = `/api/stripe-fc/invitations/${operation}`;
  const result = await callAdminFCProxy(path, { ...fields }, undefined, { requestKey });
  if (!result.success) throw refusalOfProxy(result);
  return result.data;
}
