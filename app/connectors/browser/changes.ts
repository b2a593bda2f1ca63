import { announcement } from '../../frame/browser/announcement.ts';

/** Connections, their accounts, or what could not be recorded. */
export const [integrationsChanged, onIntegrationsChanged] = announcement();
