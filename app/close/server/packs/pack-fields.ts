// What a pack may be set to. Choices of a report that are none are dropped, settings of the pack that are none are refused.
import type { Comparison, Dimension } from '../../../cfo/common/profitability/profitability.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type EntryFilters, frequencies, type PackSettings, periodTypes } from '../../common/packs.ts';
import { TEMPLATES } from './catalog.ts';

/**
 * The lists are typed by the shared types but checked at run time, because a request body can hold
 * anything.
 */
const dimensions: readonly Dimension[] = ['class', 'location', 'customer', 'product', 'project'];
const comparisons: readonly Comparison[] = ['prior_period', 'prior_year'];

/**
 * Whatever is no array counts as an empty one, so the callers can loop without asking first.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * An id that can't be read becomes an empty list, which flatMap drops. Duplicates go before the
 * cut, so they take no places: [5, 5, 7] with room for 3 gives [5, 7].
 */
const idsOf = (value: unknown, most: number) =>
  [...new Set(listOf(value).flatMap((each) => readId(each) ?? []))].slice(0, most);

/**
 * Builds the filters anew from the names it knows and throws for none of them. What is unusable is
 * left out altogether, not set to null or false, so a report without choices has {}.
 */
export function sanitizeFilters(value: unknown): EntryFilters {
  const given = fieldsOf(value);
  // Half a pair filters nothing, so both ids must be readable for it to stay.
  const pairs = listOf(given.tracking_filters).flatMap((each) => {
    const { dimension_id, value_id } = fieldsOf(each);
    const pair = { dimension_id: readId(dimension_id), value_id: readId(value_id) };
    return pair.dimension_id && pair.value_id ? [pair as { dimension_id: number; value_id: number }] : [];
  });
  const reps = idsOf(given.sales_rep_ids, 50);
  const scenarios = idsOf(given.scenario_ids, 3);
  // Makes name and id entries for Object.fromEntries below; a name without a readable id adds no
  // entry.
  const ids = (['classId', 'locationId', 'budgetId'] as const).flatMap((name) => {
    const id = readId(given[name]);
    return id ? [[name, id]] : [];
  });
  const { accountingMethod: method, dimension } = given;
  // Spreading false adds no key, which is how each condition leaves its filter out. include_ytd is
  // taken as a boolean or as the text 'true', and stored as true or not at all.
  return {
    ...Object.fromEntries(ids),
    ...((method === 'cash' || method === 'accrual') && { accountingMethod: method }),
    ...((given.include_ytd === true || given.include_ytd === 'true') && { include_ytd: true }),
    ...(pairs.length > 0 && { tracking_filters: pairs.slice(0, 20) }),
    ...(reps.length > 0 && { sales_rep_ids: reps }),
    ...(scenarios.length > 0 && { scenario_ids: scenarios }),
    ...(dimensions.includes(dimension as Dimension) && { dimension: dimension as Dimension }),
  };
}

export type PlainSettings = Omit<PackSettings, 'reports'>;

/**
 * Stands in for the stored settings while a pack has none. These values are returned without
 * passing the readers below, except run_day, so they have to be valid as they are.
 */
const usualSettings: PlainSettings = {
  ...{ name: 'Board pack', template: 'blank', period_type: 'month', custom_start: null, custom_end: null },
  ...{ comparatives: [], schedule_enabled: false, frequency: 'monthly', run_day: 10, run_time: '08:00' },
  ...{ period_offset: 1, ai_enabled: true, ai_review_required: true, commentary_enabled: false },
  branding: { title: '', confidentiality_line: '', show_logo: true },
};

/** What the body says nothing of stays. */
export function readSettings(body: Record<string, unknown>, stored: PlainSettings | null): PlainSettings {
  const before = stored ?? usualSettings;
  // Undefined alone means "not mentioned". A null goes to the reader of the field, which may take
  // it as empty, as the dates do, or refuse it, as the booleans do.
  const read = <Name extends keyof PlainSettings>(name: Name, clean: (value: unknown) => PlainSettings[Name]) =>
    body[name] === undefined ? before[name] : clean(body[name]);
  const yes = (name: string) => (value: unknown) => {
    if (typeof value !== 'boolean') throw badRequest(`${name} must be true or false`);
    return value;
  };
  const period_type = read('period_type', choiceOf('period_type', periodTypes));
  const frequency = read('frequency', choiceOf('frequency', frequencies));
  // Dates belong to custom periods alone: a pack that goes from 'custom' to 'month' loses both,
  // even if the body sends them. As YYYY-MM-DD, comparing them as text is comparing them as days.
  const isCustom = period_type === 'custom';
  const custom_start = isCustom ? read('custom_start', dayOf('custom_start')) : null;
  const custom_end = isCustom ? read('custom_end', dayOf('custom_end')) : null;
  if (custom_start && custom_end && custom_start > custom_end)
    throw badRequest('The end date must be on or after the start date.');
  // A custom period can't be scheduled, so schedule_enabled is false there whatever the body says.
  // run_day is checked even when it isn't mentioned, because its range hangs on the frequency: a
  // stored day 10 is refused once the pack turns weekly.
  return {
    name: read('name', readName),
    template: read(
      'template',
      choiceOf(
        'template',
        TEMPLATES.map(({ key }) => key),
      ),
    ),
    ...{ period_type, custom_start, custom_end, frequency },
    comparatives: read('comparatives', readComparatives),
    schedule_enabled: !isCustom && read('schedule_enabled', yes('schedule_enabled')),
    run_day: readRunDay(body.run_day ?? before.run_day, frequency),
    run_time: read('run_time', readTime),
    period_offset: read('period_offset', readOffset),
    ai_enabled: read('ai_enabled', yes('ai_enabled')),
    ai_review_required: read('ai_review_required', yes('ai_review_required')),
    commentary_enabled: read('commentary_enabled', yes('commentary_enabled')),
    branding: read('branding', (value) => {
      // Merged over what is stored, so a body with just a title keeps the other two. The logo is
      // shown unless show_logo is exactly false.
      const { title, confidentiality_line, show_logo } = { ...before.branding, ...fieldsOf(value) };
      return {
        title: readText(title)?.slice(0, 200) ?? '',
        confidentiality_line: readText(confidentiality_line)?.slice(0, 300) ?? '',
        show_logo: show_logo !== false,
      };
    }),
  };
}

/**
 * Cut to 200 characters, which is what the name column of board_packs holds.
 */
function readName(value: unknown): string {
  const name = readText(value)?.slice(0, 200);
  if (!name) throw badRequest('Give the pack a name');
  return name;
}

/**
 * Takes the name first and the value later, so that read can be handed a finished reader. The name
 * serves the refusal alone.
 */
const choiceOf =
  <Choice extends string>(name: string, choices: readonly Choice[]) =>
  (value: unknown): Choice => {
    if (choices.includes(value as Choice)) return value as Choice;
    throw badRequest(`${name} must be one of ${choices.join(', ')}`);
  };

/**
 * An empty field clears the date, while one that holds something unreadable is refused.
 */
const dayOf = (name: string) => (value: unknown) => {
  if (isEmptyField(value)) return null;
  const date = readDate(value);
  if (!date) throw badRequest(`${name} must be a YYYY-MM-DD date`);
  return date;
};

/**
 * Stricter than the filters: a value that is no list, or one unknown entry, refuses the whole.
 * Repeated entries count once, in the order of their first mention.
 */
function readComparatives(value: unknown): Comparison[] {
  const chosen = listOf(value);
  if (!Array.isArray(value) || chosen.some((each) => !comparisons.includes(each as Comparison)))
    throw badRequest(`comparatives must be a list of ${comparisons.join(' and ')}`);
  return [...new Set(chosen as Comparison[])];
}

/**
 * The upper end is 7 for weekly packs and 31 for all others, also quarterly and yearly ones. The
 * lower end is left to readId.
 */
function readRunDay(value: unknown, frequency: PackSettings['frequency']): number {
  const day = readId(value);
  const most = frequency === 'weekly' ? 7 : 31;
  if (day !== null && day <= most) return day;
  throw badRequest(`run_day must be a day from 1 to ${most}`);
}

/**
 * Five characters are kept, so '08:00:00' becomes '08:00'. Hours need both digits and end at 23:
 * '8:00' and '24:00' are refused.
 */
function readTime(value: unknown): string {
  const time = String(value).slice(0, 5);
  if (/^([01]\d|2[0-3]):[0-5]\d$/.test(time)) return time;
  throw badRequest('run_time must be a time such as 08:00');
}

/**
 * Empty means 1, the usual offset. Digits as text are fine, so '3' gives 3, while 1.5, -1 and 121
 * are refused.
 */
function readOffset(value: unknown): number {
  if (isEmptyField(value)) return 1;
  const offset = Number(value);
  if (Number.isInteger(offset) && offset >= 0 && offset <= 120) return offset;
  throw badRequest('period_offset must be a whole number of at least 0');
}
