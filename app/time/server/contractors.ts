// People who work for the company with a login, but without a part in its books.
import type { CallerRules } from '../../frame/server/routes.ts';

const api = (names: string) => names.split(/\s+/).map((name) => `/api/${name}`);

/**
 * They read what the time tracking and the settings show, and write their own hours and punches. Of customers they get the
 * names. Settings that would open the books stay closed: accounts, closed years, the audit log and the payment gateways.
 */
export const contractorRules: CallerRules = {
  reach: {
    contractor: {
      reads: api(
        `companies/:companyId/info companies/:companyId/users companies/:companyId/reminder-settings
        settings/lock-date settings/reminders tracking-settings classes tracking-locations tracking-dimensions
        tracking-dimensions/:id/values custom-fields/definitions custom-fields/values/:entityType/:entityId
        date-presets date-presets/:key/resolve sales-reps tax-codes email-templates acceptance-settings
        check-print-settings company/invoice-payment-block invoice-branding invoice-templates invoice-templates/:id
        invoice-template-fields customers/summary employees employees/count employees/:id projects projects/:id
        projects/:id/time-entries time-entries time-entries/timesheet time-entries/unbilled/:customerId time-entries/:id
        time-entries/timer/active time-clock/active time-clock/my-active time-clock/settings`,
      ),
      writes: api(
        `time-entries time-entries/:id time-entries/timer/start time-entries/timer/stop-all time-entries/timer/:id/stop
        time-clock/punch-in time-clock/punch-out`,
      ),
    },
  },
};
