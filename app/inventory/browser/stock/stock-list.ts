// What lies where, and what it is worth.
import type { Place } from '../../../frame/browser/address.ts';
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { itemPicker } from '../../../frame/browser/picker.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { StockPage, StockRow, StockSummary } from '../../common/stock.ts';
import { fillLocationFilter } from './location-list.ts';

/** Its number on the page stands for the product at its location. */
type ListedStock = StockRow & { id: number };

let list: RecordList<ListedStock, StockSummary> | null = null;

export async function showStock(container: HTMLElement, onPlace: (place: Place) => void, place?: Place): Promise<void> {
  list ??= mountList(container, onPlace);
  const choices = fillLocationFilter('stockLocationFilter');
  // The address may name one of them.
  if (place) await choices;
  await Promise.all([choices, place ? list.goTo(place) : list.load()]);
}

onCompanyChanged(() => list?.reset());

/** Reads figures and rows anew. */
export const loadInventoryDashboard = async (): Promise<void> => list?.load();

function mountList(container: HTMLElement, onPlace: (place: Place) => void): RecordList<ListedStock, StockSummary> {
  const place = container.appendChild(document.createElement('div'));
  const quantity = (value: string | number) =>
    html`${Number(value) === 0 ? '–' : formatNumber(value).replace('-', '−')}`;
  const mounted = new RecordList<ListedStock, StockSummary>(
    place,
    {
      records: 'stock',
      columns: [
        { title: 'Product', show: (row) => row.product_name },
        { title: 'SKU', className: 'col-number spare', show: (row) => row.sku ?? '' },
        { title: 'Location', className: 'col-type', show: (row) => row.location_name },
        { title: 'On hand', className: 'col-amount col-quantity roomy', show: (row) => quantity(row.quantity_on_hand) },
        {
          title: 'Allocated',
          className: 'col-amount col-quantity spare',
          show: (row) => quantity(row.quantity_allocated),
        },
        {
          title: 'Available',
          className: 'col-amount col-quantity',
          leads: true,
          show: (row) => quantity(row.quantity_available),
        },
        {
          title: 'On order',
          className: 'col-amount col-quantity spare',
          show: (row) => quantity(row.quantity_on_order),
        },
        { title: 'Average cost', className: 'col-amount roomy', show: (row) => row.average_cost },
        { title: 'Value', className: 'col-amount roomy', show: (row) => row.total_value },
        {
          title: 'Reorder at',
          className: 'col-amount col-quantity spare',
          show: (row) => quantity(row.reorder_point ?? 0),
        },
      ],
      nameOf: (row) => `${row.product_name}, ${row.location_name}`,
      rowClass: (row) => (row.needs_reorder ? 'needs-reorder' : ''),
      figures: [
        { title: 'Total stock value', amount: (summary) => summary.total_value },
        { title: 'Products tracked', count: (summary) => summary.products },
        { title: 'Total locations', count: (summary) => summary.locations },
        { title: 'Items needing reorder', count: (summary) => summary.needing_reorder, isBad: true },
      ],
      filters: html`<select class="form-select" id="stockLocationFilter" name="location_id" aria-label="Location">
          <option value="">All locations</option></select>
        <span class="stock-product-filter"><select id="stockProductFilter" name="product_id" aria-label="Product"></select></span>
        <label class="checkbox"><input type="checkbox" id="stockReorderFilter" name="needs_reorder"> Needs reorder</label>`,
      async read(query) {
        const { stock, pagination, summary } = await request<StockPage>('GET', `/api/inventory/stock?${query}`);
        return { rows: stock.map((row, index) => ({ ...row, id: index + 1 })), pagination, summary };
      },
      open: viewMovements,
      rowActions: [{ text: 'View Movements', icon: 'clock', run: viewMovements, reads: true }],
      empty: {
        icon: 'product',
        title: 'No stock data found',
        text: 'Enable inventory tracking on products and add locations. What you receive then stands here.',
      },
      create: {
        text: 'Receive goods',
        icon: 'add',
        run: async () => (await import('./receipt-form.ts')).openNewReceiptModal(),
      },
    },
    onPlace,
  );
  itemPicker(field('stockProductFilter') as unknown as HTMLSelectElement, {
    placeholder: 'All products',
    waits: true,
    where: (item) => item.track_inventory,
  });
  return mounted;
}

async function viewMovements({ product_id: productId, location_id: locationId }: ListedStock): Promise<void> {
  await (await import('./movements.ts')).viewProductMovements(productId, locationId);
}
