// The portal through which outsiders send their requests, as far as this side decides on it.

export const TAMRIX_ACCESS_MODES = ['login', 'link'] as const;
export const TAMRIX_RECEIPT_POLICIES = ['off', 'optional', 'required'] as const;
export const TAMRIX_ZELLE_MODES = ['off', 'optional', 'required'] as const;

export interface PortalProfile {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  access_mode: string;
  share_token: string | null;
  share_token_expires_at: string | null;
  max_submissions_per_day: number;
  receipt_policy: string;
  show_payment_method: boolean;
  payment_method_label: string | null;
  payment_method_note: string | null;
  zelle_field_mode: string;
  is_active: boolean;
  is_default: boolean;
  created_by: number | null;
  created_at: string;
  updated_at: string;
  share_url: string | null;
}

export interface ListedProfile extends PortalProfile {
  invited_user_count: number;
  request_count: number;
  /** The portal has yet to hear of the last change. */
  is_outdated: boolean;
}

export interface PortalUser {
  id: number;
  company_id: number;
  email: string;
  name: string;
  role: string;
  is_active: boolean;
  last_login: string | null;
  created_at: string;
}

export interface ListedPortalUser extends PortalUser {
  request_count: number;
  invite_expires_at: string | null;
  /** What is still to come of the invitation, or of the last change. */
  waits_for: 'portal' | 'mail' | null;
}

/** Beside both lists. */
export interface PortalState {
  /** The installation has a cloud service to which the portal belongs. */
  is_connected: boolean;
  /** Names of people and links whose access has ended here, while the portal still lets them in. */
  still_open: string[];
}
