import { announcement } from '../../../frame/browser/announcement.ts';

/** After a change of forms or registrations. */
export const [registrationsChanged, onRegistrationsChanged] = announcement();
