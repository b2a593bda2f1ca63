import { announcement } from '../../frame/browser/announcement.ts';

/** After each change of a payment request. */
export const [requestsChanged, onRequestsChanged] = announcement();

/** Something that belongs to this request has changed, such as its files: its dialog shows it as it is now. */
export const [requestPartsChanged, onRequestPartsChanged] = announcement<[id: number]>();

/** After each change of who may use the payee portal. */
export const [portalChanged, onPortalChanged] = announcement();
