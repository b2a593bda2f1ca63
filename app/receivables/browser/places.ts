// What later areas add to customers, beside tabs of their own.
import type { Content } from '../../frame/browser/draw.ts';
import { placeFor } from '../../frame/browser/places.ts';

/**
 * Shows the bookings of a travel agency, found by the text that the storage has as `travelBookingsInitialSearch`. Once it is
 * filled, each customer shows what they have booked.
 */
export const showBookings = placeFor<() => unknown>();

/** Answers what the page of checkout links says above them, or null: their sales reach the books by a later area. */
export const warnOfLinkSales = placeFor<() => Promise<Content>>();

/** Opens the page on which members give customers access to their portal. */
export const managePortal = placeFor<() => unknown>();
