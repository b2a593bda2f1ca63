// Tables in which each account, customer and vendor of a file is created, left out, or taken for one that is here already.

import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, customerPicker, vendorPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { AutoMapper, type MappedItem, type MappingResults, type MappingSummary } from '../../common/auto-mapping.ts';
import { type ListRecord, textOf } from '../../common/master-lists.ts';
import { type MappedList, mappedLists, qbImportData } from './import-data.ts';

/**
 * `names` are the fields tried for a record's name, in this order. `target` is the property of a
 * mapping that holds the match, and `column` the property of that match that is shown as its name.
 */
const kinds = {
  accounts: {
    names: ['account_name', 'name', 'NAME', 'ACCNT'],
    unknown: 'Unknown Account',
    target: 'targetAccount',
    column: 'account_name',
    picker: accountPicker,
  },
  customers: {
    names: ['customer_name', 'name', 'NAME', 'CUST'],
    unknown: 'Unknown Customer',
    target: 'targetCustomer',
    column: 'customer_name',
    picker: customerPicker,
  },
  vendors: {
    names: ['vendor_name', 'name', 'NAME', 'VEND'],
    unknown: 'Unknown Vendor',
    target: 'targetVendor',
    column: 'vendor_name',
    picker: vendorPicker,
  },
} as const;

/**
 * Made at the first run and kept for later ones. `applyMappings` reads the threshold from it, so a
 * run has to come before any results are displayed.
 */
let autoMapper: AutoMapper | undefined;
let mappingResults: MappingResults | null = null;

const tableOf = (kind: MappedList): HTMLElement => document.getElementById(`${kind}MappingTable`)!;
/**
 * The code counts on one select per row, in the order of the records: the position of a select is
 * the index of its record in `parsedData`.
 */
const selectsOf = (kind: MappedList) => [...tableOf(kind).querySelectorAll('select')];

export const mappingTemplate = (): Content =>
  html`<div id="autoMappingSummary"></div>${mappedLists.map(
    (
      kind,
    ) => html`<details class="stack" id=${`${kind}Mapping`}><summary>${kind[0]!.toUpperCase() + kind.slice(1)}</summary>
    <div class="table-wrap" id=${`${kind}MappingTable`}></div></details>`,
  )}`;

/**
 * The first field that yields text wins, and empty ones are passed over. An account with an empty
 * `account_name` and the `NAME` "Cash" is called "Cash"; with none of the four fields filled it is
 * "Unknown Account".
 */
function nameOf(kind: MappedList, record: ListRecord): string {
  const { names, unknown } = kinds[kind];
  return names.map((name) => textOf(record[name])).find(Boolean) ?? unknown;
}

/**
 * The handlers of a row keep only its index and look the record up when they run. Whoever replaces
 * or reorders the records of a kind has to call this again, or the rows would mark the wrong ones.
 */
export function loadMappingData(kind: MappedList): void {
  const records = qbImportData.parsedData[kind];
  // The sentence also takes the place of rows drawn for an earlier file.
  if (records.length === 0) {
    draw(tableOf(kind), html`<p class="text-muted">No ${kind} to map.</p>`);
    return;
  }
  draw(
    tableOf(kind),
    html`<table class="table"><thead><tr><th>QB Name</th><th>Map To</th><th class="col-action"></th><th class="roomy">Notes</th></tr></thead>
      <tbody>${records.map((record, index) => {
        const name = nameOf(kind, record);
        return html`<tr><td class="clip" title=${name}>${name}</td><td><select class="form-select" aria-label="Map ${name} to"
            @change=${({ target }: Event) => updateMapping(kind, index, (target as HTMLSelectElement).value)}>
            <option value="create" selected>Create New</option><option value="skip">Skip</option><option value="existing">Map to Existing</option></select></td>
          <td class="row-actions stays"><button type="button" class="row-button" title="Edit" aria-label="Edit ${name}"
            @click=${() => editMapping(kind, index)}>${icon('edit')}</button></td>
          <td class="roomy text-muted" id=${`notes_${kind}_${index}`}>Ready to import</td></tr>`;
      })}</tbody></table>`,
  );
}

/**
 * Any choice without an entry here is the id of a record that exists, for which `updateMapping`
 * falls back to its own words.
 */
const notes: Record<string, string> = { create: 'Ready to import', skip: 'Left out' };

/** The marks go with the records through the phases: who is here already isn't created again. */
export function updateMapping(kind: MappedList, index: number, choice: string): void {
  // "existing" is no target yet, it only asks for the search field. The id picked there is the
  // choice that counts.
  if (choice === 'existing') {
    editMapping(kind, index);
    return;
  }
  // Only "create" leaves the record in. "skip" and an id both exclude it, and differ just in the
  // note: "skip" says "Left out", an id such as "17" says "Is here already".
  qbImportData.parsedData[kind][index]!.excluded = choice !== 'create';
  document.getElementById(`notes_${kind}_${index}`)!.textContent = notes[choice] ?? 'Is here already';
}

/** Offers the records that are here. Thousands of rows get by without a search field each until then. */
export function editMapping(kind: MappedList, index: number): void {
  const select = selectsOf(kind)[index]!;
  if (select.value === 'existing') select.value = 'create';
  // On a second click on Edit the option is gone already, hence the optional call.
  select.querySelector('[value=existing]')?.remove();
  kinds[kind].picker(select, { placeholder: 'Create New', combo: { allowClear: false } })!.focus();
}

/**
 * The tables must be drawn before this runs, since the matches are written into their rows. If it
 * fails, the rows can still be set by hand, so the error ends in a notice and isn't passed on to
 * the caller.
 */
export async function runAutoMapping(): Promise<void> {
  autoMapper ??= new AutoMapper();
  try {
    const existing = await loadExistingSystemData();
    mappingResults = autoMapper.autoMap(qbImportData.parsedData, existing);
    displayAutoMappingResults(mappingResults);
    showAutoMappingSummary(mappingResults.summary);
  } catch (error) {
    console.error('Auto-mapping failed:', error);
    showNotice('Auto-mapping encountered an error, but you can still proceed with manual mapping.', 'warning');
  }
}

/** What can't be read counts as none: then everything is new. */
export async function loadExistingSystemData(): Promise<Record<MappedList, Record<string, unknown>[]>> {
  // Each request catches its own failure, so one list that can't be read doesn't cost the other
  // two, and `Promise.all` doesn't reject because of it.
  const lists = await Promise.all(
    mappedLists.map((kind) =>
      request<Record<string, unknown>[]>('GET', `/api/${kind}`).catch((error) => {
        console.warn(`The ${kind} that are here could not be read:`, error);
        return [];
      }),
    ),
  );
  // The positions follow `mappedLists`; a change of order there has to be made here too.
  return { accounts: lists[0]!, customers: lists[1]!, vendors: lists[2]! };
}

export function displayAutoMappingResults(results: MappingResults): void {
  for (const kind of mappedLists) applyMappings(kind, results[kind]);
  updateAutoMappingSummaryDisplay(results.summary);
}

function applyMappings(kind: MappedList, items: readonly MappedItem[]): void {
  const selects = selectsOf(kind);
  // Items are paired with rows by position, so the results must list the records in the order in
  // which the table was drawn.
  for (const [index, { action, confidence, mapping }] of items.entries()) {
    const target = mapping[kinds[kind].target];
    const select = selects[index];
    // A row is left as it stands unless the item is to be mapped, reaches the threshold, names a
    // target and has a select. A confidence equal to the threshold is enough.
    if (action !== 'map' || confidence < autoMapper!.matchThreshold || !target || !select) continue;
    // The match goes in above "Create New", and the last two arguments of `Option` make it the
    // selected one. A selection made by script fires no change event, so the next line has to mark
    // the record itself.
    select.add(new Option(target[kinds[kind].column], target.id, true, true), 0);
    updateMapping(kind, index, select.value);
    addConfidenceIndicator(select.closest('tr')!, confidence, mapping.matchType);
  }
}

/**
 * From 0.95 on a match is excellent: 0.97 gives "Excellent match (97%)" in green, 0.9 gives "Good
 * match (90%)" as a warning. A former badge is removed first, so a row that is matched again
 * carries one.
 */
export function addConfidenceIndicator(row: HTMLTableRowElement, confidence: number, matchType: string): void {
  const isExcellent = confidence >= 0.95;
  const said = `${isExcellent ? 'Excellent' : 'Good'} match (${Math.round(confidence * 100)}%) - ${matchType}`;
  row.querySelector('.match-badge')?.remove();
  const badge = Object.assign(document.createElement('span'), {
    className: `badge match-badge ${isExcellent ? 'badge-success' : 'badge-warning'}`,
    textContent: isExcellent ? '✓ Auto' : '~ Auto',
    title: said,
  });
  row.querySelector('select')!.closest('td')!.append(badge);
}

export function showAutoMappingSummary({ autoMapped, totalItems, needsReview }: MappingSummary): void {
  // Without a match there is no notice, and the division below can't meet a total of zero. With 30
  // of 40 items mapped it says 75%.
  if (autoMapped === 0) return;
  const percent = Math.round((autoMapped / totalItems) * 100);
  const rest = needsReview > 0 ? `${needsReview} items need review.` : 'All items processed!';
  showNotice(
    `Auto-mapping completed! Automatically mapped ${autoMapped} of ${totalItems} items (${percent}%). ${rest}`,
    'success',
  );
}

export function updateAutoMappingSummaryDisplay({
  totalItems,
  autoMapped,
  needsReview,
  confidence,
}: MappingSummary): void {
  const place = document.getElementById('autoMappingSummary');
  // The place exists only while `mappingTemplate` is on the page.
  if (!place) return;
  // `confidence` is a fraction from 0 to 1: 0.8734 is shown as 87.34%.
  const lines = [
    ['Total Items', totalItems],
    ['Auto-Mapped', autoMapped],
    ['Need Review', needsReview],
    ['Confidence', `${(confidence * 100).toFixed(2)}%`],
  ];
  draw(
    place,
    html`<h3>Auto-Mapping Results</h3><dl class="figures">${lines.map(([title, value]) => html`<div><dt>${title}:</dt><dd>${value}</dd></div>`)}</dl>`,
  );
}

/** Whether accounts that wait in suspense are here under another name. */
export async function autoMapAccounts(): Promise<void> {
  // This match is made by the server on what it holds. Nothing of `qbImportData` is sent, and the
  // tables above stay as they are; only the figures of the answer are shown.
  try {
    const { summary } = await request<{ summary: MappingSummary }>('POST', '/api/qb-import/auto-map', {
      type: 'accounts',
    });
    const { autoMapped, needsReview, confidence } = summary;
    await messageDialog(
      'Auto-mapping completed!',
      `Mapped: ${autoMapped} items\nNeed review: ${needsReview} items\nConfidence: ${(confidence * 100).toFixed(2)}%`,
    );
  } catch (error) {
    showFailure(error, 'Auto-mapping failed: ');
  }
}
