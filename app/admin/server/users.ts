// The accounts with which people sign in. They belong to the installation; companies are reached by memberships.

import { endSessionsOfUser } from '../../frame/server/access/sessions.ts';
import { refuseDuplicate } from '../../frame/server/conflicts.ts';
import { database, query, type Runner, transaction } from '../../frame/server/database.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { hashPassword } from './passwords.ts';
import { refuseIfShared } from './shared-account.ts';

export interface NewUser {
  id: number;
  username: string;
  email: string;
  created_at: Date;
}

const nameIsTaken = new Refusal(409, 'This username or email address is already in use. Please choose another one.');

/** A name or e-mail address that another user has in any letter case is refused. */
export async function createUser(
  client: Runner,
  username: string,
  email: string,
  passwordHash: string,
): Promise<NewUser> {
  const { rows } = await client.query<NewUser>(
    `INSERT INTO users (username, email, password_hash, is_demo) VALUES ($1, $2, $3, $4)
     ON CONFLICT DO NOTHING
     RETURNING id, username, email, created_at`,
    [username, email, passwordHash, isDemoMode()],
  );
  if (!rows[0]) throw nameIsTaken;
  return rows[0];
}

/** People who work only for clients on other computers open no books that are kept here. */
export async function refuseClientOnlyStaff(client: Runner, userId: number): Promise<void> {
  const { rowCount } = await client.query('SELECT FROM users WHERE id = $1 AND client_only_staff', [userId]);
  if (rowCount > 0) throw forbidden('This user works only in the books of connected clients.');
}

/** The first user of an installation becomes its primary administrator. */
export async function registerUser(username: string, email: string, password: string): Promise<NewUser> {
  const passwordHash = await hashPassword(password);
  return transaction(async (client) => {
    // Of two who register at once, the second sees the first.
    await client.query('LOCK TABLE users IN SHARE ROW EXCLUSIVE MODE');
    const others = await client.query('SELECT 1 FROM users LIMIT 1');
    const user = await createUser(client, username, email, passwordHash);
    if (others.rowCount === 0) {
      await client.query('UPDATE users SET is_primary_admin = true WHERE id = $1', [user.id]);
    }
    return user;
  });
}

/** Every user, or those who share one of the companies, and the caller. */
export async function listUsers(callerId: number, companyIds: number[] | null): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT u.id, u.username, u.email, u.created_at, u.last_login, u.is_active, u.is_admin, u.is_demo,
       u.is_primary_admin
     FROM users u
     WHERE $2::integer[] IS NULL OR u.id = $1
       OR EXISTS (SELECT 1 FROM company_users m WHERE m.user_id = u.id AND m.company_id = ANY($2))
     ORDER BY u.created_at DESC, u.id DESC`,
    [callerId, companyIds],
  );
  return rows;
}

/** Codes for a new password that are on their way to a former address open the account no more. */
export async function renameUser(userId: number, username: string, email: string): Promise<unknown> {
  await refuseIfShared(database, userId);
  const { rows } = await refuseDuplicate(nameIsTaken, () =>
    query(
      `WITH ended AS (
         DELETE FROM password_reset_tokens USING users former
         WHERE user_id = former.id AND former.id = $1 AND lower(former.email) <> lower($3)
       )
       UPDATE users SET username = $2, email = $3 WHERE id = $1 RETURNING id, username, email, is_active`,
      [userId, username, email],
    ),
  );
  if (!rows[0]) throw notFound('User not found');
  return rows[0];
}

/**
 * Whether the account is the business of that administrator's companies alone: an invitation to one of them created it,
 * and it works in no other. Whoever registered by themselves, or works elsewhere too, can only be taken off a company.
 */
export async function isAccountOfOwnCompanies(administratorId: number, userId: number): Promise<boolean> {
  const { rows } = await query(
    `WITH own AS (
       SELECT company_id FROM company_users m JOIN user_roles r ON r.id = m.role_id AND r.role_name = 'admin'
       WHERE m.user_id = $1
     )
     SELECT 1 FROM users u
     WHERE u.id = $2 AND u.invited_to_company_id IN (SELECT company_id FROM own)
       AND NOT EXISTS (SELECT FROM company_users m WHERE m.user_id = u.id AND m.company_id NOT IN (SELECT * FROM own))`,
    [administratorId, userId],
  );
  return rows.length > 0;
}

export async function findUser(userId: number): Promise<{ username: string; is_active: boolean } | undefined> {
  const { rows } = await query<{ username: string; is_active: boolean }>(
    'SELECT username, is_active FROM users WHERE id = $1',
    [userId],
  );
  return rows[0];
}

export interface ActivityChange {
  userId: number;
  isActive: boolean;
  changedBy: number;
  /** Not the primary administrator decides but a company's. */
  byCompany: boolean;
}

/**
 * Whoever is deactivated is signed out. Whom the primary administrator has deactivated, no company's administrator
 * activates. Answers whether the account was in the other state before.
 */
export async function setUserActive({ userId, isActive, changedBy, byCompany }: ActivityChange): Promise<boolean> {
  return transaction(async (client) => {
    await refuseIfShared(client, userId);
    const { rows } = await client.query<{ is_active: boolean; deactivated_by_company: boolean }>(
      'SELECT is_active, deactivated_by_company FROM users WHERE id = $1 FOR NO KEY UPDATE',
      [userId],
    );
    const before = rows[0];
    if (!before) return false;
    const isReserved = !before.is_active && !before.deactivated_by_company;
    if (isActive && byCompany && isReserved) throw mayNotActivate;
    await client.query('UPDATE users SET is_active = $2, deactivated_by_company = $3 WHERE id = $1', [
      userId,
      isActive,
      !isActive && byCompany && !isReserved,
    ]);
    if (!isActive) await endSessionsOfUser(client, userId);
    if (before.is_active === isActive) return false;
    console.log(`User ${userId} ${isActive ? 'activated' : 'deactivated'} by user ${changedBy}`);
    return true;
  });
}

export const mayNotActivate = forbidden('Only an administrator can activate this user');

/** Frees name and e-mail address. Whoever owns a company or stands in its records stays, deactivated at most. */
export async function deleteUser(userId: number): Promise<{ username: string }> {
  return transaction(async (client) => {
    const { rows } = await client.query<{ username: string; is_primary_admin: boolean }>(
      'SELECT username, is_primary_admin FROM users WHERE id = $1 FOR UPDATE',
      [userId],
    );
    const user = rows[0];
    if (!user) throw notFound('User not found');
    const owned = await client.query('SELECT 1 FROM companies WHERE created_by = $1 LIMIT 1', [userId]);
    if (owned.rowCount > 0) {
      throw badRequest(
        `${user.username} has created a company and can not be deleted. Keep the user deactivated instead.`,
      );
    }
    if (await standsInRecords(client, userId)) {
      throw badRequest(
        `Accounting records refer to ${user.username}, so the user can not be deleted. ` +
          'Keep the user deactivated instead.',
      );
    }
    await client.query('DELETE FROM users WHERE id = $1', [userId]);
    return user;
  });
}

/**
 * Asks every table of company records that refers to users, whichever area it belongs to. Memberships and sessions are
 * the user's own and go along.
 */
async function standsInRecords(client: Runner, userId: number): Promise<boolean> {
  const { rows: references } = await client.query<{ condition: string }>(
    `SELECT format('EXISTS (SELECT 1 FROM %s WHERE %I = $1)', reference.conrelid::regclass, field.attname) AS condition
     FROM pg_constraint reference
     JOIN pg_attribute field ON field.attrelid = reference.conrelid AND field.attnum = reference.conkey[1]
     JOIN pg_attribute tenant ON tenant.attrelid = reference.conrelid AND tenant.attname = 'company_id'
     WHERE reference.contype = 'f' AND reference.confrelid = 'users'::regclass
       AND reference.conrelid <> ALL (ARRAY['company_users', 'active_sessions', 'session_audit_log']::regclass[])`,
  );
  if (references.length === 0) return false;
  const { rows } = await client.query<{ found: boolean }>(
    `SELECT ${references.map((reference) => reference.condition).join(' OR ')} AS found`,
    [userId],
  );
  return rows[0]?.found ?? false;
}
