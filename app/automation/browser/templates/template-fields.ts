// What can be changed of every template: its name, how it goes on, and whether it does so by itself. Its dates count from the
// day on which the next document is created.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { addDays, isCalendarDate } from '../../../frame/common/dates.ts';
import { upcomingDates } from '../../common/template-dates.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import {
  autoCreateField,
  daysField,
  daysInAdvance,
  endField,
  followFrequency,
  frequencyField,
  showUpcoming,
} from './schedule-fields.ts';

/**
 * The listener sits on the wrapping div and hears input and change events as they bubble up, so
 * editing a field inside redraws the preview without a handler of its own. What autoCreateField
 * draws stands outside the div, and showNextDate doesn't use it. The prefix starts the id of the
 * fields, by which the functions below find them again.
 */
export function templateFields(prefix: string): Content {
  const update = () => showNextDate(prefix);
  return html`<div class="form-grid" @input=${update} @change=${update}>
      <label class="field"><span>Name of the template</span>
        <input class="form-input" id="${prefix}Name" maxlength="255" required autocomplete="off"></label>
      ${frequencyField(prefix, () => endManual(prefix))}
      <label class="field"><span>Status</span><select class="form-select" id="${prefix}Status">
        <option value="active">Active</option><option value="ended">Ended: only by hand</option></select></label>
      <label class="field"><span>Next created on</span>
        <input class="form-input" type="date" id="${prefix}NextDate" required></label>
      ${daysField(prefix)}
      <div class="field"><span>Its date</span><output id="${prefix}DatePreview">-</output></div>
      ${endField(prefix)}
    </div>
    ${autoCreateField(prefix)}`;
}

/**
 * Setting a value from code fires no input or change event, so the two calls at the end bring the
 * fields and the preview in line. They come last because showNextDate reads back what was just
 * filled in. It calls followFrequency and not endManual, so the stored status is shown as it is.
 */
export function fillTemplateFields(prefix: string, template: ListedTemplate): void {
  field(`${prefix}Name`).value = template.template_name;
  field(`${prefix}Frequency`).value = template.frequency;
  field(`${prefix}Status`).value = template.status;
  field(`${prefix}NextDate`).value = template.next_date;
  field(`${prefix}DaysInAdvance`).value = String(template.days_in_advance ?? 0);
  field(`${prefix}EndDate`).value = template.end_date ?? '';
  field(`${prefix}AutoCreate`).checked = template.auto_create;
  followFrequency(prefix);
  showNextDate(prefix);
}

/** Under the names that the server takes. */
export function readTemplateFields(prefix: string) {
  return {
    template_name: field(`${prefix}Name`).value.trim(),
    frequency: field(`${prefix}Frequency`).value,
    days_in_advance: daysInAdvance(prefix),
    next_date: field(`${prefix}NextDate`).value,
    end_date: field(`${prefix}EndDate`).value || null,
    auto_create: field(`${prefix}AutoCreate`).checked,
    status: field(`${prefix}Status`).value,
  };
}

/** What has no schedule has ended. It goes on only when somebody says so. */
export function endManual(prefix: string): void {
  followFrequency(prefix);
  if (field(`${prefix}Frequency`).value === 'manual') field(`${prefix}Status`).value = 'ended';
}

/**
 * The field holds the day of creation, and the document's own date lies the days in advance after
 * it: created on the 1st with 14 days ahead, it shows the 15th. An empty or unfinished date gives
 * an empty string, shown as a dash.
 */
export function showNextDate(prefix: string): void {
  const { next_date: next, frequency, days_in_advance: ahead, end_date: end } = readTemplateFields(prefix);
  const date = isCalendarDate(next) ? addDays(next, ahead) : '';
  document.getElementById(`${prefix}DatePreview`)!.textContent = date ? formatDateDisplay(date) : '-';
  showUpcoming(prefix, upcomingDates(date, frequency, end));
}
