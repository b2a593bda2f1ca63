import { announcement } from '../../frame/browser/announcement.ts';

/** After a deal, a property, a unit or a lease has changed, or which accounts hold clients' money. */
export const [realEstateChanged, onRealEstateChanged] = announcement();
