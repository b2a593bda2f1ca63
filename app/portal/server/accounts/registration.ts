// How customers get an account of the portal: by themselves, with the address that the company has on file, or from somebody of
// the company. An address that nobody has proved opens nothing.
import { limitGuesses, limitRequests } from '../../../admin/server/attempts.ts';
import { hashPassword } from '../../../admin/server/passwords.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { auditChange, authorOf } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type Call, type CompanyCall, type OpenGuard, readId } from '../../../frame/server/routes.ts';
import { limitsOf } from '../limits.ts';
import { digestOf, makeToken } from '../tokens.ts';
import { mailReset, mailVerification } from './portal-mails.ts';

/** Customers send no session; whoever sends one is to be a member of the company. */
export const registrationGuard: OpenGuard<Call> = {
  // Only the presence of the header counts here. Null leaves the call to the check for members, so
  // a bad session does not fall back to registering as a stranger.
  find: (call) => (call.headers.authorization ? null : Promise.resolve(call)),
};

interface Registrant {
  id: number;
  company_id: number;
  company_name: string;
}

export const isAddress = (email: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email);

const shortestPassword = 8;
/**
 * Spreading counts code points instead of UTF-16 units: four emoji of two units each have a length
 * of 8, but count as 4 and are refused.
 */
export const isLongEnough = (password: unknown): password is string =>
  typeof password === 'string' && [...password].length >= shortestPassword;
export const tooShort = 'Password must be at least 8 characters';

/**
 * Both ways share the checks and the insertion. They differ in how the customer is found, and in
 * whether the address needs proof: a member's account is verified from the start, a stranger's
 * waits for the link.
 */
export async function register(call: Call | CompanyCall) {
  const fields = fieldsOf(call.body);
  const { password, customerId } = fields;
  const email = readText(fields.email);
  if (!email || isEmptyField(password) || isEmptyField(customerId))
    throw badRequest('Email, password, and customer ID are required');
  if (!isAddress(email)) throw badRequest('Invalid email format');
  if (!isLongEnough(password)) throw badRequest(tooShort);
  const isMember = 'companyId' in call;
  const customer = await (isMember ? findOwnCustomer(call, customerId) : findByAddress(call, customerId, email));
  if (!customer) throw notFound('Customer not found');
  // Hashing is slow on purpose, so it is done before the transaction opens and holds no connection
  // or locks meanwhile.
  const password_hash = await hashPassword(password);
  // The digest goes into the table and the token itself only into the mail, so the table alone
  // does not yield a working link.
  const proof = isMember ? null : makeToken();
  const account = { customer, email, password_hash, verification_token: proof?.digest ?? null };
  // insertAccount looks for conflicts itself, but two registrations at once can both find nothing.
  // The one whose insert then fails as a duplicate gets the same 409 through refuseDuplicate.
  const id = await refuseDuplicate(new Refusal(409, 'Email already registered'), () =>
    transaction(async (client) => {
      const created = await insertAccount(client, account);
      if (isMember) {
        const { companyId, actor } = authorOf(call);
        auditChange(client, companyId, actor, 'customer', customer.id, 'update', `Portal access created for ${email}`);
      }
      return created;
    }),
  );
  // Comes after the transaction, so that the link finds a committed row and no transaction waits
  // for a mail server.
  if (proof) await sendProof(id, customer, email, proof.token);
  const user = { id, customerId: customer.id, email, emailVerified: isMember };
  return { success: true, message: 'Registration successful', user };
}

/**
 * The inner join leaves out customers of inactive companies; for them registration answers as if
 * the customer did not exist.
 */
const customerSql = `SELECT customer.id, company_id, company.name AS company_name
  FROM customers customer JOIN companies company ON company.id = company_id AND company.is_active`;

async function findOwnCustomer({ companyId }: CompanyCall, id: unknown): Promise<Registrant | undefined> {
  const found = await query<Registrant>(`${customerSql} WHERE customer.id = $1 AND company_id = $2`, [
    readId(id),
    companyId,
  ]);
  return found.rows[0];
}

/** Whoever registers by themselves has to be who the company writes to. */
async function findByAddress({ ip }: Call, id: unknown, email: string): Promise<Registrant | undefined> {
  // Counted before the lookup, so wrong addresses use up the limit too: 20 for one client, 5 for
  // one customer whoever asks.
  await limitRequests(
    limitsOf(ip, 'portal registrations', 20, { key: `portal registrations of customer ${readId(id)}`, most: 5 }),
  );
  const found = await query<Registrant>(`${customerSql} WHERE customer.id = $1 AND lower(customer.email) = lower($2)`, [
    readId(id),
    email,
  ]);
  return found.rows[0];
}

interface NewAccount {
  customer: Registrant;
  email: string;
  password_hash: string;
  verification_token: string | null;
}

/**
 * The order matters: unproved rows in the way are deleted first, and what is left is a real
 * conflict. An account that has been signed in to stays even while a new address awaits proof,
 * because last_login is set.
 */
async function insertAccount(client: Transaction, account: NewAccount): Promise<number> {
  const { customer, email, password_hash, verification_token } = account;
  // Whoever has registered in the customer's place, or has mistyped something, must not lock them out for good.
  await client.query(
    `DELETE FROM customer_portal_users
     WHERE (customer_id = $1 OR email = $2) AND NOT email_verified AND last_login IS NULL`,
    [customer.id, email],
  );
  const taken = await client.query<{ email: string }>(
    'SELECT email FROM customer_portal_users WHERE customer_id = $1 OR email = $2',
    [customer.id, email],
  );
  // Asked first, so a row that matches both address and customer is reported as a taken address.
  if (taken.rows.some((row) => row.email === email)) throw new Refusal(409, 'Email already registered');
  if (taken.rowCount > 0) throw new Refusal(409, 'Customer already has portal account');
  // email_verified follows from the token: null, as for members, gives TRUE. The cast tells
  // Postgres the type of a parameter that is also used in a bare IS NULL.
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO customer_portal_users
       (company_id, customer_id, email, password_hash, verification_token, email_verified)
     VALUES ($1, $2, $3, $4, $5::text, $5 IS NULL) RETURNING id`,
    [customer.company_id, customer.id, email, password_hash, verification_token],
  );
  return rows[0]!.id;
}

async function sendProof(id: number, customer: Registrant, to: string, token: string): Promise<void> {
  const details = await mailVerification({
    companyId: customer.company_id,
    company: customer.company_name,
    to,
    token,
  });
  if (details === null) return;
  // Without the link nobody could finish this registration, so its row goes. The condition spares
  // an account that was verified in the meantime.
  await query('DELETE FROM customer_portal_users WHERE id = $1 AND NOT email_verified', [id]);
  throw new Refusal(500, 'Registration failed', { details });
}

interface Verifiable {
  id: number;
  email_verified: boolean;
  /** It was verified before: the password is its owner's. */
  is_known: boolean;
}

/**
 * Digests the token as makeToken did for the table, and compares the digests. A login in the past
 * is what makes an account known.
 */
async function findByProof(token: string | undefined): Promise<Verifiable | undefined> {
  const { rows } = await query<Verifiable>(
    `SELECT id, email_verified, last_login IS NOT NULL AS is_known FROM customer_portal_users
     WHERE verification_token = $1`,
    [digestOf(token ?? '')],
  );
  return rows[0];
}

/**
 * People choose their password before the address counts: somebody else may have registered in their place, and waits for
 * nothing but this click. Scanners follow the links of e-mails, too, and take whatever comes; so only a program that wants JSON
 * and nothing else verifies at once.
 */
export async function verifyAddress({ params, headers, reply }: Call) {
  const account = await findByProof(params.token);
  const mustChoose = account && !account.is_known && headers.accept !== 'application/json';
  if (mustChoose || headers.accept?.includes('text/html')) {
    if (account?.is_known) await markVerified(account);
    // The page reads the outcome after the # sign. Only choose carries the token on, since
    // resetPassword still needs it.
    const place = account?.is_known ? 'verified' : account ? `choose=${params.token}` : 'invalid';
    return reply.redirect(`/customer-portal.html#${place}`);
  }
  if (!account) throw badRequest('Invalid verification token');
  if (account.email_verified) return { success: true, message: 'Email already verified' };
  await markVerified(account);
  return { success: true, message: 'Email verified successfully. You can now log in.' };
}

/**
 * Clearing the token uses the link up: a second click finds no account.
 */
async function markVerified({ id }: Verifiable): Promise<void> {
  await query(
    `UPDATE customer_portal_users SET email_verified = TRUE, verification_token = NULL, updated_at = now() WHERE id = $1`,
    [id],
  );
}

/** Answers the same for every address, and as quickly. */
export async function sendReset({ body, ip }: Call) {
  const email = readText(fieldsOf(body).email);
  if (!email) throw badRequest('Email is required');
  // The address is put in lower case for the key, so other spellings of it share the same three
  // requests.
  await limitRequests(limitsOf(ip, 'portal resets', 20, { key: `portal resets for ${email.toLowerCase()}`, most: 3 }));
  const { token, digest } = makeToken();
  // Looks up and stores in one statement; an unknown address simply updates no row. A new request
  // overwrites the digest of the last, so only the newest link works.
  const { rows } = await query<{ company_id: number; name: string }>(
    `UPDATE customer_portal_users account
     SET reset_token = $2, reset_token_expires = now() + interval '1 hour', updated_at = now()
     FROM companies company WHERE account.email = $1 AND company.id = company_id
     RETURNING company_id, name`,
    [email, digest],
  );
  const [account] = rows;
  // Not awaited: waiting for the mail server would make answers for existing accounts slower and
  // so give them away.
  if (account) void mailReset({ companyId: account.company_id, company: account.name, to: email, token });
  return { success: true, message: 'If the email exists, a password reset link has been sent' };
}

/** Takes the token of a reset, and that of an address that is to be verified: its reader chooses the password. */
export async function resetPassword({ body, ip }: Call) {
  const { token, newPassword } = fieldsOf(body);
  if (typeof token !== 'string' || !token || isEmptyField(newPassword))
    throw badRequest('Token and new password are required');
  if (!isLongEnough(newPassword)) throw badRequest(tooShort);
  const digest = digestOf(token);
  // The key contains the digest, so the token itself is not handed to the counter.
  const limits = limitsOf(ip, 'portal reset tokens', 20, { key: `portal reset token ${digest}`, most: 10 });
  const account = await limitGuesses(limits, async () => {
    const { rows } = await query<{ id: number }>(`SELECT id FROM customer_portal_users WHERE ${isOpenedBy}`, [digest]);
    return rows[0];
  });
  if (!account) throw badRequest('Invalid or expired reset token');
  const passwordHash = await hashPassword(newPassword);
  // The condition is asked again, because the token may have expired or been used while the
  // password was hashed. Within the UPDATE every expression sees the old row, so email_verified
  // can still compare the verification token that the next line clears. A reset token leaves a
  // pending verification untouched.
  await transaction(async (client) => {
    const { rows } = await client.query<{ customer_id: number }>(
      `UPDATE customer_portal_users SET password_hash = $2, email_verified = email_verified OR verification_token = $1,
         verification_token = CASE WHEN verification_token = $1 THEN NULL ELSE verification_token END,
         reset_token = NULL, reset_token_expires = NULL, updated_at = now()
       WHERE ${isOpenedBy} RETURNING customer_id`,
      [digest, passwordHash],
    );
    if (!rows[0]) throw badRequest('Invalid or expired reset token');
    // Whoever was signed in with the old password is signed out, in the same transaction as the
    // change.
    await client.query('DELETE FROM customer_portal_sessions WHERE customer_id = $1', [rows[0].customer_id]);
  });
  return { success: true, message: 'Password reset successful. Please log in with your new password.' };
}

/**
 * AND binds tighter than OR, so the expiry concerns the reset token alone. Both queries that use
 * it must pass the digest as their first parameter.
 */
const isOpenedBy = '(reset_token = $1 AND reset_token_expires > now() OR verification_token = $1)';
