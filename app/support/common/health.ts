// How sound the data are and how fast they answer, as the server says it and the page shows it.

/** Faults of one kind. */
export interface IssueGroup {
  type: string;
  /** How many records it lists, which may not be all. */
  count: number;
  /** Of all companies, so that pages get none of them. */
  records: Record<string, unknown>[];
  message: string;
}

export interface CheckResult {
  name: string;
  status: 'passed' | 'failed' | 'error';
  severity: 'info' | 'high' | 'critical';
  issues?: IssueGroup[];
  error?: string;
}

/** One look at the data of all companies. */
export interface IntegrityRun {
  /** ISO 8601, UTC. */
  timestamp: string;
  checks?: Record<string, CheckResult>;
  /** Kinds of faults, not records. */
  issuesFound: number;
  criticalIssues: number;
  error?: string;
}

export type HealthLevel = 'green' | 'yellow' | 'red';

export interface LightHealth {
  counts: { transactions: number; lines: number; accounts: number; invoices: number; bills: number };
  /** Over all companies that the user can open. */
  totals: { transactions: number; companies: number };
}

export interface FileHealth extends LightHealth {
  overall: HealthLevel;
  probes: HealthProbe[];
}

/** Something that users wait for. */
export interface HealthProbe {
  name: string;
  ms: number;
  level: HealthLevel;
}
