import { announcement } from '../../frame/browser/announcement.ts';

/** After a matter, its work or its costs have changed. */
export const [mattersChanged, onMattersChanged] = announcement();
