// What the screens of remote access tell each other.
import { announcement } from '../../../frame/browser/announcement.ts';

/** Somebody was invited, or lost the access. */
export const [accessChanged, onAccessChanged] = announcement();
/** A client was connected or left. */
export const [clientsChanged, onClientsChanged] = announcement();
