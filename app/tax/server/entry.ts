/*
 * Hands the tables and routes of sales tax to the frame.
 */
import type { Area } from '../../frame/server/area.ts';
import { routes } from './routes.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'tax', schema, routes };
