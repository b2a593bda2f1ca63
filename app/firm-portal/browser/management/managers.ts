import { state } from '../../../frame/browser/state.ts';

/** Who decides whom the portal lets in, and what it shows. */
export const managesPortal = (): boolean => ['admin', 'manager', 'accountant'].includes(state.role ?? 'admin');
