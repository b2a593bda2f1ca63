import { announcement } from '../../../frame/browser/announcement.ts';

/** After a change of appointments, services, plans or what else the calendar stands on. */
export const [appointmentsChanged, onAppointmentsChanged] = announcement();
