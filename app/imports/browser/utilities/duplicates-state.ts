// What the repair of duplicate child accounts holds between its steps.
import type { DuplicateChildren, ReviewItem, TypeStats } from '../../common/duplicate-children.ts';

const initialState = () => ({
  typeStats: {} as Record<string, TypeStats>,
  autoDumpTypes: new Set<string>(),
  allAccounts: [] as DuplicateChildren['allAccounts'],
  reviewItems: [] as ReviewItem[],
  filteredReviewItems: [] as ReviewItem[],
  /** By the key of the item. */
  confirmedMappings: {} as Record<string, string>,
  analysisStats: null as DuplicateChildren['analysisStats'] | null,
  fixedAccountsCSV: null as string | null,
  fixedCSV: null as string | null,
  fixedCustomerCSV: null as string | null,
  fixedVendorCSV: null as string | null,
});

export const fixDuplicatesData = initialState();

export const emptyDuplicates = (): void => void Object.assign(fixDuplicatesData, initialState());
