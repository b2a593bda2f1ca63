// Suppliers, agents and guests, which all tabs of the workspace offer.
import { type Content, html } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { customerList } from '../../frame/browser/lists.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { textOf } from '../../nonprofit/browser/kit/fields.ts';
import type { SalesRep } from '../../parties/common/sales-rep.ts';
import type { Supplier } from '../common/bookings.ts';

export let travelSuppliers: readonly Supplier[] = [];
export let travelReps: readonly SalesRep[] = [];
export let travelGuests: readonly string[] = [];

onCompanyChanged(() => {
  [travelSuppliers, travelReps, travelGuests] = [[], [], []];
});

/** Reads them anew: percents and rates may have changed in the settings. What can't be read is an empty list. */
export async function readTravelLists(): Promise<void> {
  const orNone = <Row>(reading: Promise<readonly Row[]>): Promise<readonly Row[]> =>
    reading.catch((error) => {
      if (isAborted(error)) throw error;
      console.error('A list of the travel screens could not be read:', error);
      return [];
    });
  const answers = await latest(
    readTravelLists,
    Promise.all([
      orNone(request<Supplier[]>('GET', '/api/travel/suppliers')),
      orNone(request<SalesRep[]>('GET', '/api/sales-reps')),
      orNone(customerList.load()),
    ]),
  );
  if (!answers) return;
  const [suppliers, reps, customers] = answers;
  [travelSuppliers, travelReps] = [suppliers, reps];
  travelGuests = customers.filter(({ is_active }) => is_active !== false).map((customer) => customer.customer_name);
}

export function addSupplier(added: Supplier): void {
  const others = travelSuppliers.filter(({ supplier_value_id: id }) => id !== added.supplier_value_id);
  // One that was there already has its rate.
  const known = travelSuppliers.find(({ supplier_value_id: id }) => id === added.supplier_value_id);
  travelSuppliers = [...others, known ?? added].sort((one, other) => one.name.localeCompare(other.name));
}

export function addGuest(name: string): void {
  if (travelGuests.some((known) => known.toLowerCase() === name.toLowerCase())) return;
  travelGuests = [...travelGuests, name].sort((one, other) => one.localeCompare(other));
  customerList.invalidate();
}

export const nameWithInitials = ({ name, initials }: Pick<SalesRep, 'name' | 'initials'>): string =>
  initials ? `${name} (${initials})` : name;

/** Options of a select, below the one that stands for none. */
export const optionsOf = <Row>(none: string, rows: readonly Row[], option: (row: Row) => [id: number, text: string]) =>
  html`<option value="">${none}</option>${rows.map((row) => {
    const [id, text] = option(row);
    return html`<option value=${id}>${text}</option>`;
  })}`;

export const supplierOptions = (none: string): Content =>
  optionsOf(none, travelSuppliers, ({ supplier_value_id: id, name }) => [id, name]);

/** Those who have left are offered where past bookings are looked for. */
export const agentOptions = (none: string, which: 'all' | 'active' = 'all'): Content =>
  optionsOf(
    none,
    travelReps.filter(({ is_active }) => which === 'all' || is_active !== false),
    (rep) => [rep.id, nameWithInitials(rep)],
  );

const statusNames: Record<string, [look: string, text: string]> = {
  booked: ['draft', 'Booked'],
  commission_received: ['pending', 'Received'],
  paid: ['paid', 'Paid'],
  void: ['void', 'Void'],
};

export const statusTexts: Record<string, string> = {
  booked: 'Booked',
  commission_received: 'Commission received',
  paid: 'Paid',
  void: 'Void',
};

/** A status of another program shows its own text. */
export function bookingStatus(status: string | null): Content {
  const key = status?.toLowerCase() || 'booked';
  const [look, text] = statusNames[key] ?? ['draft', key];
  return html`<span class="status status-${look}">${text}</span>`;
}

export const percentText = (percent: number | string | null | undefined): string =>
  percent === null || percent === undefined ? '' : `${Number(percent)}%`;

/** A percent as somebody typed it, with its sign or without. The server says what is wrong with it. */
export const percentOf = (id: string): string | null => textOf(id)?.replace(/\s*%$/, '') || null;
