// Puts checks on paper: straight to the printer for checks where the desktop program has one, else in a window that the
// browser prints. Browsers open windows only in a click, so whoever prints asks nothing in between.
import { hasDesktopOperation } from '../../../frame/browser/desktop-bridge.ts';
import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage, printToTheEnd } from '../../../frame/browser/paper.ts';
import { checkDocument, type StartSlot } from '../../common/check-page.ts';
import type { PrintedCheck } from '../../common/printed-check.ts';
import { currentCheckSettings, prepareCheckSettings } from './check-settings.ts';
import { printViaRoute } from './print-routing.ts';

const blocked = 'Pop-up blocked. Allow pop-ups to print checks.';
const notReady = 'Check print settings not loaded yet. Try again in a moment.';

/**
 * Prints one check. Answers the window that it was printed from, which stays open; null when a printer took it, or when it
 * could not be printed, which the user has been told.
 */
export async function buildCheckPrintWindow({
  startSlot = 0,
  ...check
}: PrintedCheck & { startSlot?: StartSlot }): Promise<Window | null> {
  const settings = currentCheckSettings();
  if (!settings) {
    showNotice(notReady, 'error');
    void prepareCheckSettings();
    return null;
  }
  return (await openCheckPaper())?.print(checkDocument(settings, [check], startSlot)) ?? null;
}

/**
 * Prints what `save` has stored; null when nothing was. What can't be printed is not saved either, which the user has been
 * told.
 */
export async function saveAndPrintCheck(save: () => Promise<PrintedCheck | null>): Promise<void> {
  const startSlot = await findStartSlot();
  const settings = currentCheckSettings();
  const paper = startSlot !== null && settings && openCheckPaper();
  if (!paper) {
    if (!settings) showNotice(notReady, 'error');
    return;
  }
  const check = await save();
  if (check) await paper.print(checkDocument(settings, [check], startSlot));
  else paper.close();
}

interface CheckPaper {
  /** The window that it was printed from. */
  print(page: string): Promise<Window | null>;
  /** The same, and resolves once the user is done with it. */
  printToTheEnd(page: string): Promise<void>;
  /** Nothing is printed after all. */
  close(): void;
}

/** To be called in the click. Null when the browser refuses the window, which the user has been told. */
export function openCheckPaper(): CheckPaper | null {
  // The desktop program opens windows at any time, so it first finds out whether there is a printer.
  const isDesktop = hasDesktopOperation('silentPrint');
  const paper = isDesktop ? null : openPaper(blocked);
  if (!paper && !isDesktop) return null;
  const open = async (page: string) => paper ?? ((await printViaRoute('check', page)) ? null : openPaper(blocked));
  return {
    async print(page) {
      const opened = await open(page);
      if (opened) await printPage(opened, page);
      return opened;
    },
    async printToTheEnd(page) {
      const opened = await open(page);
      if (opened) await printToTheEnd(opened, page);
    },
    close: () => paper?.close(),
  };
}

/** Where the first check goes on a sheet of three; 0 for other sheets, null when the user cancels. */
export async function findStartSlot(): Promise<StartSlot | null> {
  if (!currentCheckSettings()) await prepareCheckSettings();
  return currentCheckSettings()?.checks_per_page === 3 ? askStartingCheckSlot() : 0;
}

function askStartingCheckSlot(
  message = "Your check sheet has three slots. Choose where to start so partially-used sheets aren't wasted — slots above will be left blank.",
): Promise<StartSlot | null> {
  return ask<StartSlot | null>(
    { id: 'checkSlotModal', title: 'Start on which slot?', dismissed: null, needsAnswer: true },
    (answer) => ({
      body: html`<p class="dialog-message">${message}</p>`,
      footer: html`<button type="button" class="btn btn-quiet" @click=${() => answer(null)}>Cancel</button>
        <span class="spacer"></span>
        ${(['Top', 'Middle', 'Bottom'] as const).map(
          (name, slot) => html`<button type="button" class="btn" ?autofocus=${slot === 0}
            @click=${() => answer(slot as StartSlot)}>${name}</button>`,
        )}`,
    }),
  );
}
