// What the import from other products leaves open for later areas.
import { placeFor } from '../../frame/browser/places.ts';

/**
 * People who move the books for the customer. The wizard offers them on its first screen as `whiteGloveCard` and gives them a
 * panel of their own; `returnToPhaseSelection` leads back.
 */
export const assistedMigration = placeFor<{
  title: string;
  text: string;
  /** Whether anybody would hear of the job. */
  isOffered(): boolean | Promise<boolean>;
  /** Fills the panel each time that it opens. */
  show(panel: HTMLElement): unknown;
}>();

/** What travel agencies do once their history is here. The menu of import utilities offers both. */
export const travelUtilities = placeFor<{
  /** Sales reps and bookings from the imported history. */
  synthesizeBookings(): unknown;
  /** The gross cost of trips from the imported invoices. */
  backfillGross(): unknown;
}>();
