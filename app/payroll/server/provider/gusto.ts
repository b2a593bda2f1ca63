// Gusto's API. Tokens lie encrypted in the connection's row, which is locked while they are exchanged for new ones: whoever
// sent the old refresh token a second time would lose the connection.

import { randomBytes } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { transaction } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import {
  IPayrollProvider,
  type PayrollConnection,
  type ProviderTokens,
  type PushedEmployee,
  type PushResult,
  providerFailure,
} from './payroll-provider.ts';

/**
 * In milliseconds, so a request is given up after 30 seconds.
 */
const timeoutMs = 30_000;

/**
 * Calls to the API go through makeRequest, which gets a token, sends, and renews once on a 401.
 * Sign-in and renewal go through requestTokens instead, as they authenticate with the client's id
 * and secret. Both end in reach, where the demo check, the time limit and the ban on redirects
 * apply.
 */
export class GustoProvider extends IPayrollProvider {
  /**
   * Null while somebody is still signing in. Renewing replaces it with the row as stored, so later
   * calls on the same object use the new tokens.
   */
  private connection: PayrollConnection | null;
  private readonly signInHost = process.env.GUSTO_API_URL ?? 'https://api.gusto.com';
  private readonly apiBase = `${process.env.GUSTO_API_URL ?? apiHost()}/v1`;
  private readonly clientId = process.env.GUSTO_CLIENT_ID ?? '';
  private readonly clientSecret = process.env.GUSTO_CLIENT_SECRET ?? '';
  private readonly redirectUri = process.env.GUSTO_REDIRECT_URI ?? 'http://localhost:3000/api/payroll/oauth/callback';

  constructor(connection: PayrollConnection | null) {
    super();
    this.connection = connection;
  }

  override initiateOAuth(): { authUrl: string; state: string } {
    // Sixteen random bytes become 32 hexadecimal digits. The state goes into the address and is
    // also returned, so the caller can recognize it when the browser comes back.
    const state = randomBytes(16).toString('hex');
    const query = new URLSearchParams({
      client_id: this.clientId,
      redirect_uri: this.redirectUri,
      response_type: 'code',
      state,
    });
    return { authUrl: `${this.signInHost}/oauth/authorize?${query}`, state };
  }

  override async completeOAuth(code: string): Promise<ProviderTokens & { external_company_id: string | null }> {
    // OAuth wants the same redirect address here as in the authorization request, hence the shared
    // field.
    const grant = { grant_type: 'authorization_code', code, redirect_uri: this.redirectUri };
    const answer = await this.requestTokens(grant, 'OAuth token exchange failed');
    const { uuid } = fieldsOf(answer.resource);
    return { ...readTokens(answer), external_company_id: typeof uuid === 'string' ? uuid : null };
  }

  override async refreshAccessToken(refreshToken: string): Promise<ProviderTokens> {
    const grant = { grant_type: 'refresh_token', refresh_token: refreshToken };
    return readTokens(await this.requestTokens(grant, 'Token refresh failed'));
  }

  /** One after the other; whoever is refused doesn't keep the others back. */
  override async syncEmployees(employees: readonly PushedEmployee[]): Promise<PushResult[]> {
    // Results keep the order of the employees, one for each, failed ones included.
    const results: PushResult[] = [];
    for (const employee of employees) results.push(await this.push(employee));
    return results;
  }

  override getEmployees(): Promise<Record<string, unknown>[]> {
    return this.makeRequest('GET', `/companies/${this.companyPath()}/employees`);
  }

  override createEmployee(employee: PushedEmployee): Promise<Record<string, unknown>> {
    return this.makeRequest('POST', `/companies/${this.companyPath()}/employees`, mapToGustoFormat(employee));
  }

  override updateEmployee(externalId: string, employee: PushedEmployee): Promise<Record<string, unknown>> {
    return this.makeRequest('PUT', `/employees/${encodeURIComponent(externalId)}`, mapToGustoFormat(employee));
  }

  override getPayrollRuns(startDate: string, endDate: string): Promise<Record<string, unknown>[]> {
    const query = new URLSearchParams({ start_date: startDate, end_date: endDate });
    return this.makeRequest('GET', `/companies/${this.companyPath()}/payrolls?${query}`);
  }

  override getPayrollRun(runId: string): Promise<Record<string, unknown>> {
    return this.makeRequest('GET', `/payrolls/${encodeURIComponent(runId)}`);
  }

  async getAccessToken(): Promise<string> {
    if (!this.connection) throw providerFailure('No connection configured');
    const { token_expires_at: expiry, access_token_encrypted: token } = this.connection;
    // A token whose expiry is this very moment already counts as expired. Without a stored expiry
    // it is simply used, and a 401 in makeRequest leads to the renewal.
    return expiry && expiry.getTime() <= Date.now() ? this.renewTokens(token) : decrypt(token)!;
  }

  /** A refused token is exchanged once. */
  async makeRequest<Answer>(method: 'GET' | 'POST' | 'PUT', path: string, data?: unknown): Promise<Answer> {
    // The token is a parameter because the same request may go out twice with different ones. A
    // GET carries no body.
    const send = (token: string) =>
      reach(`${this.apiBase}${path}`, {
        method,
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        ...(method !== 'GET' && { body: JSON.stringify(data) }),
      });
    let answer = await send(await this.getAccessToken());
    // The connection is read again here, as getAccessToken may have just replaced it: renewTokens
    // must be told the token that was really refused. A second 401 isn't retried and falls through
    // to the error below.
    if (answer.status === 401) answer = await send(await this.renewTokens(this.connection!.access_token_encrypted));
    if (!answer.ok) throw providerFailure(`Gusto API error: ${answer.status} ${answer.statusText}`);
    return (await answer.json()) as Answer;
  }

  /**
   * Whether the provider already knows the employee decides between update and create. Errors
   * become a failed result instead of being thrown, which is what lets the loop in syncEmployees
   * go on.
   */
  private async push(employee: PushedEmployee): Promise<PushResult> {
    const { id: employee_id, external_employee_id: knownId } = employee;
    try {
      if (knownId) {
        await this.updateEmployee(knownId, employee);
        return { employee_id, status: 'updated', external_id: knownId };
      }
      const { id } = await this.createEmployee(employee);
      return { employee_id, status: 'created', external_id: String(id) };
    } catch (error) {
      return { employee_id, status: 'failed', error: (error as Error).message };
    }
  }

  /** Somebody else may have renewed them while this request waited for the row: then theirs are good. */
  private async renewTokens(usedToken: string | null): Promise<string> {
    const { id } = this.connection!;
    return transaction(async (client) => {
      // A second request for the same connection waits at this line until the first has committed,
      // and then reads the new row. This lock mode still lets other tables add rows that refer to
      // the connection.
      const { rows } = await client.query<PayrollConnection>(
        'SELECT * FROM payroll_connections WHERE id = $1 FOR NO KEY UPDATE',
        [id],
      );
      this.connection = rows[0] ?? null;
      if (!this.connection) throw providerFailure('No connection configured');
      // Compares the encrypted texts. Say two requests both used X: the first stores Y, and the
      // second finds Y where it expected X, so it returns Y's token without sending any refresh
      // token.
      if (this.connection.access_token_encrypted !== usedToken) return decrypt(this.connection.access_token_encrypted)!;
      const tokens = await this.refreshAccessToken(decrypt(this.connection.refresh_token_encrypted) ?? '');
      // Both tokens are replaced together while the row is still locked, so nobody who waited can
      // read the old refresh token.
      const stored = await client.query<PayrollConnection>(
        `UPDATE payroll_connections
         SET access_token_encrypted = $2, refresh_token_encrypted = $3, token_expires_at = $4 WHERE id = $1 RETURNING *`,
        [id, encrypt(tokens.access_token), encrypt(tokens.refresh_token), tokens.expires_at],
      );
      this.connection = stored.rows[0]!;
      // Returned in plain form, since the caller puts it straight into the Authorization header.
      return tokens.access_token;
    });
  }

  /**
   * Serves both grants, which differ only in the fields merged into the body and in the wording of
   * the failure. The message has the status but not the provider's answer.
   */
  private async requestTokens(grant: object, failure: string): Promise<Record<string, unknown>> {
    const answer = await reach(`${this.signInHost}/oauth/token`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ client_id: this.clientId, client_secret: this.clientSecret, ...grant }),
    });
    if (!answer.ok) throw providerFailure(`${failure}: ${answer.status}`);
    return fieldsOf(await answer.json());
  }

  private companyPath(): string {
    return encodeURIComponent(this.connection?.external_company_id ?? '');
  }
}

function apiHost(): string {
  // Only the exact word production selects the live host; an unset or different value means the
  // demo one.
  return process.env.GUSTO_ENV === 'production' ? 'https://api.gusto.com' : 'https://api.gusto-demo.com';
}

async function reach(url: string, request: RequestInit): Promise<Response> {
  // Stands outside the try, so that its refusal isn't reported as a service that can't be reached.
  refuseInDemo('A payroll service');
  try {
    // A redirect makes the request fail, so tokens and the client's secret aren't carried on to
    // another address. Answers with an error status don't throw, which is why the callers check ok
    // themselves.
    return await fetch(url, { ...request, redirect: 'error', signal: AbortSignal.timeout(timeoutMs) });
  } catch {
    throw providerFailure('Gusto could not be reached. Please try again later.');
  }
}

function readTokens({ access_token, refresh_token, expires_in }: Record<string, unknown>): ProviderTokens {
  if (typeof access_token !== 'string' || typeof refresh_token !== 'string')
    throw providerFailure('Gusto sent no tokens');
  // A lifetime of 7200 puts the expiry two hours ahead. With none given it is now, so the next
  // call renews first.
  return { access_token, refresh_token, expires_at: new Date(Date.now() + Number(expires_in || 0) * 1000) };
}

/** The only place where an identity number leaves the system. */
export function mapToGustoFormat(employee: PushedEmployee) {
  const { first_name, last_name, email, date_of_birth, ssn, job_title, hire_date, pay_rate, pay_type } = employee;
  // Any pay type but salary is sent as an hourly rate.
  const job = {
    title: job_title || 'Employee',
    hire_date,
    rate: pay_rate,
    payment_unit: pay_type === 'salary' ? 'Year' : 'Hour',
  };
  // The number is stored encrypted and is decrypted only as the request is built.
  return { first_name, last_name, email, date_of_birth, ssn: decrypt(ssn), jobs: [job] };
}

export function mapFromGustoFormat(employee: Record<string, unknown>) {
  const { id, first_name, last_name, email, ssn, date_of_birth, jobs } = employee;
  // Only the first job is read, and any unit but Year, or none, becomes hourly.
  const job = fieldsOf(Array.isArray(jobs) ? jobs[0] : null);
  return {
    external_id: id,
    first_name,
    last_name,
    email,
    ssn,
    date_of_birth,
    job_title: job.title,
    hire_date: job.hire_date,
    pay_rate: job.rate,
    pay_type: job.payment_unit === 'Year' ? 'salary' : 'hourly',
  };
}
