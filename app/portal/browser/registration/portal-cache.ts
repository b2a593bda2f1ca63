import type { RegistrationPortal } from '../../common/registration.ts';

/** The forms as they were last listed. */
export const regPortalsCache: RegistrationPortal[] = [];
