import { announcement } from '../../frame/browser/announcement.ts';

/** After a child, its charges, a classroom, a plan or the settings have changed. */
export const [preschoolChanged, onPreschoolChanged] = announcement();
