// The field of invoices and estimates that names who sold.
import { draw, html } from '../../frame/browser/draw.ts';
import { chooseStored } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import type { SalesRep } from '../common/sales-rep.ts';

/** The company's sales reps by name; none when they can't be read. */
export async function dpLoadSalesReps(): Promise<SalesRep[]> {
  try {
    return await request<SalesRep[]>('GET', '/api/sales-reps');
  } catch (error) {
    console.error('The sales reps could not be loaded:', error);
    return [];
  }
}

/**
 * Fills a form's select with the active reps and chooses the record's own, which is offered in any case. The row around it
 * (`.dp-sales-rep-row`) shows only where there is somebody to choose.
 */
export async function dpPopulateSalesRepDropdown(selectId: string, selectedId: number | null = null): Promise<void> {
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  if (!select) return;
  const reps = await dpLoadSalesReps();
  const offered = reps.filter((rep) => rep.is_active || rep.id === selectedId);
  const isEmpty = offered.length === 0 && selectedId === null;
  select.closest('.dp-sales-rep-row')?.classList.toggle('hidden', isEmpty);
  draw(select, [
    html`<option value="">${isEmpty ? '-- No reps --' : '-- No Sales Rep --'}</option>`,
    ...offered.map(
      (rep) => html`<option value=${rep.id}>${rep.name}${rep.initials ? ` (${rep.initials})` : ''}</option>`,
    ),
  ]);
  chooseStored(select, selectedId, 'Sales rep as stored');
}
