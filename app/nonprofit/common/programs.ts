export interface Program {
  id: number;
  name: string;
  description: string | null;
  is_active: boolean;
}

export interface ListedProgram extends Program {
  /** How many accounts are kept for it. */
  account_count: number;
}
