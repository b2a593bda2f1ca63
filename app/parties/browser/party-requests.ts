// Other code asks for a new customer or vendor by two names on the page: it leaves the name that was typed, and what to
// call once the record is there. Each request is for the form that opens next, and ends when that closes.
import type { CreatedParty, PartyType } from '../../frame/browser/inputs/party-field.ts';
import { publishValue } from '../../frame/browser/publish.ts';

type PartyCreated = (name: string, id: number) => unknown;

let prefilledName: string | null = null;
const onCreated: Record<PartyType, PartyCreated | null> = { customer: null, vendor: null };

publishValue(
  '_prefilledEntityName',
  () => prefilledName,
  (name: string | null) => (prefilledName = name),
);
for (const [type, word] of [
  ['customer', 'Customer'],
  ['vendor', 'Vendor'],
] as const)
  publishValue(
    `_on${word}Created`,
    () => onCreated[type],
    (callback: PartyCreated | null) => (onCreated[type] = callback),
  );

/** The same for code inside the bundle. Answers a function that takes the request back. */
export function requestParty(type: PartyType, typedName: string, created: PartyCreated | null = null): () => void {
  prefilledName = typedName || null;
  onCreated[type] = created;
  return () => {
    if (onCreated[type] === created) onCreated[type] = null;
  };
}

/** The name that was left for the form which opens now. */
export function takePrefilledName(): string {
  const name = prefilledName ?? '';
  prefilledName = null;
  return name;
}

/** To be called when a form for new parties of this type has closed; null when it created none. */
export function endPartyRequest(type: PartyType, created: CreatedParty | null): void {
  const callback = onCreated[type];
  onCreated[type] = null;
  if (created?.type === type) callback?.(created.name, created.id);
}
