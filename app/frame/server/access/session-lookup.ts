// Whom a session token stands for. Requests that arrive at the same moment ask the database together, since the trip
// there costs the server more than what is read. Nothing is kept: a session that has ended opens nothing from then on.

import { prepared, query } from '../database.ts';
import type { CallCompany } from './callers.ts';
import { sessionDigest } from './sessions.ts';

/** The session with its user, and the stated company when the user belongs to it. */
export interface FoundSession {
  id: number;
  /** Its last activity or its company is to be written anew. */
  is_stale: boolean;
  user_id: number;
  username: string;
  is_primary_admin: boolean;
  company: CallCompany | null;
}

interface Question {
  digest: string;
  companyId: number | null;
  resolve(session: FoundSession | null): void;
  reject(reason: unknown): void;
}

let waiting: Question[] = [];

/** The live session of a token, or null. */
export function findSession(token: string, companyId: number | null): Promise<FoundSession | null> {
  return new Promise((resolve, reject) => {
    if (waiting.length === 0) setImmediate(ask);
    waiting.push({ digest: sessionDigest(token), companyId, resolve, reject });
  });
}

async function ask(): Promise<void> {
  const questions = waiting;
  waiting = [];
  try {
    const { rows } = await query<SessionRow>(findSessions, [
      questions.map(({ digest }) => digest),
      questions.map(({ companyId }) => companyId),
    ]);
    const found = new Map(rows.map((row) => [row.place, row]));
    for (const [index, { resolve }] of questions.entries()) resolve(sessionOf(found.get(index + 1)));
  } catch (error) {
    for (const { reject } of questions) reject(error);
  }
}

interface SessionRow extends Omit<FoundSession, 'company'> {
  place: number;
  company_id: number | null;
  company_name: string;
  created_by: number | null;
  is_demo: boolean;
  role_id: number | null;
  role_name: string | null;
}

const findSessions = prepared(`
  SELECT asked.place::integer, s.id, u.id AS user_id, u.username, u.is_primary_admin,
         c.id AS company_id, c.name AS company_name, c.created_by, c.is_demo, m.role_id, r.role_name,
         (s.last_activity_at < now() - interval '1 minute'
           OR s.company_id IS DISTINCT FROM COALESCE(c.id, s.company_id)) AS is_stale
  FROM unnest($1::text[], $2::integer[]) WITH ORDINALITY AS asked (digest, company_id, place)
  JOIN active_sessions s ON s.session_token = asked.digest AND s.is_active AND s.expires_at > now()
  JOIN users u ON u.id = s.user_id AND u.is_active
  LEFT JOIN company_users m ON m.user_id = u.id AND m.company_id = asked.company_id
  LEFT JOIN companies c ON c.id = m.company_id AND c.is_active
  LEFT JOIN user_roles r ON r.id = m.role_id`);

function sessionOf(row: SessionRow | undefined): FoundSession | null {
  if (!row) return null;
  const { place, company_id: id, company_name: name, created_by, is_demo, role_id, role_name, ...session } = row;
  return { ...session, company: id === null ? null : { id, name, created_by, is_demo, role_id, role_name } };
}
