import type { Area } from '../../frame/server/area.ts';
import { remoteCallerRules } from './remote-callers.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'practice', schema, callers: remoteCallerRules };
