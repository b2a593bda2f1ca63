// What an outside payroll provider can do for a company that is connected with it. A provider supplies what it has; the rest
// says so.
import { Refusal } from '../../../frame/server/refusal.ts';

/** A row of `payroll_connections`. */
export interface PayrollConnection {
  id: number;
  company_id: number;
  provider: string;
  access_token_encrypted: string | null;
  refresh_token_encrypted: string | null;
  token_expires_at: Date | null;
  external_company_id: string | null;
  is_active: boolean;
  created_at: Date;
  last_synced_at: Date | null;
}

export interface ProviderTokens {
  access_token: string;
  refresh_token: string;
  expires_at: Date;
}

/** An employee's record as it is stored, and the provider's id where it knows them. */
export interface PushedEmployee {
  id: number;
  external_employee_id: string | null;
  first_name: string;
  last_name: string;
  email: string | null;
  date_of_birth: string | null;
  /** Encrypted. */
  ssn: string | null;
  job_title: string | null;
  hire_date: string | null;
  pay_rate: string | null;
  pay_type: string | null;
}

export interface PushResult {
  employee_id: number;
  status: 'created' | 'updated' | 'failed';
  external_id?: string;
  error?: string;
}

/** What somebody else's service does wrong is told to the user in its own sentence. */
export function providerFailure(sentence: string): Refusal {
  return new Refusal(500, sentence);
}

const missing = (): Promise<never> => Promise.reject(providerFailure('Not implemented'));

export class IPayrollProvider {
  initiateOAuth(): { authUrl: string; state: string } {
    throw providerFailure('Not implemented');
  }
  completeOAuth(_code: string): Promise<ProviderTokens & { external_company_id: string | null }> {
    return missing();
  }
  refreshAccessToken(_refreshToken: string): Promise<ProviderTokens> {
    return missing();
  }
  syncEmployees(_employees: readonly PushedEmployee[]): Promise<PushResult[]> {
    return missing();
  }
  getEmployees(): Promise<Record<string, unknown>[]> {
    return missing();
  }
  createEmployee(_employee: PushedEmployee): Promise<Record<string, unknown>> {
    return missing();
  }
  updateEmployee(_externalId: string, _employee: PushedEmployee): Promise<Record<string, unknown>> {
    return missing();
  }
  syncTimeEntries(_entries: readonly unknown[]): Promise<unknown> {
    return missing();
  }
  syncCompensation(_data: unknown): Promise<unknown> {
    return missing();
  }
  getPayrollRuns(_startDate: string, _endDate: string): Promise<Record<string, unknown>[]> {
    return missing();
  }
  getPayrollRun(_runId: string): Promise<Record<string, unknown>> {
    return missing();
  }
  getPayrollExpenses(_runId: string): Promise<unknown> {
    return missing();
  }
}
