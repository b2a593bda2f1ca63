// Appointments are booked and billed here, or by a connected system that does the same. Where both bill, every job is billed
// twice: while another one does, the company's own calendar goes on and its invoices and card payments rest.
import { database, type Runner, type Transaction } from '../../frame/server/database.ts';

/** Services that schedule and invoice by themselves, with their names for people. */
export const DOVARI_CONFLICTING_PROVIDERS: ReadonlyMap<string, string> = new Map([['jobber', 'Jobber']]);

export interface DovariRefusal {
  error: string;
  dovari_read_only: true;
}

/** Null where appointments may be billed here, else what their routes answer with 409. */
export async function dovariReadOnlyGuard(
  runner: Runner | Transaction,
  companyId: number,
): Promise<DovariRefusal | null> {
  const read = () =>
    runner.query<{ read_only: boolean; read_only_reason: string | null }>(
      'SELECT read_only, read_only_reason FROM dovari_settings WHERE company_id = $1',
      [companyId],
    );
  try {
    const { rows } = await ('savepoint' in runner ? runner.savepoint(read) : read());
    if (rows[0]?.read_only !== true) return null;
    const usual = 'Dovari is in read-only mode because another connected system handles your invoicing.';
    return { error: rows[0].read_only_reason || usual, dovari_read_only: true };
  } catch (error) {
    // Nobody is kept from billing because a setting can't be read.
    console.warn('Dovari read-only check failed, allowing:', (error as Error).message);
    return null;
  }
}

interface Conflict {
  kind: 'dovari';
  provider_name: string;
  appointment_count: number;
  already_read_only: false;
  headline: string;
  detail: string;
}

/** What a connection to this service would get in the way of. A failure holds up no connection. */
export async function findConflicts(
  companyId: number,
  slug: string,
): Promise<{ conflicts: Conflict[]; dovari_read_only?: boolean }> {
  const provider = DOVARI_CONFLICTING_PROVIDERS.get(slug.toLowerCase());
  if (!provider) return { conflicts: [] };
  try {
    const { rows } = await database.query<{ read_only: boolean; allow_public_booking: boolean }>(
      'SELECT read_only, allow_public_booking FROM dovari_settings WHERE company_id = $1',
      [companyId],
    );
    const [settings] = rows;
    if (!settings || settings.read_only) return { conflicts: [], dovari_read_only: settings?.read_only ?? false };
    const appointment_count = await countAppointments(companyId);
    const isUsed = appointment_count > 0 || settings.allow_public_booking;
    return { conflicts: isUsed ? [conflictWith(provider, appointment_count)] : [], dovari_read_only: false };
  } catch (error) {
    console.error('Error checking integration conflicts:', error);
    return { conflicts: [] };
  }
}

const countAppointments = (companyId: number): Promise<number> =>
  database
    .query<{ count: number }>(
      `SELECT count(*)::integer AS count FROM appointments
       WHERE company_id = $1 AND status NOT IN ('cancelled', 'no_show')`,
      [companyId],
    )
    .then(
      ({ rows }) => rows[0]!.count,
      () => 0,
    );

const conflictWith = (provider_name: string, appointment_count: number): Conflict => ({
  kind: 'dovari',
  provider_name,
  appointment_count,
  already_read_only: false,
  headline: "You're using Dovari for booking and invoicing",
  detail: `${provider_name} does scheduling and invoicing too. If both create invoices into these books, the same job gets billed twice. We can put Dovari in read-only mode — your calendar and appointments stay, but invoicing and card charges come from ${provider_name} only.`,
});
