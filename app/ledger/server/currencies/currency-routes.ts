/*
 * Ties the HTTP calls about currencies and rates to the functions of exchange-rates.ts. Reading
 * and converting work from stored rates; the refresh call is what fetches new ones. The two calls
 * that take a base currency put it in upper case first, while conversion hands over its raw query
 * and does its own checks.
 */
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { convert, readCurrencies, readLatestRates, refreshRates } from './exchange-rates.ts';

export const currencyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/currencies',
    access: 'signedIn',
    failure: 'Failed to load currencies',
    handle: () => readCurrencies(database),
  },
  {
    method: 'GET',
    path: '/api/exchange-rates/latest/:baseCurrency',
    access: 'signedIn',
    failure: 'Failed to load exchange rates',
    handle: async ({ params }) => {
      const baseCurrency = params.baseCurrency!.toUpperCase();
      const latest = await readLatestRates(database, baseCurrency);
      // The empty object leaves the key out of the answer altogether once a day with rates exists.
      const message = latest.date === null ? { message: 'No rates found. Please refresh rates.' } : {};
      return { baseCurrency, ...latest, ...message };
    },
  },
  {
    method: 'POST',
    path: '/api/exchange-rates/refresh',
    access: 'signedIn',
    failure: 'Failed to refresh exchange rates',
    handle: async ({ body }) => {
      // An absent, null or empty code means USD. Its form is checked in refreshRates, after the
      // upper-casing that the check depends on.
      const baseCurrency = String(body.baseCurrency || 'USD').toUpperCase();
      const ratesUpdated = await refreshRates(baseCurrency);
      const message = `Successfully updated ${ratesUpdated} exchange rates`;
      return { success: true, baseCurrency, ratesUpdated, date: todayLocal(), message };
    },
  },
  {
    method: 'GET',
    path: '/api/exchange-rates/convert',
    access: 'signedIn',
    failure: 'Failed to convert currency',
    handle: ({ query }) => convert(database, query),
  },
];
