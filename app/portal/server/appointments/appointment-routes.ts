/*
 * Connects the HTTP addresses of the appointment book to the functions that do the work. A handler
 * turns the call into what such a function needs, namely the company or the author, an id from the
 * path and the body, and its result becomes the answer. Functions that read get the company's id,
 * while those that change something get the author. The public routes have no signed-in company
 * and hand on the call itself, whose path carries the token of a booking page. Four lists, grouped
 * by subject, are joined at the end into the one that is exported.
 */
import { readDate } from '../../../frame/common/body-columns.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  changeAppointment,
  changeStatus,
  createAppointment,
  deleteAppointment,
  listAppointments,
  readAppointmentsBetween,
  readOneAppointment,
} from './appointments.ts';
import { bookOnline, readBookingPage, readFreeTimes } from './booking-page.ts';
import { chargeAndBook, chargeAppointment } from './charges.ts';
import { syncDovariToCloud } from './hosted-page.ts';
import { blockTime, changeBlock, deleteBlock, listBlockedTimes, listHours, readHours, saveHours } from './hours.ts';
import { completeAndInvoice } from './invoicing.ts';
import {
  changeServicePlan,
  createServicePlan,
  deactivateServicePlan,
  enrolCustomer,
  listEnrolments,
  listServicePlans,
} from './plans.ts';
import { readCloudAddresses, readSettings, saveSettings, setReadOnly } from './settings.ts';

/**
 * These three differ only in the message that goes with an id that cannot be used, so a caller
 * learns which kind of thing was not found.
 */
const appointmentId = (call: CompanyCall) => pathId(call, 'Appointment not found');
const blockId = (call: CompanyCall) => pathId(call, 'Blocked time not found');
const planId = (call: CompanyCall) => pathId(call, 'Plan not found');

/**
 * The calendar itself: appointments, opening hours and the times that are blocked.
 */
const calendarRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/dovari/appointments',
    failure: 'Failed to fetch appointments',
    handle: (call) => listAppointments(call.companyId, call.query),
  },
  {
    method: 'GET',
    path: '/api/dovari/appointments/:id',
    failure: 'Failed to fetch appointment',
    handle: (call) => readOneAppointment(call.companyId, appointmentId(call)),
  },
  {
    method: 'POST',
    path: '/api/dovari/appointments',
    failure: 'Failed to create appointment',
    // Awaited first, because created wraps the finished result and not a promise; the answer then
    // has status 201.
    handle: async (call) => created(await createAppointment(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/dovari/appointments/:id',
    failure: 'Failed to update appointment',
    handle: (call) => changeAppointment(authorOf(call), appointmentId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/dovari/appointments/:id',
    failure: 'Failed to delete appointment',
    // The body goes along because it may carry the updated_at that the caller last saw, which
    // matters when a card has paid in the meantime.
    handle: async (call) => {
      await deleteAppointment(authorOf(call), appointmentId(call), call.body);
      return { message: 'Appointment deleted successfully' };
    },
  },
  {
    method: 'PATCH',
    path: '/api/dovari/appointments/:id/status',
    failure: 'Failed to update appointment status',
    // Kept apart from the PUT above, since a status may only move along certain steps: a scheduled
    // appointment cannot become completed at once.
    handle: (call) => changeStatus(authorOf(call), appointmentId(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/dovari/calendar',
    failure: 'Failed to fetch calendar data',
    handle: async ({ companyId, query }) => {
      // Both ends must be readable dates, so this route never asks for an unbounded stretch of the
      // calendar.
      const [from, to] = [readDate(query.start_date), readDate(query.end_date)];
      if (!from || !to) throw badRequest('start_date and end_date are required');
      // None of the three needs another's result, so they run side by side. If one fails, the
      // whole answer fails, and no calendar is shown without its blocked times.
      const [appointments, blocked_times, business_hours] = await Promise.all([
        readAppointmentsBetween(companyId, from, to),
        listBlockedTimes(database, companyId, from, to),
        listHours(database, companyId),
      ]);
      return { appointments, blocked_times, business_hours };
    },
  },
  {
    method: 'GET',
    path: '/api/dovari/business-hours',
    failure: 'Failed to fetch business hours',
    handle: (call) => readHours(call.companyId),
  },
  {
    method: 'PUT',
    path: '/api/dovari/business-hours',
    failure: 'Failed to save business hours',
    handle: (call) => saveHours(authorOf(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/dovari/blocked-times',
    failure: 'Failed to fetch blocked times',
    handle: ({ companyId, query }) => listBlockedTimes(database, companyId, query.start_date, query.end_date),
  },
  {
    method: 'POST',
    path: '/api/dovari/blocked-times',
    failure: 'Failed to create blocked time',
    handle: async (call) => created(await blockTime(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/dovari/blocked-times/:id',
    failure: 'Failed to update blocked time',
    handle: (call) => changeBlock(authorOf(call), blockId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/dovari/blocked-times/:id',
    failure: 'Failed to delete blocked time',
    handle: async (call) => {
      await deleteBlock(authorOf(call), blockId(call));
      return { message: 'Blocked time deleted successfully' };
    },
  },
];

/**
 * Whatever leads to money: cards, invoices, and the plans that customers subscribe to.
 */
const moneyRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/dovari/charge-and-book',
    failure: 'Payment failed',
    // There is no id in the path, because the appointment comes in the body together with the
    // card. A declined card is part of the regular answer.
    handle: (call) => chargeAndBook(authorOf(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/dovari/appointments/:id/charge',
    failure: 'The card could not be charged',
    handle: (call) => chargeAppointment(authorOf(call), appointmentId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/dovari/appointments/:id/complete-and-invoice',
    failure: 'Failed to generate invoice',
    // Takes nothing from the body: the bill follows from the stored appointment alone, and asking
    // again gives the same invoice.
    handle: (call) => completeAndInvoice(authorOf(call), appointmentId(call)),
  },
  {
    method: 'GET',
    path: '/api/dovari/plans',
    failure: 'Failed to fetch plans',
    handle: (call) => listServicePlans(call.companyId),
  },
  {
    method: 'POST',
    path: '/api/dovari/plans',
    failure: 'Failed to create plan',
    handle: async (call) => created(await createServicePlan(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/dovari/plans/:id',
    failure: 'Failed to update plan',
    handle: (call) => changeServicePlan(authorOf(call), planId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/dovari/plans/:id',
    failure: 'Failed to deactivate plan',
    // The plan is switched off, and a later attempt to subscribe somebody to it gets 404.
    handle: async (call) => {
      await deactivateServicePlan(authorOf(call), planId(call));
      return { message: 'Plan deactivated successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/dovari/plans/:id/subscribe',
    failure: 'Failed to subscribe customer',
    // The id in the path is the plan's; the customer is named in the body.
    handle: async (call) => created(await enrolCustomer(authorOf(call), planId(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/dovari/subscriptions',
    failure: 'Failed to fetch subscriptions',
    handle: (call) => listEnrolments(call.companyId, call.query),
  },
];

const settingRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/dovari/settings',
    failure: 'Failed to fetch settings',
    handle: (call) => readSettings(call.companyId),
  },
  {
    method: 'PUT',
    path: '/api/dovari/settings',
    failure: 'Failed to save settings',
    handle: async (call) => {
      const settings = await saveSettings(authorOf(call), call.body);
      // Not awaited, so saving does not wait for the hosted page, and a failure there does not
      // change this answer. When booking is switched off nothing is sent from here; the next
      // exchange of bookings empties the page.
      if (settings.allow_public_booking) void syncDovariToCloud(call.companyId, settings);
      return settings;
    },
  },
  {
    method: 'POST',
    path: '/api/dovari/read-only',
    failure: 'Could not change Dovari mode',
    handle: async (call) => {
      // The mode decides whether cards can be charged and invoices made here, so it takes a
      // signed-in person to change it.
      if (call.isApiKeyRequest) throw forbidden('API keys cannot change Dovari mode.');
      return { success: true, read_only: await setReadOnly(authorOf(call), call.body) };
    },
  },
  {
    method: 'GET',
    path: '/api/dovari/cloud-url',
    failure: 'Failed to get cloud URL',
    handle: (call) => readCloudAddresses(call.companyId),
  },
];

/**
 * Open to visitors without an account. The token in the path is all that tells which company is
 * meant.
 */
const publicRoutes: Route[] = [
  {
    method: 'GET',
    path: '/book/:token',
    access: 'public',
    // Sends the same page for whatever token is in the path; the token is not looked up here but
    // by the routes below.
    handle: ({ reply }) => reply.sendFile('booking.html'),
  },
  {
    method: 'GET',
    path: '/api/public/dovari/:token',
    access: 'public',
    failure: 'Failed to load booking page',
    handle: readBookingPage,
  },
  {
    method: 'GET',
    path: '/api/public/dovari/:token/slots',
    access: 'public',
    failure: 'The free times could not be loaded',
    handle: readFreeTimes,
  },
  {
    method: 'POST',
    path: '/api/public/dovari/:token/book',
    access: 'public',
    failure: 'The booking could not be saved. Please try again.',
    handle: async (call) => created(await bookOnline(call)),
  },
];

export const appointmentRoutes: Route[] = [...calendarRoutes, ...moneyRoutes, ...settingRoutes, ...publicRoutes];
