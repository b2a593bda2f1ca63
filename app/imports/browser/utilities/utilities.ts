// The menu of what some firms need beside the phases, or before them.
import { draw, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { openSalesRepsImport } from '../contacts/sales-rep-import.ts';
import { travelUtilities } from '../places.ts';
import { openFixDuplicates } from './fix-duplicates.ts';
import { openQBMemorizedImport } from './memorized-import.ts';

const modalId = 'utilitiesModal';

/**
 * What open returns does not matter to the menu; openUtility awaits it, so both plain and async
 * functions fit.
 */
interface Utility {
  title: string;
  text: string;
  icon: IconName;
  open(): unknown;
}

/**
 * The keys are what openUtility takes, so they must stay unique, also among those that
 * allUtilities adds: a later entry of the same key would replace the earlier one.
 */
const ownUtilities: Record<string, Utility> = {
  importSalesReps: {
    title: 'Import sales reps',
    text: 'Before the transactions that name them',
    icon: 'people',
    open: openSalesRepsImport,
  },
  importMemorizedTransactions: {
    title: 'Import memorized transactions',
    text: 'From the Memorized Transaction Listing',
    icon: 'repeat',
    open: openQBMemorizedImport,
  },
  fixDuplicateChildren: {
    title: 'Fix duplicate child accounts',
    text: 'When several accounts of the old chart share a name',
    icon: 'accounts',
    open: openFixDuplicates,
  },
};

/** Later areas may add theirs after this module has loaded. */
function allUtilities(): Record<string, Utility> {
  // Read afresh at each call, both when the menu opens and when an entry is clicked. As long as it
  // is empty, the menu shows its own three entries.
  const { content } = travelUtilities;
  if (!content) return ownUtilities;
  return {
    ...ownUtilities,
    travelHistoricalSynthesis: {
      title: 'Travel: Backfill Sales Reps & Synthesize Bookings',
      text: 'From the imported history',
      icon: 'place',
      open: content.synthesizeBookings,
    },
    travelBackfillGross: {
      title: 'Backfill Gross from QB',
      text: 'What trips cost, from the imported invoices',
      icon: 'place',
      open: content.backfillGross,
    },
  };
}

mountModal({
  id: modalId,
  title: 'Import utilities',
  size: 'small',
  body: html`<div id="importUtilities"></div>`,
  // Drawn on every opening and not once on mounting, so entries that were added in between appear.
  onOpen: () =>
    draw(
      document.getElementById('importUtilities')!,
      Object.entries(allUtilities()).map(
        ([
          key,
          utility,
        ]) => html`<button type="button" class="import-utility" @click=${() => openUtility(key)}>${icon(utility.icon)}
          <span>${utility.title}<small>${utility.text}</small></span></button>`,
      ),
    ),
});

export const showUtilitiesModal = (): Promise<boolean> => openModal(modalId);

export async function openUtility(key: string): Promise<void> {
  // The menu closes before the utility opens its own modal, so the two do not overlap. A key that
  // is not known only closes the menu.
  await closeModal(modalId);
  await allUtilities()[key]?.open();
}
