import type { Area } from '../../frame/server/area.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'imports', schema };
