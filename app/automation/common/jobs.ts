// Work that a company lets the server do by itself.

export const jobFrequencies = ['daily', 'weekly', 'monthly'] as const;
export type JobFrequency = (typeof jobFrequencies)[number];

export interface AutomatedJob {
  id: number;
  company_id: number;
  job_type: string;
  job_name: string;
  /** 'HH:MM' by the server's clock. */
  schedule_time: string;
  schedule_days: JobFrequency;
  is_enabled: boolean;
  config: unknown;
  /** Null while the job is disabled. */
  next_run_at: string | null;
  last_run_at: string | null;
  last_run_status: 'success' | 'failed' | null;
  last_run_message: string | null;
  run_count: number;
  error_count: number;
  updated_at: string;
}

export interface JobRun {
  id: number;
  job_id: number;
  status: 'running' | 'success' | 'failed';
  started_at: string;
  completed_at: string | null;
  message: string | null;
  details: Record<string, unknown>;
}

export interface JobResult {
  success: boolean;
  /** A sentence for the user. */
  message: string;
  details?: Record<string, unknown>;
}

/** The file holds pay, bank details and credentials. */
export const isExport = ({ job_type }: Pick<AutomatedJob, 'job_type'>): boolean => job_type === 'company_backup';
