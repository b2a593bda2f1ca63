// Who is signed in to the firm's portal. Its accounts belong to people of one client company, never to users of the books.
import { limitGuesses } from '../../../admin/server/attempts.ts';
import { isPasswordOf } from '../../../admin/server/passwords.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, hasLength } from '../../../frame/common/field-rules.ts';
import { prepared, query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type Call, readId } from '../../../frame/server/routes.ts';
import { signInLimits } from '../../../portal/server/limits.ts';
import { digestOf, makeToken } from '../../../portal/server/tokens.ts';
import { type Profile, usualColors } from '../../common/firm-portal.ts';
import { logFirmPortalActivity } from './activity.ts';

/** All that routes of the portal know of their caller. */
export interface FirmClient {
  /**
   * The field names equal the quoted aliases in findSession, whose row becomes this object
   * unchanged. Renaming one means renaming both.
   */
  userId: number;
  companyId: number;
  email: string;
  clientName: string | null;
  sessionId: number;
}

export interface ClientCall extends Call {
  firmClient: FirmClient;
}

/**
 * One statement both checks the session and notes its use. Account and company are tested on each
 * request, so deactivating either takes effect at the next one without deleting sessions. It
 * leaves expires_at alone, so activity doesn't prolong a session.
 */
const findSession = prepared(
  `UPDATE firm_portal_sessions session SET last_activity = now()
   FROM firm_portal_users account JOIN companies company ON company.id = account.company_id
   WHERE token = $1 AND expires_at > now() AND account.id = firm_portal_user_id AND account.is_active AND company.is_active
   RETURNING session.id AS "sessionId", account.id AS "userId", account.company_id AS "companyId", account.email,
     client_name AS "clientName"`,
);

/** Links to downloads bring the token in their address, as browsers open them without any header. */
export async function authenticateFirmPortal(call: Call): Promise<ClientCall> {
  // "Bearer abc" becomes "abc". The query parameter counts only when the header is missing or
  // leaves nothing behind.
  const token = call.headers.authorization?.replace('Bearer ', '') || call.query.token;
  if (!token) throw new Refusal(401, 'Authentication required');
  // The table holds digests only, so the token has to be digested before it can be compared.
  const { rows } = await query<FirmClient>(findSession, [digestOf(String(token))]);
  if (!rows[0]) throw new Refusal(401, 'Invalid or expired session');
  // The client is added to the call itself, not to a copy, so whoever holds the same object sees
  // firmClient too.
  return Object.assign(call, { firmClient: rows[0] });
}

/** What a client's form asks for. Its key can't meet one of the firm's own forms, or of another client. */
export function formOf({ firmClient, body }: ClientCall): Record<string, unknown> {
  // The client's key is taken out of the rest and put back with a prefix: user 7 sending
  // "abcdefgh" gets "client 7 abcdefgh". The id comes from the session, not from the body. A key
  // that fails the length check becomes undefined and is not passed on raw.
  const { request_key: key, ...asked } = fieldsOf(body);
  return { ...asked, request_key: hasLength(key, 8, 80) ? `client ${firmClient.userId} ${key}` : undefined };
}

const tokenBytes = 48;
/**
 * The header is whatever the caller sends, so it is cut before it is stored.
 */
const longestUserAgent = 500;

/** Answers the token, which nobody can read again. */
export async function openSession(client: Transaction, { ip, headers }: Call, userId: number): Promise<string> {
  const { token, digest } = makeToken(tokenBytes);
  // Clears away only this account's expired sessions. Live ones stay, so somebody can be signed in
  // on several devices at once.
  await client.query('DELETE FROM firm_portal_sessions WHERE firm_portal_user_id = $1 AND expires_at < now()', [
    userId,
  ]);
  // The token column receives the digest, while the plain token is only returned. The 24 hours are
  // counted by the database's clock, the same one findSession compares with.
  await client.query(
    `INSERT INTO firm_portal_sessions (firm_portal_user_id, token, expires_at, ip_address, user_agent)
     VALUES ($1, $2, now() + interval '24 hours', $3, $4)`,
    [userId, digest, ip, headers['user-agent']?.slice(0, longestUserAgent) ?? null],
  );
  return token;
}

/**
 * One candidate for a sign-in. The password hash and isKnownPlace serve only the check, and signIn
 * strips them; any other field added here reaches the client.
 */
interface Account {
  id: number;
  password_hash: string;
  email: string;
  clientName: string | null;
  companyId: number;
  companyName: string;
  firmName: string;
  firmLogo: string | null;
  primaryColor: string | null;
  secondaryColor: string | null;
  isKnownPlace: boolean;
}

export async function signIn(call: Call) {
  const fields = fieldsOf(call.body);
  // The password is taken exactly as typed and doesn't go through readText as the address does.
  const [email, password] = [readText(fields.email), fields.password];
  if (!email || typeof password !== 'string' || !password) throw badRequest('Email and password are required');
  // An address is unique only within a company, so several accounts may come back, the one that
  // signed in last first. A place is known if this account's activity log has a login or
  // registration from the same IP address. Entries in that log thus influence how sign-ins are
  // limited, and clearing it makes every place unknown again.
  const { rows } = await query<Account>(
    `SELECT account.id, password_hash, account.email, client_name AS "clientName", account.company_id AS "companyId",
       company.name AS "companyName", COALESCE(NULLIF(firm_name, ''), company.name) AS "firmName",
       firm_logo_path AS "firmLogo", primary_color AS "primaryColor", secondary_color AS "secondaryColor",
       EXISTS (
         SELECT FROM firm_portal_activity_log log
         WHERE log.company_id = account.company_id AND actor_id = account.id AND action IN ('login', 'register')
           AND ip_address = $2
       ) AS "isKnownPlace"
     FROM firm_portal_users account JOIN companies company ON company.id = account.company_id AND company.is_active
       LEFT JOIN firm_portal_settings settings ON settings.company_id = company.id
     WHERE lower(account.email) = lower($1) AND account.is_active ORDER BY last_login DESC NULLS LAST, account.id`,
    [email, call.ip],
  );
  const account = await findAccount(call.ip, email, rows, password);
  // Unknown address and wrong password get the same answer, which doesn't reveal whether an
  // account exists.
  if (!account) throw new Refusal(401, 'Invalid email or password');
  const token = await transaction(async (client) => {
    // Also tests that the account still exists, as it may have been removed while the password was
    // checked. The updated row stays locked until the commit, so it can't be deleted before its
    // session is written.
    const { rowCount } = await client.query('UPDATE firm_portal_users SET last_login = now() WHERE id = $1', [
      account.id,
    ]);
    if (rowCount === 0) throw new Refusal(401, 'Invalid email or password');
    return openSession(client, call, account.id);
  });
  const { password_hash: _, isKnownPlace: __, ...user } = account;
  const { id: actorId, companyId, clientName: actorName } = user;
  // This entry is what makes the caller's address a known place at the next sign-in.
  await logFirmPortalActivity({ companyId, actorId, actorName, action: 'login', ip: call.ip });
  return { success: true, token, user };
}

/**
 * Anybody can open a portal and let somebody else's address into it. Having signed in there makes a place known for that account,
 * and for no other one with the address.
 */
async function findAccount(
  ip: string,
  email: string,
  accounts: readonly Account[],
  password: string,
): Promise<Account | undefined> {
  // Filtering keeps the order of the query, so within each group the account used last is still
  // tried first.
  const known = accounts.filter(({ isKnownPlace }) => isKnownPlace);
  const others = accounts.filter(({ isKnownPlace }) => !isKnownPlace);
  const guess = (isKnown: boolean, among: Account[]) =>
    limitGuesses(signInLimits(ip, 'firm portal sign-in', email, isKnown), () => findByPassword(among, password));
  // With account A known here and B not, the password is first tried on A under the limits for
  // known places, and only if that fails on B under the others. Having signed in to A thus gives
  // no easier terms for guessing at B.
  if (known.length > 0) {
    const account = await guess(true, known);
    if (account || others.length === 0) return account;
  }
  // Also reached when the address has no account at all. The list is then empty, but the attempt
  // still passes through the limits.
  return guess(false, others);
}

/** Somebody with accounts for several companies is the one whose password this is. */
async function findByPassword(accounts: readonly Account[], password: string): Promise<Account | undefined> {
  // Without this, an unknown address would be answered with no password check whatever, and the
  // shorter time could give it away.
  if (accounts.length === 0) await isPasswordOf(undefined, password);
  // Checked one after the other, and the first match wins. If two accounts share a password, the
  // order of the list decides which one is opened.
  for (const account of accounts) if (await isPasswordOf(account, password)) return account;
  return undefined;
}

export async function signOut({ firmClient }: ClientCall) {
  // Ends only the session that made this call; those on other devices go on.
  await query('DELETE FROM firm_portal_sessions WHERE id = $1', [firmClient.sessionId]);
  return { success: true, message: 'Logged out successfully' };
}

/**
 * The settings come through a left join, so even columns that are NOT NULL in the table, such as
 * the colors, are null here when the company has no settings row.
 */
interface ProfileRow {
  company_name: string;
  firm_name: string | null;
  firm_logo_path: string | null;
  firm_tagline: string | null;
  primary_color: string | null;
  secondary_color: string | null;
  welcome_message: string | null;
  show_financials: boolean | null;
  show_documents: boolean | null;
  show_messages: boolean | null;
}

export async function readProfile({ firmClient }: ClientCall): Promise<Profile & { success: true }> {
  const { userId: id, email, clientName, companyId } = firmClient;
  // settings.* also brings columns that ProfileRow doesn't declare, such as id and updated_at.
  // They don't get out, because the answer below is put together field by field.
  const { rows } = await query<ProfileRow>(
    `SELECT company.name AS company_name, settings.*
     FROM companies company LEFT JOIN firm_portal_settings settings ON settings.company_id = company.id
     WHERE company.id = $1`,
    [companyId],
  );
  if (!rows[0]) throw notFound('User not found');
  const { company_name: companyName, ...settings } = rows[0];
  // Without a settings row everything falls back: the firm goes by the company's name, the colors
  // are the usual ones, and "!== false" lets null count as shown. A feature is hidden only by a
  // stored FALSE. The "||" also replaces empty texts, which "??" would keep.
  return {
    success: true,
    user: { id, email, clientName, companyId, companyName },
    branding: {
      firmName: settings.firm_name || companyName,
      firmLogo: settings.firm_logo_path,
      firmTagline: settings.firm_tagline,
      primaryColor: settings.primary_color || usualColors.primary,
      secondaryColor: settings.secondary_color || usualColors.secondary,
      welcomeMessage: settings.welcome_message,
    },
    features: {
      showFinancials: settings.show_financials !== false,
      showDocuments: settings.show_documents !== false,
      showMessages: settings.show_messages !== false,
    },
  };
}

/** Whoever asks learns only what the firm shows to everybody. */
export async function readBranding({ params }: Call) {
  // The settings are joined strictly here, so an unknown company, an inactive one and one whose
  // portal is off all give no row and the same answer, a null branding.
  const { rows } = await query(
    `SELECT COALESCE(NULLIF(firm_name, ''), company.name) AS "firmName", firm_logo_path AS "firmLogo",
       firm_tagline AS "firmTagline", primary_color AS "primaryColor", secondary_color AS "secondaryColor"
     FROM firm_portal_settings JOIN companies company ON company.id = company_id AND company.is_active
     WHERE company_id = $1 AND is_portal_enabled`,
    [readId(params.companyId)],
  );
  return { success: true, branding: rows[0] ?? null };
}
