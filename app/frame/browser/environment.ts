// Switches and measures of the page, published as `ENV`.
import { readStored, writeStored } from './storage.ts';

/**
 * `DEBUG` is read from storage once, when this module loads, and only the exact text 'true' turns
 * it on.
 */
export const ENV = {
  API_BASE_URL: location.origin,
  DEBUG: readStored('debug') === 'true',
  VERSION: '1.0.0',
  FEATURES: {
    INVENTORY: true,
    PAYROLL: false,
    MULTI_CURRENCY: false,
    BANK_FEEDS: false,
    ADVANCED_REPORTS: true,
    MEMORIZED_TRANSACTIONS: true,
    BANK_RECONCILIATION: true,
  } as Record<string, boolean>,
  PERFORMANCE: { DEBOUNCE_DELAY: 300, AUTO_SAVE_DELAY: 5_000, SESSION_TIMEOUT: 3_600_000 },
  PAGINATION: { DEFAULT_PAGE_SIZE: 50, MAX_PAGE_SIZE: 100 },
  NOTIFICATIONS: { DEFAULT_DURATION: 3_000, SUCCESS_DURATION: 2_000, ERROR_DURATION: 5_000 },
};

/** Debug mode logs errors whole, with what was typed. */
export function setDebugMode(enabled: boolean): void {
  // Stored as 'true' or 'false', the text that `DEBUG` is compared with at the next load.
  writeStored('debug', String(enabled));
  // Storage is not read again, so without this the running page would keep its old mode.
  ENV.DEBUG = enabled;
  console.log('Debug mode:', enabled ? 'enabled' : 'disabled');
}

export function isFeatureEnabled(featureName: string): boolean {
  // An unlisted name answers false, and so does an inherited one such as 'toString'.
  return Object.hasOwn(ENV.FEATURES, featureName) && ENV.FEATURES[featureName] === true;
}
