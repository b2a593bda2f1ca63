// What the tabs of a workspace have in common.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { RecordList, type RecordListOptions } from '../../../frame/browser/record-list.ts';
import type { ListedRecord } from '../../../frame/browser/records/record-rows.ts';
import { vxUi } from './vx-ui.ts';

export function drawPane(pane: HTMLElement, content: Content): void {
  draw(pane, content);
  activateHelpTips(pane);
}

/** Draws what was read, unless the tab was shown anew meanwhile. */
export async function readIntoPane<Answer>(
  pane: HTMLElement,
  reading: Promise<Answer>,
  show: (answer: Answer) => Content,
): Promise<void> {
  const answer = await latest(pane, reading);
  if (answer !== undefined) drawPane(pane, show(answer));
}

/** The title of a part of a tab, what explains it, and the button that adds to it. */
export const paneHead = (title: string, tip?: string, button?: Content): Content =>
  html`<div class="vx-head"><h2>${title}</h2>${tip && vxUi.tip(tip)}<span class="spacer"></span>${button}</div>`;

const lists = new WeakMap<HTMLElement, RecordList<any>>();

/** A list keeps its page and what is searched for as long as the workspace stands. */
export async function listInPane<Row extends ListedRecord>(
  pane: HTMLElement,
  /** Null where the tab says enough. */
  head: Content | null,
  options: RecordListOptions<Row>,
): Promise<void> {
  let list = lists.get(pane);
  if (!list) {
    drawPane(pane, html`${head}<div></div>`);
    list = new RecordList<Row>(pane.lastElementChild as HTMLElement, options);
    lists.set(pane, list);
  }
  await list.load();
}
