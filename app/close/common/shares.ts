// Links behind which people without an account read a pack.

export interface Share {
  id: number;
  pack_id: number | null;
  edition_id: number | null;
  revision_id: number | null;
  url: string;
  label: string;
  has_pin: boolean;
  expires_at: string | null;
  /** What a link shows that follows the latest revision: of its edition, or of the pack's newest one. */
  scope: 'edition' | 'pack';
  follow_latest: boolean;
  status: 'active' | 'revoked' | 'expired' | 'locked';
  revoked_at: string | null;
  revoke_pending: boolean;
  locked_until: string | null;
  view_count: number;
  last_viewed_at: string | null;
  created_at: string;
  created_by_name: string | null;
  edition_period_label: string | null;
  created_revision_no: number | null;
  published_revision_id: number | null;
  published_revision_no: number | null;
  published_period_label: string | null;
  published_at: string | null;
  /** Why the link doesn't show yet what it should: somebody has to review it, or it could not be sent. */
  pending: { reason: 'review' | 'retry'; revision_id: number | null; revision_no: number | null } | null;
  last_error: string | null;
  qr_svg?: string | null;
}

export interface ShareView {
  viewed_at: string;
  country: string | null;
  device_type: string | null;
}

export interface ShareViews {
  share: Share;
  offline: boolean;
  message?: string;
  views: ShareView[];
  view_count: number;
  last_viewed_at: string | null;
}

export const isPin = (text: string): boolean => /^\d{4,8}$/.test(text);

export const expiries = { '7d': 7, '30d': 30, '90d': 90, none: null } as const;
export type Expiry = keyof typeof expiries;
