// The register of what the company has bought to use for years.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, sumCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import { type AssetRegister, bookValue, depreciationMethods, type ListedAsset } from '../../common/depreciation.ts';
import { onAssetsChanged } from '../changes.ts';

/**
 * Used both for opening a row and for the Depreciation action. The dialog's module is loaded only
 * at this point.
 */
async function openSchedule({ id }: ListedAsset): Promise<void> {
  await (await import('./depreciation-schedule.ts')).viewDepreciationSchedule(id);
}

const form = () => import('./asset-form.ts');

/**
 * The list reads itself anew after changes to the journal as well as to assets, because
 * depreciation, the amount to post and book value all move when a month is posted or taken back.
 * Only the book value is worked out in the browser; the other columns show fields of the row as
 * they come, or a label for them.
 */
const assetList = mountRecordList<ListedAsset, AssetRegister['summary']>('fixed-assets', {
  records: 'fixed assets',
  follows: [onJournalChanged, onAssetsChanged],
  columns: [
    { title: 'Asset', show: (asset) => asset.asset_name },
    { title: 'Number', className: 'col-number spare', show: (asset) => asset.asset_number },
    { title: 'Category', className: 'col-type spare', show: (asset) => asset.category },
    { title: 'Purchased', className: 'col-date roomy', show: (asset) => asset.purchase_date },
    { title: 'Sold', className: 'col-date spare', show: (asset) => asset.disposal_date },
    { title: 'Method', className: 'col-type spare', show: (asset) => depreciationMethods[asset.depreciation_method] },
    { title: 'Life', className: 'col-quantity spare', show: (asset) => countOf(asset.useful_life_years, 'year') },
    { title: 'Cost', className: 'col-amount', show: (asset) => asset.purchase_cost },
    { title: 'Depreciation', className: 'col-amount roomy', show: (asset) => asset.accumulated_depreciation },
    { title: 'To post', className: 'col-amount roomy', show: (asset) => asset.due_depreciation },
    { title: 'Book value', className: 'col-amount', leads: true, show: bookValue },
  ],
  // The name also tells the rows apart for assistive technology, in labels such as "Edit" followed
  // by the asset's name. The browser test finds the rows by these labels.
  nameOf: (asset) => asset.asset_name,
  figures: [
    { title: 'Cost', amount: ({ totalCost }) => totalCost },
    { title: 'Depreciation', amount: ({ totalDepreciation }) => totalDepreciation },
    { title: 'Book value', amount: ({ netBookValue }) => netBookValue },
  ],
  // One request brings both the rows and the totals. The figures above the list come from the
  // server's summary and aren't added up from the rows here.
  async read() {
    const { assets, summary } = await request<AssetRegister>('GET', '/api/accountant/fixed-assets');
    return { rows: assets, summary };
  },
  open: openSchedule,
  rowActions: [
    { text: 'Depreciation', icon: 'trend', reads: true, run: (asset) => void openSchedule(asset) },
    { text: 'Edit', icon: 'edit', run: async (asset) => void (await form()).openAssetForm(asset) },
    { text: 'Delete', icon: 'delete', run: remove },
  ],
  bulkActions: [{ text: 'Post depreciation', icon: 'trend', run: postDue }],
  create: { text: 'New asset', icon: 'add', run: async () => (await form()).showAddAssetModal() },
  empty: {
    icon: 'company',
    title: 'No fixed assets yet',
    text: 'Enter what the company uses for years, such as vehicles and machines. Their depreciation is worked out month by month.',
  },
});

/**
 * Published to the page under this name, which has to stay the same as in the entry of this area.
 */
export const loadFixedAssetsView = (): Promise<void> => assetList.load();

/**
 * The question says that the schedule goes too, since deleting the asset removes more than the row
 * the user sees.
 */
function remove({ id, asset_name: name }: ListedAsset): Promise<boolean> {
  return deleteRecord(`/api/fixed-assets/${id}`, 'asset', `Delete "${name}" with its schedule?`);
}

/**
 * Posts what is due for all the ticked assets in one request, after a single question. Assets with
 * nothing due aren't filtered out, so they count in the number of assets named in the question.
 * The result tells the list whether it was done.
 */
function postDue(assets: readonly ListedAsset[]): Promise<boolean> {
  // Adds up in whole cents and turns only the sum back into a decimal, because adding fractions
  // such as 0.1 and 0.2 directly doesn't give exactly 0.3.
  const due = centsToDecimal(sumCents(assets.map((asset) => asset.due_depreciation)));
  // The amount in the question comes from the rows as they were last read. Only the ids of the
  // assets are sent, so the server decides which months are posted and for how much.
  return askAndSend({
    title: 'Post depreciation',
    message: `Post ${formatCurrency(due)} for ${countOf(assets.length, 'asset')}? Each month that is over gets its own journal entry.`,
    confirmText: 'Post',
    method: 'POST',
    path: '/api/fixed-assets/post-due',
    body: { asset_ids: assets.map(({ id }) => id) },
    // Shows the server's total, which can differ from the amount in the question if the books have
    // changed since the list was read.
    done: ({ total_depreciation: total }) => `Posted ${formatCurrency(total)} depreciation`,
    send: toBooks('create'),
  });
}
