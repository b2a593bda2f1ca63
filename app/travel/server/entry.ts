import type { Area } from '../../frame/server/area.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'travel',
  schema,
  edition: { key: 'travel_agency', tables: ['travel_bookings'] },
};
