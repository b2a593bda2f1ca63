import type { Route } from '../../frame/server/routes.ts';

export const routes: Route[] = [];
