import type { OutsideCaller } from '../../frame/server/callers.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import type { Call } from '../../frame/server/routes.ts';

export async function remoteCaller(_call: Call): Promise<OutsideCaller> {
  throw new Refusal(401, 'There is no live access grant for this company.');
}
