// What signed-in customers change by themselves: their details, which are the company's own record of them, their address, their
// password, the e-mails that they want, and whether they have an account at all.
import { limitGuesses, limitRequests } from '../../../admin/server/attempts.ts';
import { hashPassword, isPasswordOf } from '../../../admin/server/passwords.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { validateCustomerData } from '../../../parties/common/party-payload.ts';
import { changePrimaryContact } from '../../../parties/server/contacts.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import { type MailChoices, saveMailChoices } from '../../../receivables/server/payers/mail-choices.ts';
import { limitsOf } from '../limits.ts';
import { makeToken } from '../tokens.ts';
import { actorOf, logActivity, type PortalCall } from './activity.ts';
import { mailVerification } from './portal-mails.ts';
import { isAddress, isLongEnough } from './registration.ts';

/**
 * The e-mail address comes from the company's record of the customer, not from the account. The
 * address columns are gathered into one object here, while changeProfile takes them as separate
 * fields.
 */
export async function readProfile({ customer }: PortalCall) {
  const { rows } = await query(
    `SELECT customer_name AS name, customer.email, phone, company_name AS "companyName",
       json_build_object('street', address, 'city', city, 'state', state, 'zip', zip, 'country', country) AS address,
       account.created_at AS "accountCreated", last_login AS "lastLogin"
     FROM customers customer JOIN customer_portal_users account ON account.customer_id = customer.id
     WHERE customer.id = $1`,
    [customer.customerId],
  );
  if (!rows[0]) throw notFound('Customer not found');
  return { profile: rows[0] };
}

/**
 * The request fields that may reach the customer's row, with their columns. The name is handled
 * apart because it has to be unique, and the e-mail address changes only through changeAddress,
 * which asks for the password.
 */
const profileColumns = {
  phone: 'phone',
  companyName: 'company_name',
  address: 'address',
  city: 'city',
  state: 'state',
  zip: 'zip',
  country: 'country',
};

/** An emptied name keeps the stored one: the company's lists need one. */
export async function changeProfile(call: PortalCall) {
  const { customer } = call;
  const fields = fieldsOf(call.body);
  // A field that is missing or is no text leaves its column alone, whereas an emptied text clears
  // it.
  const given = Object.entries(profileColumns).filter(([field]) => typeof fields[field] === 'string');
  const columns: Columns = Object.fromEntries(given.map(([field, column]) => [column, textOrNull(fields[field])]));
  const name = textOrNull(fields.name);
  // Runs before the transaction opens, so a refused value has written nothing.
  await requireValid(call, { ...columns, name });
  // A function, so that it can run a second time as a whole. PostgreSQL reports a unique violation
  // as 23505 and the transaction is lost with it, so the retry needs a new one that reads the
  // taken names again. A second failure, or another error, goes to the caller.
  const save = () =>
    transaction(async (client) => {
      // Starts from the name that was asked for on the retry too, not from the numbered one of the
      // first run.
      if (name) columns.customer_name = await findFreeName(client, customer.companyId, customer.customerId, name);
      // With nothing to change there is no audit entry and no activity either, and the customer
      // still gets the answer of success.
      if (Object.keys(columns).length === 0) return;
      await changeCustomer(client, call, columns, 'Changed by the customer in the portal');
      await logActivity(client, call, customer, 'profile_updated', 'Changed their details');
    });
  // Somebody has taken the name at the same moment: the next one is free.
  await save().catch((error: { code?: string }) => (error.code === '23505' ? save() : Promise.reject(error)));
  return { success: true, message: 'Profile updated successfully' };
}

/** What the company's own form refuses would keep it from saving this customer again. */
async function requireValid({ customer }: PortalCall, { name, company_name, zip, ...given }: Columns): Promise<void> {
  const { rows } = await query<{ customer_name: string; country: string | null }>(
    'SELECT customer_name, country FROM customers WHERE id = $1',
    [customer.customerId],
  );
  const { customer_name, country } = rows[0]!;
  // The stored name and country fill in for what the request leaves out, so a change of the zip
  // code alone is checked against the stored country. A country in the request wins, because the
  // given fields are spread last.
  const stored = { customerName: name ?? customer_name, country };
  const checked = validateCustomerData({ ...stored, companyName: company_name, zipCode: zip, ...given });
  if (!checked.valid) throw badRequest(checked.error);
}

/** A name that another customer has gets a number: a refusal would tell who else is a customer. */
async function findFreeName(client: Transaction, companyId: number, id: number, name: string): Promise<string> {
  // Whatever the loop below can try starts with the name, so this one read finds all that matters.
  // The customer's own row is left out, so keeping one's name never counts as taking it. Unlike
  // LIKE, starts_with gives % and _ in a name no special meaning.
  const { rows } = await client.query<{ customer_name: string }>(
    'SELECT customer_name FROM customers WHERE company_id = $1 AND id <> $2 AND starts_with(customer_name, $3)',
    [companyId, id, name],
  );
  const taken = new Set(rows.map((row) => row.customer_name));
  let free = name;
  // With "Ana" and "Ana 2" taken, "Ana" fails, then "Ana 2", and "Ana 3" is returned. With "Ana"
  // and "Ana 3" taken, the gap is used and the result is "Ana 2".
  for (let number = 2; taken.has(free); number += 1) free = `${name} ${number}`;
  return free;
}

/**
 * The common way for a changed profile, a new address and a closed account to reach the company's
 * books: row, primary contact and audit entry change within the caller's transaction. A customer
 * who is not found throws, which undoes what the caller has written so far.
 */
async function changeCustomer(client: Transaction, call: PortalCall, columns: Columns, summary: string): Promise<void> {
  const { customerId, companyId } = call.customer;
  const party = await updateRow<PartyRow>(client, 'customers', companyId, customerId, columns);
  if (!party) throw notFound('Customer not found');
  await changePrimaryContact(client, customerKind, customerId, columns);
  auditChange(client, companyId, actorOf(call), 'customer', customerId, 'update', summary);
  // Waits for the commit, so nobody hears of a change that is rolled back afterwards.
  client.afterCommit(() => announceParty(customerKind, party, 'updated'));
}

/** Whoever finds a window open can change nothing that needs the password, and not guess it either. */
async function requirePassword({ customer }: PortalCall, password: unknown, wrong: string): Promise<void> {
  const { rows } = await query<{ password_hash: string }>(
    'SELECT password_hash FROM customer_portal_users WHERE customer_id = $1',
    [customer.customerId],
  );
  const [account] = rows;
  if (!account) throw notFound('User not found');
  // The key names the customer and not the place, so changing the IP address brings no new
  // guesses. Changing the address, changing the password and deleting the account share this one
  // count.
  const limits = [{ key: `portal password of customer ${customer.customerId}`, most: 10 }];
  const isRight = await limitGuesses(
    limits,
    async () => (typeof password === 'string' && (await isPasswordOf(account, password))) || undefined,
  );
  if (!isRight) throw new Refusal(401, wrong);
}

/** The sessions go on, but the next sign-in needs the new address to be verified. */
export async function changeAddress(call: PortalCall) {
  // The order matters: password, form of the address, whether it is taken, the limit, the mail,
  // and the database last.
  const { customerId, companyId } = call.customer;
  const fields = fieldsOf(call.body);
  await requirePassword(call, fields.password, 'Invalid password');
  const newEmail = readText(fields.newEmail) ?? '';
  if (!isAddress(newEmail)) throw badRequest('Invalid email format');
  // One refusal for two moments: the check just below, and somebody else taking the address
  // between that check and the update.
  const inUse = new Refusal(409, 'Email already in use');
  // Looks through the accounts of all companies, since signIn finds an account by its address
  // alone. The customer's own account does not count as taken.
  const { rows } = await query<{ name: string; is_taken: boolean }>(
    `SELECT name, EXISTS (SELECT FROM customer_portal_users WHERE email = $2 AND customer_id <> $3) AS is_taken
     FROM companies WHERE id = $1`,
    [companyId, newEmail, customerId],
  );
  const { name: company, is_taken } = rows[0]!;
  if (is_taken) throw inUse;
  // Each asks the company's mail server to write to an address that nobody knows yet.
  const ofOne = { key: `portal addresses of customer ${customerId}`, most: 3 };
  // Counted only after the cheaper refusals, so a mistyped or taken address uses up none of the
  // customer's three.
  await limitRequests(limitsOf(call.ip, 'portal addresses', 20, ofOne));
  const { token, digest } = makeToken();
  // The mail goes out before anything is stored: if it fails, the account keeps its old address,
  // still verified as it was.
  const details = await mailVerification({ companyId, company, to: newEmail, token });
  if (details !== null) throw new Refusal(500, 'Failed to change email', { details });
  await refuseDuplicate(inUse, () =>
    transaction(async (client) => {
      // Account and customer record get the address in one transaction, so the two cannot part.
      // Only the digest of the mailed token is kept.
      await client.query(
        `UPDATE customer_portal_users SET email = $2, email_verified = FALSE, verification_token = $3, updated_at = now()
         WHERE customer_id = $1`,
        [customerId, newEmail, digest],
      );
      await changeCustomer(client, call, { email: newEmail }, `E-mail changed to ${newEmail} in the portal`);
      await logActivity(client, call, call.customer, 'email_changed', `Changed their e-mail address to ${newEmail}`);
    }),
  );
  const message = 'Email updated successfully. Please verify your new email address.';
  return { success: true, message, newEmail };
}

export async function changePassword(call: PortalCall) {
  const { currentPassword, newPassword } = fieldsOf(call.body);
  await requirePassword(call, currentPassword, 'Current password is incorrect');
  if (!isLongEnough(newPassword)) throw badRequest('New password must be at least 8 characters long');
  // Hashing is slow on purpose, so it is done before the transaction takes a connection and locks.
  const passwordHash = await hashPassword(newPassword);
  const { customerId } = call.customer;
  await transaction(async (client) => {
    // A reset that was asked for earlier ends here too, or its token could still replace the new
    // password.
    await client.query(
      `UPDATE customer_portal_users
       SET password_hash = $2, reset_token = NULL, reset_token_expires = NULL, updated_at = now() WHERE customer_id = $1`,
      [customerId, passwordHash],
    );
    // Comes after the update, which waits for a sign-in that holds the account's row, so the
    // session of that sign-in is found and deleted as well. A sign-in that comes later with the
    // old hash is refused by openSession. The customer's present session ends too.
    await client.query('DELETE FROM customer_portal_sessions WHERE customer_id = $1', [customerId]);
    await logActivity(client, call, call.customer, 'password_changed', 'Changed their password');
  });
  return { success: true, message: 'Password changed successfully. Please log in with your new password.' };
}

const mailFields = {
  emailInvoices: 'email_invoices',
  emailReceipts: 'email_receipts',
  emailSubscriptions: 'email_subscriptions',
  emailMarketing: 'email_marketing',
} as const satisfies Record<string, keyof MailChoices>;

export async function readNotifications({ customer }: PortalCall) {
  // Without changes, the same function that saves the choices just returns them.
  const choices = await saveMailChoices(customer.companyId, customer.customerId);
  const named = Object.entries(mailFields).map(([field, column]) => [field, choices[column]]);
  return { notifications: Object.fromEntries(named) };
}

export async function changeNotifications({ customer, body }: PortalCall) {
  const fields = fieldsOf(body);
  // Only true and false count: a text such as "false" is ignored, and a choice that is not given
  // stays as it was.
  const given = Object.entries(mailFields).filter(([field]) => typeof fields[field] === 'boolean');
  const changes = Object.fromEntries(given.map(([field, column]) => [column, fields[field]]));
  await saveMailChoices(customer.companyId, customer.customerId, changes);
  return { success: true, message: 'Notification preferences updated successfully' };
}

/** The company keeps the customer with all that it has billed, but inactive. */
export async function deleteAccount(call: PortalCall) {
  const { password, confirmationText } = fieldsOf(call.body);
  await requirePassword(call, password, 'Invalid password');
  // The text must match exactly, capitals included, and is looked at only once the password was
  // right.
  if (confirmationText !== 'DELETE MY ACCOUNT') throw badRequest('Incorrect confirmation text');
  const { customerId } = call.customer;
  await transaction(async (client) => {
    // Asked inside the transaction, before anything is written. A subscription without an end of
    // its current period does not stand in the way.
    const { rowCount } = await client.query(
      `SELECT FROM customer_subscriptions
       WHERE customer_id = $1 AND status IN ('active', 'trialing', 'paused') AND current_period_end IS NOT NULL LIMIT 1`,
      [customerId],
    );
    if (rowCount > 0)
      throw badRequest('Cannot delete account with active subscriptions. Please cancel all subscriptions first.');
    await logActivity(client, call, call.customer, 'account_deleted', 'Deleted their account');
    // No session needs to be deleted for the customer to be shut out: findSession joins the
    // account, so without its row no token is accepted.
    await client.query('DELETE FROM customer_portal_users WHERE customer_id = $1', [customerId]);
    await changeCustomer(client, call, { is_active: false }, 'The customer has closed their account of the portal');
  });
  return {
    success: true,
    message: 'Account deleted successfully. Your data will be permanently removed after 30 days.',
  };
}
