// Who is signed in to the customer portal. Its accounts belong to customers, never to users of the books.
import { limitGuesses } from '../../../admin/server/attempts.ts';
import { isPasswordOf } from '../../../admin/server/passwords.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { prepared, query, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { Call } from '../../../frame/server/routes.ts';
import { signInLimits } from '../limits.ts';
import { digestOf, makeToken } from '../tokens.ts';
import { deviceOf, logActivity, type PortalCall, type PortalCustomer } from './activity.ts';

/**
 * Checks and touches a session in one statement: a row comes back only while the session has not
 * expired and both the account and its company are active. It moves last_activity but not
 * expires_at, so using a session does not prolong it.
 */
const findSession = prepared(
  `UPDATE customer_portal_sessions session SET last_activity = now()
   FROM customer_portal_users account JOIN companies company ON company.id = account.company_id
   WHERE token = $1 AND expires_at > now() AND account.customer_id = session.customer_id
     AND account.is_active AND company.is_active
   RETURNING session.id AS "sessionId", session.customer_id AS "customerId", account.email, account.company_id AS "companyId"`,
);

/**
 * Adds the customer to the same call object, so the portal's handlers take the customer's and the
 * company's id from the session row, not from the request.
 */
export async function authenticateCustomerPortal(call: Call): Promise<PortalCall> {
  const token = sessionToken(call);
  if (!token) throw new Refusal(401, 'Authentication required');
  // The table holds digests, as openSession stores them, so the token has to be digested before
  // the lookup.
  const { rows } = await query<PortalCustomer>(findSession, [digestOf(token)]);
  if (!rows[0]) throw new Refusal(401, 'Invalid or expired session');
  return Object.assign(call, { customer: rows[0] });
}

const sessionToken = ({ headers }: Call) => headers.authorization?.replace('Bearer ', '') ?? '';

/**
 * What signIn reads and openSession needs. is_active is true only if account and company both are,
 * and is_known_place tells of an earlier sign-in from the same IP address.
 */
interface AccountRow {
  customer_id: number;
  company_id: number;
  email: string;
  password_hash: string;
  is_active: boolean;
  email_verified: boolean;
  customer_name: string;
  is_known_place: boolean;
}

export async function signIn(call: Call) {
  const fields = fieldsOf(call.body);
  // Only the address goes through readText; the password is compared just as it was typed.
  const [email, password] = [readText(fields.email), fields.password];
  if (!email || typeof password !== 'string' || !password) throw badRequest('Email and password are required');
  const { rows } = await query<AccountRow>(
    `SELECT customer_id, account.company_id, account.email, password_hash, email_verified, customer_name,
       account.is_active AND company.is_active AS is_active,
       EXISTS (
         SELECT FROM customer_activity_log log
         WHERE log.company_id = account.company_id AND log.customer_id = account.customer_id AND action_type = 'login'
           AND ip_address = $2
       ) AS is_known_place
     FROM customer_portal_users account JOIN customers customer ON customer.id = customer_id
       JOIN companies company ON company.id = account.company_id
     WHERE account.email = $1`,
    [email, call.ip],
  );
  // Worked out before the password is compared, and for an unknown address too, which then counts
  // as coming from an unknown place.
  const limits = signInLimits(call.ip, 'portal sign-in', email, rows[0]?.is_known_place === true);
  // Undefined stands for a wrong guess. A disabled or unverified account is refused in here before
  // its password is compared.
  const account = await limitGuesses(limits, async () => {
    if (rows[0] && !rows[0].is_active) throw new Refusal(403, 'Account is disabled');
    if (rows[0] && !rows[0].email_verified) throw new Refusal(403, 'Email not verified');
    return (await isPasswordOf(rows[0], password)) ? rows[0] : undefined;
  });
  if (!account) throw new Refusal(401, 'Invalid email or password');
  return openSession(call, account);
}

/**
 * Opens the session, notes the sign-in and logs it in one transaction, so none of them is stored
 * without the others.
 */
async function openSession(call: Call, { customer_id: id, company_id: companyId, email, ...account }: AccountRow) {
  const { token, digest } = makeToken();
  const { ip, userAgent } = deviceOf(call);
  // The database sets the expiry and returns it, so the client learns the very time that
  // findSession compares with the database's clock.
  const expiresAt = await transaction(async (client) => {
    // A password that was changed since it was compared opens nothing.
    const { rowCount } = await client.query(
      `UPDATE customer_portal_users SET last_login = now() WHERE customer_id = $1 AND password_hash = $2 AND is_active`,
      [id, account.password_hash],
    );
    if (rowCount === 0) throw new Refusal(401, 'Invalid email or password');
    const { rows } = await client.query<{ expires_at: Date }>(
      `INSERT INTO customer_portal_sessions (company_id, customer_id, token, expires_at, ip_address, user_agent)
       VALUES ($1, $2, $3, now() + interval '24 hours', $4, $5) RETURNING expires_at`,
      [companyId, id, digest, ip, userAgent],
    );
    await logActivity(client, call, { companyId, customerId: id }, 'login', 'Signed in');
    return rows[0]!.expires_at;
  });
  // Built field by field, because the rest of the row still holds the password hash.
  const customer = { id, name: account.customer_name, email, companyId };
  return { success: true, message: 'Login successful', token, expiresAt, customer };
}

/** Answers the same whether or not there was such a session. */
export async function signOut(call: Call) {
  // Ends this one session; the customer's sessions on other devices go on, unlike after
  // changePassword.
  await query('DELETE FROM customer_portal_sessions WHERE token = $1', [digestOf(sessionToken(call))]);
  return { success: true, message: 'Logged out successfully' };
}
