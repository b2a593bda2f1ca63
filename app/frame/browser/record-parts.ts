// The parts of a view of one record: tables of what belongs to it, and facts at its side.
import { type Content, html, nothing, type TemplateResult } from './draw.ts';

export interface RecordPart {
  title: Content;
  /** The heads of its columns. */
  heads: Content;
  rows: readonly TemplateResult[];
  /** Stands there as long as there are no rows. */
  empty: Content;
  /** Buttons beside the title. */
  actions?: Content;
  foot?: Content;
}

export const recordPart = ({ title, heads, rows, empty, actions, foot }: RecordPart): TemplateResult =>
  html`<section class="stack"><div class="toolbar"><h2>${title}</h2><span class="spacer"></span>${actions}</div>
    ${
      rows.length > 0
        ? html`<div class="table-wrap"><table class="table two-lines"><thead><tr>${heads}</tr></thead><tbody>${rows}</tbody>${
            foot ? html`<tfoot>${foot}</tfoot>` : nothing
          }</table></div>`
        : html`<p class="text-muted">${empty}</p>`
    }</section>`;

/** Facts that the record doesn't have are left out. */
export const factList = (title: string, facts: readonly (readonly [name: string, value: unknown])[]): TemplateResult =>
  html`<section><h2>${title}</h2><dl class="facts">${facts
    .filter(([, value]) => value && value !== '-')
    .map(([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`)}</dl></section>`;
