// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';

export const [accrualsChanged, onAccrualsChanged] = announcement();
export const [assetsChanged, onAssetsChanged] = announcement();
export const [contractsChanged, onContractsChanged] = announcement();
export const [loansChanged, onLoansChanged] = announcement();
export const [templatesChanged, onTemplatesChanged] = announcement();
