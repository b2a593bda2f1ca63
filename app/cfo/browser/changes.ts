// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';

export const [budgetsChanged, onBudgetsChanged] = announcement();
/** Its settings, or that there is one. */
export const [forecastsChanged, onForecastsChanged] = announcement();
/** What people have added to a forecast. */
export const [adjustmentsChanged, onAdjustmentsChanged] = announcement();
export const [covenantsChanged, onCovenantsChanged] = announcement();
