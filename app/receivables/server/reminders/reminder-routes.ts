/*
 * Serves a company's reminder settings, sends a reminder for an invoice on request and lists the
 * reminders an invoice has had. Settings are read straight from the company's row but saved
 * through `saveReminderSettings`, together with who changed them. Sending is left to
 * `sendReminder`.
 */
import { saveReminderSettings, usualReminders } from '../../../admin/server/mail-settings.ts';
import { requireManagingPerson } from '../../../admin/server/member-guards.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { sendReminder } from './reminders.ts';

const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');

export const reminderRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/settings/reminders',
    failure: 'Failed to fetch reminder settings',
    handle: async ({ companyId }) => {
      const { rows } = await query<{ reminder_settings: object | null }>(
        'SELECT reminder_settings FROM companies WHERE id = $1',
        [companyId],
      );
      if (!rows[0]) throw notFound('Company not found');
      // The usual settings stand in only where the column is null. Saved settings are answered as
      // they are, without filling in fields they lack.
      return rows[0].reminder_settings ?? { ...usualReminders, send_time: '09:00' };
    },
  },
  {
    method: 'PUT',
    path: '/api/settings/reminders',
    writes: 'ownRule',
    failure: 'Failed to update reminder settings',
    handle: async (call) => {
      // Comes before the body is looked at, so somebody without the role gets the refusal and not
      // a hint about the fields.
      requireManagingPerson(call, ['admin', 'manager'], 'Only admins and managers can update reminder settings');
      const { enabled, ...further } = fieldsOf(call.body);
      // The string 'true' is refused as well. The other fields are passed on as they came and are
      // part of the answer.
      if (typeof enabled !== 'boolean') throw badRequest('enabled must be a boolean');
      const settings = { enabled, ...further };
      await saveReminderSettings(call.companyId, settings, actorOf(call));
      return { message: 'Reminder settings updated', settings };
    },
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/send-reminder',
    failure: 'Failed to send reminder',
    handle: (call) => sendReminder(call.companyId, invoiceId(call)),
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/reminders',
    failure: 'Failed to fetch reminder history',
    handle: async (call) => {
      // The id decides between reminders sent at the same moment, so the newest stays on top.
      const { rows } = await query(
        'SELECT * FROM invoice_reminders WHERE company_id = $1 AND invoice_id = $2 ORDER BY sent_at DESC, id DESC',
        [call.companyId, invoiceId(call)],
      );
      return rows;
    },
  },
];
