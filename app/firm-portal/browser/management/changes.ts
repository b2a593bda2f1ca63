import { announcement } from '../../../frame/browser/announcement.ts';

/** After somebody was invited, let in or out, or a document came or went. */
export const [portalChanged, onPortalChanged] = announcement();
