import type { Area } from '../../frame/server/area.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'law', schema, edition: { key: 'law_firm', tables: ['matters'] } };
