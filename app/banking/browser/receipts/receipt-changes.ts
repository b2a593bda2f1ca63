// Tells whoever shows receipts that one was filed, reviewed or tied to what it belongs to.
import { changes } from '../../../frame/browser/changes.ts';

export const { tell: receiptsChanged, listen: onReceiptsChanged } = changes();
