/** Report settings under a name, to be run again. */
export interface MemorizedReport {
  id: number;
  name: string;
  description: string | null;
  /** Such as 'standard:income_statement'. */
  report_type: string;
  folder_id: number | null;
  /** Null for one that everybody in the company sees. */
  user_id: number | null;
  config: Record<string, unknown>;
  display_order: number;
  created_at: string;
  updated_at: string;
  last_run_at: string | null;
  is_shared: boolean;
}

export interface MemorizedReportFolder {
  id: number;
  name: string;
  user_id: number | null;
  display_order: number;
  created_at: string;
  is_shared: boolean;
}
