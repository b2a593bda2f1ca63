export const stagedStatuses = ['pending', 'approved', 'declined'] as const;

/** A document that the assistant has prepared, as the server keeps it. */
export interface StagedItem {
  id: number;
  /** The form that opens it again. */
  action_type: string;
  title: string | null;
  summary: string | null;
  payload: StagedPayload;
  status: (typeof stagedStatuses)[number];
  /** Its form saves with this key, as its approval does. */
  request_key: string;
  created_at: string;
}

export interface StagedPayload {
  /** All that its form holds. */
  document?: Record<string, unknown>;
  [field: string]: unknown;
}
