import { announcement } from '../../frame/browser/announcement.ts';

/** After a matter, its work or its costs have changed, or which accounts hold clients' money. */
export const [mattersChanged, onMattersChanged] = announcement();
