// What later areas add to employees.
import { placeFor } from '../../frame/browser/places.ts';

/** Fills the tab `empTimeClockPanel` of the employee's form. A new employee has nothing there yet. */
export const showTimeClock = placeFor<(employeeId: number | null) => unknown>();
