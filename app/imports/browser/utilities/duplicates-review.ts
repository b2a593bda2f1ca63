// Account names that several parents have: for each, people say which account is meant.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type AmbiguousLine, customPrefix, type ReviewItem, skipDecision } from '../../common/duplicate-children.ts';
import { fixDuplicatesData } from './duplicates-state.ts';

/**
 * Value of the option that opens the search. It stands for an action, not an account, and isn't
 * stored as a decision.
 */
const browse = '__BROWSE__';

/**
 * Two decimals at least and three at most: 1234.5 becomes 1,234.50 and 0.125 stays 0.125.
 */
const amounts = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 3 });

/** Those of types that go to a collective account are settled already. The index stays that of all items. */
export function renderReviewItems(): void {
  // The filtered list has to hold the same objects as the full one, since indexOf compares by
  // identity. If the first item is settled, the first section shown gets index 1 and ids such as
  // reviewSelect_1.
  const { reviewItems, filteredReviewItems } = fixDuplicatesData;
  draw(
    document.getElementById('reviewItemsList')!,
    filteredReviewItems.map((item) => itemTemplate(item, reviewItems.indexOf(item))),
  );
}

function itemTemplate({ key, name, suggestions, suggestedPath, lines }: ReviewItem, index: number) {
  // A stored decision wins over the suggestion. Drawing doesn't store the suggestion.
  const decision = fixDuplicatesData.confirmedMappings[key] ?? suggestedPath;
  // An account found by searching isn't among the suggestions, so it gets an option of its own.
  // Without it a redraw couldn't show the choice.
  const chosenElsewhere = decision.startsWith(customPrefix);
  return html`<section class="review-item"><div class="toolbar"><strong>${name}</strong><span class="spacer"></span>
      <select class="form-select" id=${`reviewSelect_${index}`} aria-label="Account for ${name}"
        @change=${({ target }: Event) => handleMappingChange(key, (target as HTMLSelectElement).value, index)}>
        ${suggestions.map((path) => html`<option value=${path} ?selected=${path === decision}>${path}</option>`)}
        ${chosenElsewhere ? html`<option value=${decision} selected>✓ ${decision.slice(customPrefix.length)}</option>` : nothing}
        <option value=${browse}>Another account…</option>
        <option value=${skipDecision} ?selected=${decision === skipDecision}>Leave as exported</option></select></div>
    <div class="stack hidden" id=${`browseAccounts_${index}`}><label class="search-field">${icon('search')}
      <input class="form-input" type="search" id=${`accountSearch_${index}`} aria-label="Search accounts" @input=${() => filterAccountList(index)}></label>
      <div class="browsed-accounts" id=${`accountList_${index}`}></div><small class="text-muted"><span id=${`accountCount_${index}`}></span> accounts</small></div>
    <div><button type="button" class="btn-link" id=${`expandBtn_${index}`} @click=${() => toggleExpandedTx(index)}>${countOf(lines.length, 'line')} ▼</button></div>
    <div class="table-wrap hidden" id=${`expandedTx_${index}`}><table class="table"><tbody>${lines.map(lineTemplate)}</tbody></table></div></section>`;
}

function lineTemplate({ line, transaction }: AmbiguousLine) {
  const { date, type, name, memo, amount } = transaction;
  // Tested against null and undefined so that an amount of 0 is still shown as $0.00 and not as a
  // dash.
  const isMissing = amount === null || amount === undefined;
  return html`<tr><td class="text-muted">L${line}</td><td class="date">${date || '-'}</td><td>${type || '-'}</td>
    <td class="clip" title=${name || nothing}>${name || '-'}</td>
    <td class="amount ${isMissing ? '' : amount < 0 ? 'text-danger' : 'text-success'}">${isMissing ? '-' : `$${amounts.format(amount)}`}</td>
    <td class="clip" title=${memo || nothing}>${memo || '-'}</td></tr>`;
}

export function toggleExpandedTx(index: number): void {
  // toggle returns true when the class has just been added, that is, when the lines are now
  // hidden.
  const isHidden = document.getElementById(`expandedTx_${index}`)!.classList.toggle('hidden');
  const button = document.getElementById(`expandBtn_${index}`)!;
  // Only the arrow is exchanged, so the number of lines before it stays.
  button.textContent = button.textContent!.replace(/[▼▲]/, isHidden ? '▼' : '▲');
}

export function handleMappingChange(key: string, value: string, index: number): void {
  // The second argument sets the state instead of flipping it, so choosing an ordinary option also
  // closes a search left open.
  document.getElementById(`browseAccounts_${index}`)!.classList.toggle('hidden', value !== browse);
  // Choosing to search stores nothing: the earlier decision stays in force until an account is
  // picked from the list.
  if (value !== browse) {
    fixDuplicatesData.confirmedMappings[key] = value;
    return;
  }
  // The list is filled before anything is typed, using whatever text the field still holds.
  filterAccountList(index);
  field(`accountSearch_${index}`).focus();
}

export function filterAccountList(index: number): void {
  // The index counts within all items, as renderReviewItems hands it out, not within the filtered
  // ones.
  const item = fixDuplicatesData.reviewItems[index];
  if (!item) return;
  const text = field(`accountSearch_${index}`).value.toLowerCase();
  // Finds the text in the path or the type. The line break keeps a match from running from one
  // into the other, and an empty field matches every account.
  const found = fixDuplicatesData.allAccounts.filter(({ path, type }) =>
    `${path}\n${type}`.toLowerCase().includes(text),
  );
  document.getElementById(`accountCount_${index}`)!.textContent = String(found.length);
  draw(
    document.getElementById(`accountList_${index}`)!,
    found.length === 0
      ? html`<p class="text-muted">No matching accounts found</p>`
      : found.map(
          ({ path, type }) => html`<button type="button" @click=${() => selectBrowsedAccount(item.key, path, index)}>
            <span>${path}</span><span class="text-muted">${type}</span></button>`,
        ),
  );
}

export function selectBrowsedAccount(key: string, path: string, index: number): void {
  // The prefix marks the path as chosen outside the suggestions; itemTemplate relies on it and
  // cuts it off for display.
  const value = customPrefix + path;
  fixDuplicatesData.confirmedMappings[key] = value;
  const select = document.getElementById(`reviewSelect_${index}`) as HTMLSelectElement;
  const options = [...select.options];
  // A select can take only a value that it has an option for, so a missing one is added first,
  // just above "Another account…". Picking the same account again adds no second option.
  if (!options.some((option) => option.value === value))
    select.add(new Option(`✓ ${path}`, value), options.find((option) => option.value === browse) ?? null);
  // Setting the value in code raises no change event, so handleMappingChange doesn't run. That is
  // why the decision is stored and the search closed here.
  select.value = value;
  document.getElementById(`browseAccounts_${index}`)!.classList.add('hidden');
  showNotice(`Selected: ${path}`, 'success');
}

/**
 * Covers all items, including those the filter leaves out, and replaces decisions already made by
 * hand. The list is redrawn afterwards because the selects take their state from the stored
 * decisions.
 */
export function acceptAllSuggestions(): void {
  for (const { key, suggestedPath } of fixDuplicatesData.reviewItems)
    fixDuplicatesData.confirmedMappings[key] = suggestedPath;
  renderReviewItems();
  showNotice('All suggestions accepted. Ready to generate files.', 'success');
}
