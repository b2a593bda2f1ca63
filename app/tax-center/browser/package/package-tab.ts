// The tab that makes the year's package for the accountant, and shows what became of those that were sent.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { packageReports, TAX_PACKAGE_REPORT_LABELS } from '../../common/package/package-reports.ts';
import { shown } from '../returns/tax-year.ts';
import { boxId, fetchTaxPackage, getTaxPackageSelection } from './package-choice.ts';
import { loadTaxPackageSendHistory } from './send-history.ts';
import { openTaxPackageSendModal } from './send-package.ts';

/**
 * Draws the choices for the year's package and makes the package from them. The ticks and the
 * format are kept only in the page, where fetchTaxPackage and the send modal read them; a freshly
 * drawn tab starts with each report ticked and with PDF. Generating checks that something is
 * ticked, tells the progress below the buttons and saves the file that comes back.
 */
export async function showPackageTab(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`<div class="card tax-card stack">
        <h2>What belongs into the package</h2>
        <div class="package-columns">${packageReports.map(
          (report) =>
            html`<label class="checkbox"><input type="checkbox" id=${boxId(report)} checked>${TAX_PACKAGE_REPORT_LABELS[report]}</label>`,
        )}</div>
        <div class="toolbar" role="radiogroup" aria-label="Format">
          <label class="checkbox"><input type="radio" name="taxPkgFormat" value="pdf" checked>One PDF</label>
          <label class="checkbox"><input type="radio" name="taxPkgFormat" value="csv">CSV for spreadsheets</label>
          <span class="spacer"></span>
          <button type="button" class="btn writes" id="sendTaxPkgBtn" @click=${() => openTaxPackageSendModal()}>${icon('mail')}Send to my accountant</button>
          <button type="button" class="btn btn-primary" id="generateTaxPkgBtn" @click=${generateTaxPackage}>Generate ${shown.taxYear} Tax Package</button>
        </div>
        <div class="hidden" id="taxPkgProgress" aria-live="polite"><progress max="100" value="0" aria-label="Progress"></progress><p class="text-muted"></p></div>
      </div>
      <section class="stack"><h2>Sent packages</h2><div id="taxPackageSends"></div></section>`,
  );
  // Has to follow the draw: the history goes into the element taxPackageSends, and is dropped
  // without a word where the page has no such element.
  await loadTaxPackageSendHistory();
}

export async function generateTaxPackage(): Promise<void> {
  // Read before the wait, so the notice at the end names the year of the click even if another one
  // is shown by then.
  const { taxYear } = shown;
  if (!Object.values(getTaxPackageSelection()).includes(true)) {
    showNotice('Please select at least one report to include', 'error');
    return;
  }
  const button = document.getElementById('generateTaxPkgBtn');
  const area = document.getElementById('taxPkgProgress')!;
  const say = (sentence: string, percent: number) => {
    area.querySelector('p')!.textContent = sentence;
    area.querySelector('progress')!.value = percent;
  };
  area.classList.remove('hidden');
  // Stands until the first progress event. Without an event socket fetchTaxPackage reports
  // nothing, and this sentence stays until the file is there.
  say('Fetching the reports...', 0);
  try {
    const file = await whileBusy(button, 'Generating...', () =>
      fetchTaxPackage(({ name, done, total }) => {
        // With 2 of 7 reports done the bar stands at 29 (200 / 7, rounded). At 7 of 7 it is full,
        // but the document is still being built, hence the other sentence.
        say(
          done === total ? 'Building document...' : `Fetching ${name}... (${done}/${total})`,
          Math.round((100 * done) / total),
        );
      }),
    );
    saveFile(file);
    say('Complete! Download should start automatically.', 100);
    showNotice(`${taxYear} Tax Package generated successfully!`, 'success');
  } catch (error) {
    // The failure ends here, in the area and in a notice, so the promise of this function does not
    // reject for it.
    const { message } = error as Error;
    say(`Error: ${message}`, 0);
    showNotice(`Error generating tax package: ${message}`, 'error');
  }
}
