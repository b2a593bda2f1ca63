// Tells whoever shows receipts that one was filed, reviewed or tied to what it belongs to.
import { announcement } from '../../../frame/browser/announcement.ts';

export const [receiptsChanged, onReceiptsChanged] = announcement();
