// The e-mail and reminder settings of a company.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { badRequest, forbidden } from '../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../frame/server/routes.ts';
import { emailMethods, saveEmailSettings, saveReminderSettings, usualReminders } from './mail-settings.ts';
import { requireManagingPerson } from './member-guards.ts';

export const mailSettingsRoutes: Route[] = [
  {
    method: 'PUT',
    path: '/api/companies/:companyId/email-settings',
    writes: 'ownRule',
    failure: 'Failed to update email settings',
    handle: async (call) => {
      requireManager(call, 'email settings');
      const settings = fieldsOf(call.body);
      if (settings.email_method && !emailMethods.includes(String(settings.email_method))) {
        throw badRequest('Email method must be "relay", "smtp", or "mailto"');
      }
      const company = await saveEmailSettings(call.companyId, settings);
      return { success: true, message: 'Email settings updated successfully', company };
    },
  },
  {
    method: 'GET',
    path: '/api/companies/:companyId/reminder-settings',
    failure: 'Failed to fetch reminder settings',
    handle: (call) => call.company.reminder_settings ?? usualReminders,
  },
  {
    method: 'PUT',
    path: '/api/companies/:companyId/reminder-settings',
    writes: 'ownRule',
    failure: 'Failed to update reminder settings',
    handle: async (call) => {
      requireManager(call, 'reminder settings');
      await saveReminderSettings(call.companyId, readReminders(call.body));
      return { success: true, message: 'Reminder settings saved' };
    },
  },
];

/** A membership without a role doesn't count here. */
function requireManager(call: CompanyCall, what: string): void {
  if (!call.company.role_name) throw forbidden('Access denied to this company');
  requireManagingPerson(call, ['admin', 'manager'], `Only admins and managers can update ${what}`);
}

function readReminders(body: unknown) {
  const { enabled, days_before_due, days_after_due } = fieldsOf(body);
  const daysBefore = Number(days_before_due ?? 0);
  const daysAfter = days_after_due ?? usualReminders.days_after_due;
  if (!isDayCount(daysBefore) || !Array.isArray(daysAfter) || !daysAfter.every(isDayCount)) {
    throw badRequest('Reminder days must be whole numbers of days');
  }
  return {
    enabled: Boolean(enabled),
    days_before_due: daysBefore || usualReminders.days_before_due,
    days_after_due: daysAfter,
  };
}

function isDayCount(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 3650;
}
