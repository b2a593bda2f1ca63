// What can be chosen for a single report of a pack.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import type { EntryFilters, PackEntry } from '../../common/packs.ts';

/**
 * Draws the choices that a single report of a pack offers and writes what is chosen into the
 * entry's `filters`. `readOptionLists` fetches the company's own records once, and `optionFields`
 * turns them into selects and checkboxes, picked by the report's key. Each change replaces
 * `entry.filters` and then calls the caller's `changed`, which has to draw the fields anew, since
 * the handlers work from the filters they were drawn with.
 */
type Named = readonly [value: string | number, text: string];

/** Empty where the company keeps none. */
export interface OptionLists {
  classes: Named[];
  locations: Named[];
  budgets: Named[];
  scenarios: Named[];
}

type OptionName =
  'accountingMethod' | 'classId' | 'locationId' | 'budgetId' | 'dimension' | 'scenario_ids' | 'include_ytd';

const places: OptionName[] = ['classId', 'locationId'];
/**
 * Decides by report key which fields appear, and in which order. A key that is not listed here
 * gets no options.
 */
const optionsOf: Record<string, OptionName[]> = {
  profit_loss: ['accountingMethod', ...places, 'include_ytd'],
  balance_sheet: ['accountingMethod', ...places],
  cash_flow_statement: places,
  ar_aging_summary: places,
  ap_aging_summary: places,
  profit_loss_vs_budget: ['budgetId'],
  scenario_comparison: ['scenario_ids'],
  profitability_by_dimension: ['dimension'],
};

interface ListedRecord {
  id: number;
  name: string;
}

export async function readOptionLists(): Promise<OptionLists> {
  // A failed request counts as an empty answer, so one unreachable list hides its own field and
  // leaves the others alone. `pick` takes the array out of a wrapped answer; where it finds none,
  // as with `scenarios` of an empty array, `?? []` steps in.
  const read = async (path: string, pick = (answer: any): ListedRecord[] => answer) => {
    const answer = await request('GET', path).catch(() => []);
    return (pick(answer) ?? []).map(({ id, name }) => [id, name] as const);
  };
  const [classes, locations, budgets, scenarios] = await Promise.all([
    read('/api/classes'),
    read('/api/tracking-locations'),
    read('/api/budgets', (answer) => answer.budgets ?? answer),
    read('/api/cfo/scenarios', ({ scenarios }) => scenarios),
  ]);
  return { classes, locations, budgets, scenarios };
}

const dimensions: Named[] = [
  ['class', 'Class'],
  ['location', 'Location'],
  ['customer', 'Customer'],
  ['product', 'Product'],
  ['project', 'Project'],
];

/**
 * Once three are chosen the other boxes are disabled, while the chosen ones stay enabled so that
 * one can be given up for another.
 */
const mostScenarios = 3;

/** Nothing where there is nothing to choose. */
export function optionFields(
  entry: PackEntry,
  lists: OptionLists,
  changed: () => void,
): TemplateResult | typeof nothing {
  const { filters } = entry;
  const choose = (change: Partial<Record<keyof EntryFilters, unknown>>) => {
    // An undefined or empty value removes its key, so choosing the usual option of a select leaves
    // no trace in the filters.
    const chosen = Object.entries({ ...filters, ...change }).filter(([, value]) => value !== undefined && value !== '');
    entry.filters = Object.fromEntries(chosen) as EntryFilters;
    changed();
  };
  const select = (name: OptionName, label: string, usual: string, choices: readonly Named[]) => {
    // No choices, no field: a company without classes sees no class select.
    if (choices.length === 0) return [];
    const pick = ({ target }: Event) => {
      const { value } = target as HTMLSelectElement;
      // The DOM gives strings, but ids are numbers and `selected` compares strictly. "12" is
      // stored as 12, while "accrual" and the empty string stay text.
      choose({ [name]: /^\d+$/.test(value) ? Number(value) : value });
    };
    return [
      html`<label class="field"><span>${label}</span><select class="form-select" @change=${pick}><option value="">${usual}</option>
        ${choices.map(([value, text]) => html`<option value=${value} ?selected=${filters[name as keyof EntryFilters] === value}>${text}</option>`)}</select></label>`,
    ];
  };
  const fields: Record<OptionName, () => TemplateResult[]> = {
    accountingMethod: () =>
      select('accountingMethod', 'Basis', 'As the company reports', [
        ['accrual', 'Accrual'],
        ['cash', 'Cash'],
      ]),
    classId: () => select('classId', 'Class', 'All classes', lists.classes),
    locationId: () => select('locationId', 'Location', 'All locations', lists.locations),
    budgetId: () => select('budgetId', 'Budget', 'The one that suits the period', lists.budgets),
    dimension: () => select('dimension', 'By', 'What the books know most of', dimensions),
    include_ytd: () => [
      html`<label class="checkbox"><input type="checkbox" ?checked=${filters.include_ytd} @change=${({
        target,
      }: Event) =>
        choose({ include_ytd: (target as HTMLInputElement).checked || undefined })}>With the year to date</label>`,
    ],
    scenario_ids: () => lists.scenarios.map(([value, text]) => scenarioBox(Number(value), text)),
  };
  const scenarioBox = (id: number, name: string) => {
    const chosen = filters.scenario_ids ?? [];
    const isChosen = chosen.includes(id);
    const toggle = () => {
      const ids = isChosen ? chosen.filter((each) => each !== id) : [...chosen, id];
      // Unticking the last scenario drops the key instead of keeping an empty array.
      choose({ scenario_ids: ids.length > 0 ? ids : undefined });
    };
    return html`<label class="checkbox"><input type="checkbox" ?checked=${isChosen} ?disabled=${!isChosen && chosen.length >= mostScenarios}
      @change=${toggle}>${name}</label>`;
  };
  const offered = (optionsOf[entry.key] ?? []).flatMap((name) => fields[name]());
  return offered.length > 0 ? html`<div class="pack-options">${offered}</div>` : nothing;
}
