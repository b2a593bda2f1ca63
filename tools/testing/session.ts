// People who call the API as the pages do, for tests and benches.
import { setTimeout as delay } from 'node:timers/promises';
import { query } from '../../app/frame/server/database.ts';

export interface Answer {
  status: number;
  /** The parsed JSON, or the text of anything else. */
  body: any;
  headers: Headers;
}

export interface Caller {
  get(path: string): Promise<Answer>;
  post(path: string, body?: unknown): Promise<Answer>;
  put(path: string, body?: unknown): Promise<Answer>;
  patch(path: string, body?: unknown): Promise<Answer>;
  delete(path: string, body?: unknown): Promise<Answer>;
}

/** Calls with these headers only, as people do who have no account of the books. */
export function callerWith(url: string, headers: Record<string, string> = {}): Caller {
  return {
    get: (path) => call(url, headers, 'GET', path),
    post: (path, body) => call(url, headers, 'POST', path, body),
    put: (path, body) => call(url, headers, 'PUT', path, body),
    patch: (path, body) => call(url, headers, 'PATCH', path, body),
    delete: (path, body) => call(url, headers, 'DELETE', path, body),
  };
}

/** Somebody signed in, who calls the API as the pages do. */
export interface Session extends Caller {
  userId: number;
  username: string;
  token: string;
  /** The company that the calls name; null for calls without one. */
  companyId: number | null;
  /** Creates a company and answers a session of the same user in it. `options` are further fields of the request. */
  createCompany(name?: string, options?: Record<string, unknown>): Promise<CompanySession>;
  inCompany(companyId: number): CompanySession;
}

export interface CompanySession extends Session {
  companyId: number;
  /** Registers another user, who joins this company with the role, such as 'viewer'. */
  addMember(roleName: string): Promise<CompanySession>;
}

/** Waits until it is written in which company somebody works, which happens behind the answer's back. */
export async function untilSeenAtWork({ userId, companyId }: CompanySession): Promise<void> {
  const place = 'SELECT FROM active_sessions WHERE user_id = $1 AND company_id = $2 AND is_active';
  while ((await query(place, [userId, companyId])).rowCount === 0) await delay(5);
}

/** Several processes may fill one database. */
let namesGiven = process.pid * 1000;

function uniqueName(kind: string): string {
  namesGiven += 1;
  return `${kind}${namesGiven}`;
}

/** Registers a user, who has been asked already how they would like to work. */
export async function register(url: string, username = uniqueName('user')): Promise<Session> {
  const email = `${username.toLowerCase()}@example.com`;
  const answer = await call(url, {}, 'POST', '/api/register', { username, email, password: 'correct horse' });
  const { token, user } = expectSuccess(answer);
  // The question with which screen to begin would stand before every other one.
  const answered = { home_prompt_dismissed_at: new Date().toISOString() };
  await call(url, { Authorization: `Bearer ${token}` }, 'PATCH', '/api/user-app-settings', answered);
  return sessionOf(url, { userId: user.id, username, token }, null);
}

type Identity = Pick<Session, 'userId' | 'username' | 'token'>;

function sessionOf(url: string, identity: Identity, companyId: null): Session;
function sessionOf(url: string, identity: Identity, companyId: number): CompanySession;
function sessionOf(url: string, identity: Identity, companyId: number | null): Session {
  const headers: Record<string, string> = { Authorization: `Bearer ${identity.token}` };
  if (companyId !== null) headers['X-Company-ID'] = String(companyId);
  const inCompany = (id: number) => sessionOf(url, identity, id);
  const session: Session = {
    ...identity,
    companyId,
    ...callerWith(url, headers),
    inCompany,
    createCompany: async (companyName = uniqueName('Company '), options = {}) => {
      const answer = await call(url, headers, 'POST', '/api/companies/create', { companyName, ...options });
      return inCompany(expectSuccess(answer).companyId);
    },
  };
  return companyId === null ? session : Object.assign(session, { addMember: addMemberTo(url, companyId) });
}

function addMemberTo(url: string, companyId: number) {
  return async (roleName: string): Promise<CompanySession> => {
    const member = await register(url);
    const added = await query(
      `INSERT INTO company_users (company_id, user_id, role_id)
       SELECT $1, $2, id FROM user_roles WHERE role_name = $3`,
      [companyId, member.userId, roleName],
    );
    if (added.rowCount !== 1) throw new Error(`There is no role ${roleName}`);
    return member.inCompany(companyId);
  };
}

async function call(
  url: string,
  headers: Record<string, string>,
  method: string,
  path: string,
  body?: unknown,
): Promise<Answer> {
  const isForm = body instanceof FormData;
  const answer = await fetch(url + path, {
    method,
    headers: body === undefined || isForm ? headers : { ...headers, 'Content-Type': 'application/json' },
    body: isForm ? body : JSON.stringify(body),
  });
  const text = await answer.text();
  const isJson = answer.headers.get('content-type')?.includes('json') && text !== '';
  return { status: answer.status, body: isJson ? JSON.parse(text) : text, headers: answer.headers };
}

function expectSuccess({ status, body }: Answer): any {
  if (status < 300) return body;
  throw new Error(`The server answered ${status}: ${JSON.stringify(body)}`);
}
