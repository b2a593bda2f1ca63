// People who work for the company with a login, but without a part in its books.
import type { CallerRules } from '../../frame/server/routes.ts';

const api = (names: string) => names.split(/\s+/).map((name) => `/api/${name}`);

/**
 * They read what the dashboard, the time tracking and the settings show, and write their own hours and punches. Settings
 * that would open the books stay closed: accounts, closed years, the audit log and the payment gateways.
 */
export const contractorRules: CallerRules = {
  reach: {
    contractor: {
      reads: api(
        `companies settings tracking-settings classes tracking-locations tracking-dimensions custom-fields
        user-defined-fields date-presets sales-reps tax-codes email-templates acceptance-settings check-print-settings
        company/invoice-payment-block invoice-templates invoice-template-fields dashboard customers projects employees invoice-branding branding
        time-clock/active time-clock/my-active time-clock/settings cfo/profitability`,
      ),
      writes: api('time-entries time-clock/punch-in time-clock/punch-out'),
    },
  },
};
