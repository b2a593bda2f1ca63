// The e-mail and reminder settings of a company.
import { checkBody, fieldsOf, hasLength, isEmptyField, validatePort } from '../../frame/common/field-rules.ts';
import { actorOf } from '../../frame/server/audit.ts';
import { badRequest, forbidden } from '../../frame/server/refusal.ts';
import { acceptedBody, type CompanyCall, type Route } from '../../frame/server/routes.ts';
import {
  emailMethods,
  emailTexts,
  readReminderSettings,
  saveEmailSettings,
  saveReminderSettings,
  usualReminders,
} from './mail-settings.ts';
import { requireManagingPerson } from './member-guards.ts';

/**
 * Both writing routes call requireManager before they read the body, so a caller without the right
 * gets that refusal and not a complaint about fields. Reading the reminder settings has no such
 * check in its handler.
 */
export const mailSettingsRoutes: Route[] = [
  {
    method: 'PUT',
    path: '/api/companies/:companyId/email-settings',
    writes: 'ownRule',
    failure: 'Failed to update email settings',
    handle: async (call) => {
      requireManager(call, 'email settings');
      const company = await saveEmailSettings(call.companyId, readEmailSettings(call.body), actorOf(call));
      return { success: true, message: 'Email settings updated successfully', company };
    },
  },
  {
    method: 'GET',
    path: '/api/companies/:companyId/reminder-settings',
    failure: 'Failed to fetch reminder settings',
    handle: (call) => readReminderSettings(call.companyId),
  },
  {
    method: 'PUT',
    path: '/api/companies/:companyId/reminder-settings',
    writes: 'ownRule',
    failure: 'Failed to update reminder settings',
    handle: async (call) => {
      requireManager(call, 'reminder settings');
      await saveReminderSettings(call.companyId, readReminders(call.body), actorOf(call));
      return { success: true, message: 'Reminder settings saved' };
    },
  },
];

/** A membership without a role doesn't count here. */
function requireManager(call: CompanyCall, what: string): void {
  // Comes before the check of roles, so that somebody without a role is told they have no access
  // and not that their role is too low.
  if (!call.company.role_name) throw forbidden('Access denied to this company');
  requireManagingPerson(call, ['admin', 'manager'], `Only admins and managers can update ${what}`);
}

function readEmailSettings(body: unknown): Record<string, unknown> {
  const settings = fieldsOf(body);
  const { email_method: method, smtp_port: port, smtp_secure: isSecure } = settings;
  // Each pair holds a condition that must be true and the message for when it isn't. Method, texts
  // and the secure flag may be left empty; only what is filled in has to be valid.
  return acceptedBody(
    checkBody(settings, [
      [!method || emailMethods.includes(String(method)), 'Email method must be "relay", "smtp", or "mailto"'],
      [emailTexts.every((name) => isEmptyField(settings[name]) || hasLength(settings[name], 1, 1000)), notTexts],
      [validatePort(port), 'The port must be from 1 to 65535'],
      [isEmptyField(isSecure) || typeof isSecure === 'boolean', 'Whether to connect securely must be true or false'],
    ]),
  );
}

/**
 * Declared after the function that uses it, which works because that function runs only on a
 * request, when the module has been loaded.
 */
const notTexts = 'Addresses, server, user, password and sender must be texts of at most 1000 characters';

/**
 * Missing values fall back to the usual reminders. The days before may come as text, since '7' is
 * converted to 7, but the days after must be real numbers in an array. An empty array is kept as
 * it is.
 */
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

/**
 * Accepts 0 to 3650, both included. Number.isInteger converts nothing, so '7' fails just like 2.5,
 * -1 or NaN.
 */
function isDayCount(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 3650;
}
