// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';

export const [budgetsChanged, onBudgetsChanged] = announcement();
