// The company's own accounts at Stripe and PayPal: their keys, their rates, and where their money goes in the books.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { ConnectionTest, GatewayProvider, PaymentGateway } from '../../common/gateways.ts';
import { findUndepositedFunds } from '../deposits/undeposited-funds.ts';
import type { GatewayRow } from './gateway-row.ts';
import { createStripeClient, isStripeRefusal, stripeRefusal } from './stripe-client.ts';

export const providerNames = { stripe: 'Stripe', paypal: 'PayPal' } as const;

/** Secret keys never leave the server. */
export async function listGateways(companyId: number): Promise<PaymentGateway[]> {
  // The columns are named one by one because SELECT * would bring api_key_secret along. A column
  // added to the table stays out of this answer until it is named here.
  const { rows } = await database.query<Omit<PaymentGateway, 'script_url'>>(
    `SELECT id, gateway_provider, api_key_public, is_live_mode, is_active, default_fee_percentage, default_fee_flat,
       who_pays_fees, deposit_to_account_id, fee_expense_account_id, created_at, updated_at
     FROM payment_gateway_settings WHERE company_id = $1 ORDER BY gateway_provider, id`,
    [companyId],
  );
  // script_url is no column of the table, so it is worked out for each row from the provider's
  // entry in paymentServices.
  return rows.map((row) => ({ ...row, script_url: paymentServices[row.gateway_provider].scriptUrl() }));
}

/**
 * What a form may set, apart from the secret key, which saveGateway encrypts and adds by itself.
 * Of the two switches, is_active is off for a literal false alone and is_live_mode on for a
 * literal true alone, so the text 'true' doesn't bring a gateway into live mode.
 */
const columns: BodyColumns = {
  gateway_provider: [readText],
  is_active: [(value) => value !== false],
  is_live_mode: [(value) => value === true],
  api_key_public: [readText],
  default_fee_percentage: [decimalColumn('default_fee_percentage', { digits: 7, decimals: 4 })],
  default_fee_flat: [decimalColumn('default_fee_flat', { digits: 15, decimals: 2 })],
  deposit_to_account_id: [readId],
  fee_expense_account_id: [readId],
};

/** Adds an account, or changes the one with that id. An empty secret keeps the stored one. */
export function saveGateway(companyId: number, actor: Actor, id: number | null, body: unknown): Promise<string> {
  const fields = fieldsOf(body);
  const { api_key_secret: secret } = fields;
  const { gateway_provider: provider, ...given } = readColumns(fields, columns);
  // A new account must name its provider. A change may leave it out, but a provider that is sent
  // has to be one of the two. The casts further down rest on this check.
  if ((id === null || provider !== undefined) && !isProvider(provider)) throw badRequest('Choose Stripe or PayPal');
  if (id === null && isEmptyField(secret)) throw badRequest('Enter the secret key');
  // The secret enters the row encrypted and without surrounding blanks, as pasted keys often carry
  // them. When none is given, the property is missing from the row, so an update doesn't touch the
  // stored one.
  if (typeof secret === 'string' && secret.trim()) given.api_key_secret = encrypt(secret.trim());
  return transaction(async (client) => {
    // Both accounts come from the request, so they have to belong to this company before a row may
    // point to them.
    await requireOwn(client, companyId, { accounts: [given.deposit_to_account_id, given.fee_expense_account_id] });
    const row =
      id === null
        ? await addGateway(client, companyId, provider as GatewayProvider, given)
        : await changeGateway(client, companyId, id, provider as GatewayProvider | undefined, given);
    // The provider is read from the saved row because a change needn't have sent one.
    const summary = `${providerNames[row.gateway_provider]} gateway saved`;
    auditChange(client, companyId, actor, 'payment_gateway', row.id, id === null ? 'create' : 'update', summary);
    return summary;
  });
}

async function addGateway(client: Transaction, companyId: number, gateway_provider: GatewayProvider, given: Columns) {
  // Rows are merely counted, so no column is selected. An account that is switched off counts too:
  // it has to be changed, not added a second time.
  const { rowCount } = await client.query(
    'SELECT FROM payment_gateway_settings WHERE company_id = $1 AND gateway_provider = $2',
    [companyId, gateway_provider],
  );
  if (rowCount > 0) throw badRequest(`${providerNames[gateway_provider]} is set up already. Change its keys there.`);
  // The order of the spread matters: a given is_active replaces the default, while the checked
  // provider comes last and can't be replaced.
  const row = { is_active: true, ...given, gateway_provider };
  return insertRow<GatewayRow>(client, 'payment_gateway_settings', companyId, row);
}

async function changeGateway(
  client: Transaction,
  companyId: number,
  id: number,
  provider: GatewayProvider | undefined,
  given: Columns,
) {
  const changes = { ...given, updated_at: new Date() };
  // The update runs before the provider is compared, because the row it returns tells which
  // provider is stored. A refusal below therefore relies on being thrown inside saveGateway's
  // transaction, which takes the update back.
  const row = await updateRow<GatewayRow>(client, 'payment_gateway_settings', companyId, id, changes);
  if (!row) throw notFound('Payment gateway not found');
  // The stored key would be sent to the other service.
  if (provider && row.gateway_provider !== provider)
    throw badRequest(
      `This is the company's ${providerNames[row.gateway_provider]} account. Add the other one beside it.`,
    );
  return row;
}

function isProvider(value: unknown): value is GatewayProvider {
  return value === 'stripe' || value === 'paypal';
}

/** Payments that are booked already keep their accounts. */
export function removeGateway(companyId: number, actor: Actor, id: number | null): Promise<void> {
  // An id that is null, unknown or another company's deletes nothing and still ends without an
  // error; the audit gets an entry just for a row that is gone. Open charges aren't looked at
  // here: settleChargesAt tells whether the keys may go.
  return transaction(async (client) => {
    const { rows } = await client.query<{ gateway_provider: GatewayProvider }>(
      'DELETE FROM payment_gateway_settings WHERE company_id = $1 AND id = $2 RETURNING gateway_provider',
      [companyId, id],
    );
    if (id === null || !rows[0]) return;
    const summary = `${providerNames[rows[0].gateway_provider]} gateway removed`;
    auditChange(client, companyId, actor, 'payment_gateway', id, 'delete', summary);
  });
}

/** Asks Stripe whose key this is. Nothing is saved. */
export async function testConnection(body: unknown): Promise<ConnectionTest> {
  const { gateway_provider: provider, api_key_secret: secret } = fieldsOf(body);
  if (typeof provider !== 'string' || !provider || typeof secret !== 'string' || !secret.trim())
    throw badRequest('Gateway provider and API key required');
  if (provider !== 'stripe') throw badRequest(`Gateway '${provider}' not yet supported`);
  const key = secret.trim();
  // Making the client is part of the attempt, so a key that fails there is answered like one that
  // Stripe refuses: as a result with success false, not as an error.
  try {
    const client = await createStripeClient(key);
    const account = await client.accounts.retrieveCurrent();
    return {
      success: true,
      connected: true,
      account_id: account.id,
      account_name: account.business_profile?.name || account.email || null,
      test_mode: /^[a-z]+_test_/.test(key),
    };
  } catch (error) {
    const { message } = isStripeRefusal(error) ? error : stripeRefusal(error);
    // The message goes back to the browser and may quote the key, so the key is cut out wherever
    // it occurs.
    return { success: false, connected: false, error: message.replaceAll(key, '…') };
  }
}

/** The active account of that provider, or a refusal. */
export async function requireGateway(
  companyId: number,
  provider: GatewayProvider,
  id: number | null,
): Promise<GatewayRow> {
  // The row includes the encrypted secret, so it is for use on the server and not for an answer. A
  // null id matches no row and ends in the same refusal as an inactive gateway.
  const { rows } = await database.query<GatewayRow>(
    `SELECT * FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = $2 AND id = $3 AND is_active`,
    [companyId, provider, id],
  );
  if (!rows[0]) throw notFound(`${providerNames[provider]} gateway not found or inactive`);
  return rows[0];
}

/**
 * Where the money of a gateway goes: to its own account, else to Undeposited Funds. Null when there is neither: then nothing
 * is booked, rather than on an account that nobody chose.
 */
export async function subscriptionDepositAccountId(
  client: Runner,
  companyId: number,
  gateway: Partial<Pick<GatewayRow, 'deposit_to_account_id'>>,
): Promise<number | null> {
  // The books are searched for Undeposited Funds just when the gateway names no account. Callers
  // inside a transaction pass its client, so the search sees what that transaction has written.
  return gateway.deposit_to_account_id ?? findUndepositedFunds(client, companyId);
}
