// What the screens of non-profits tell each other.
import { announcement } from '../../frame/browser/announcement.ts';
import { dpInvalidateValuesCache } from '../../ledger/browser/dimensions/dimension-pickers.ts';

/** Donors, gifts or funds are others than before. */
export const [givingChanged, onGivingChanged] = announcement();

/** Restrictions are others than before, or something was released. */
export const [restrictionsChanged, onRestrictionsChanged] = announcement();

// Forms offer them among the tags.
onRestrictionsChanged(() => dpInvalidateValuesCache());
