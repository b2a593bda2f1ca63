// The input aids that are there for every screen: page-wide listeners, and published names that are real from the start.

import { publishLists } from '../lists.ts';
import { optionsOf } from '../picker.ts';
import { publish } from '../publish.ts';
import { typeIcon } from '../type-icon.ts';
import { watchAmountFields } from './amount-field.ts';
import { ComboSelect } from './combo-select.ts';
import { watchDateFields } from './date-field.ts';
import { activateHelpTips, closeHelpTip, HELP_TIPS, helpTipHtml, openHelpTip, watchHelpTips } from './help-tips.ts';
import { LastUsedAccounts } from './last-used-accounts.ts';
import { startRegisterAppearance } from './register-appearance.ts';
import { watchSelectKeys } from './select-typeahead.ts';
import { SmartAutocomplete } from './smart-autocomplete.ts';

/**
 * Everything here runs synchronously and in this order, so an exception in one call keeps those
 * below it from running. The names are handed over before the first watcher starts.
 */
export function startInputAids(): void {
  // Shorthand properties make each import's name the key that `publish` receives; renaming an
  // import here renames that key as well.
  publish({
    activateHelpTips,
    closeHelpTip,
    ComboSelect,
    HELP_TIPS,
    helpTipHtml,
    LastUsedAccounts,
    openHelpTip,
    optionsOf,
    SmartAutocomplete,
    typeIcon,
  });
  publishLists();
  watchAmountFields();
  watchDateFields();
  watchHelpTips();
  watchSelectKeys();
  startRegisterAppearance();
}
