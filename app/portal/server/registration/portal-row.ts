// A sign-up form as it is stored, and as screens get it.
import { randomBytes } from 'node:crypto';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { FormField, RegistrationPortal } from '../../common/registration.ts';

/** A row of `registration_portals`. */
export interface PortalRow {
  id: number;
  company_id: number;
  name: string;
  description: string | null;
  confirmation_message: string | null;
  share_token: string;
  fields: FormField[];
  closes_at: Date | null;
  is_active: boolean;
  auto_create: boolean;
  max_submissions_per_day: number;
  /**
   * True while the online copy may lag behind this row. The minutely pass publishes marked forms
   * again.
   */
  needs_publish: boolean;
  /**
   * May lie in the past, since nothing here clears it when it runs out, so readers compare it with
   * the present moment.
   */
  live_until: Date | null;
  archived_at: Date | null;
  deleted_at: Date | null;
  updated_at: Date;
}

export interface Counts {
  pending_count: number;
  total_count: number;
}

export const missingPortal = 'Registration portal not found';

/**
 * 24 random bytes become 48 hex digits, which can stand in a web address without escaping.
 */
export const regNewToken = (): string => randomBytes(24).toString('hex');

/** Where people find the form; null where no online service is set up. */
export function regShareUrl(token: string): string | null {
  // Slashes at the end are cut, so the address has exactly one before "register" however it was
  // configured.
  const address = supportServiceUrl()?.replace(/\/+$/, '');
  return address ? `${address}/register/${token}` : null;
}

export function regPortalIsOpen({ is_active, deleted_at, archived_at, closes_at }: PortalRow): boolean {
  // A closing date equal to the present moment already counts as closed; without a date the form
  // stays open.
  return is_active && !deleted_at && !archived_at && (!closes_at || closes_at > new Date());
}

export function regDecoratePortal(
  portal: PortalRow,
  counts: Counts = { pending_count: 0, total_count: 0 },
): PortalRow & Counts & Pick<RegistrationPortal, 'is_open' | 'share_url'> {
  const { pending_count, total_count } = counts;
  // The row is spread first so that the keys after it win: a live_until that has passed goes out
  // as null.
  return {
    ...portal,
    live_until: portal.live_until && portal.live_until > new Date() ? portal.live_until : null,
    is_open: regPortalIsOpen(portal),
    share_url: regShareUrl(portal.share_token),
    pending_count,
    total_count,
  };
}

export async function regLoadPortal(companyId: number, id: number): Promise<PortalRow | null> {
  // The company is part of the condition, so another company's form is as missing as a deleted
  // one.
  const { rows } = await database.query<PortalRow>(
    'SELECT * FROM registration_portals WHERE id = $1 AND company_id = $2 AND deleted_at IS NULL',
    [id, companyId],
  );
  return rows[0] ?? null;
}

export async function requirePortal(companyId: number, id: number): Promise<PortalRow> {
  const portal = await regLoadPortal(companyId, id);
  if (!portal) throw notFound(missingPortal);
  return portal;
}
