// Whether the sales at a company's own payment links reach its books: they come with those of Stripe.
import { database } from '../../../frame/server/database.ts';
import { getCompanyStripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';

/** By the stored form of their key, which always leads to one account. */
const accountsOfKeys = new Map<string, string>();

/** The connection must be to the account at which the links were made. */
export async function areLinkSalesRecorded(companyId: number): Promise<boolean> {
  const { rows } = await database.query<{ external_account: string | null }>(
    `SELECT external_account FROM integration_connections connection
     WHERE company_id = $1 AND provider_slug = 'stripe' AND status = 'active' AND EXISTS (
       SELECT FROM integration_settings WHERE company_id = $1 AND provider_slug = 'stripe'
     )`,
    [companyId],
  );
  if (rows.length === 0) return false;
  const account = await findGatewayAccount(companyId);
  return account === null || rows.some((connection) => connection.external_account === account);
}

/** Null when Stripe can't say it now: then nobody is alarmed. */
async function findGatewayAccount(companyId: number): Promise<string | null> {
  const stripe = await getCompanyStripeGateway(companyId, true);
  if (!stripe) return null;
  const key = stripe.gateway.api_key_secret!;
  const known = accountsOfKeys.get(key);
  if (known) return known;
  const account = await stripe.client.accounts.retrieveCurrent().catch(() => null);
  if (account) accountsOfKeys.set(key, account.id);
  return account?.id ?? null;
}
