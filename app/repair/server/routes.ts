// What finds and mends damage in the books.
import type { Route } from '../../frame/server/routes.ts';
import { ledgerRoutes } from './ledger/ledger-routes.ts';
import { reviewRoutes } from './review/review-routes.ts';

export const routes: Route[] = [...ledgerRoutes, ...reviewRoutes];
