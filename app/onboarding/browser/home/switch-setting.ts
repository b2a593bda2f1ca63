/*
 * Draws the settings row that shows or hides the switch between EZ and Full, and saves a change as
 * soon as it is made.
 */
import { draw } from '../../../frame/browser/draw.ts';
import { HomeScreenPref } from '../../../frame/browser/main-app/home-screen.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { EzMode } from './ez-mode.ts';

export async function showSwitchSetting(container: HTMLElement): Promise<void> {
  const settings = await HomeScreenPref.load();
  draw(
    container,
    switchRow({
      id: 'showEzSwitch',
      title: 'EZ and Full in the top bar',
      hint: 'Leads from every screen to the plain-language home and back.',
      isOn: settings?.hide_ez_switch !== true,
      async onChange({ target }) {
        // The row says "shown" where the preference says "hidden", so a ticked box saves false.
        // Saving comes first because `refreshSwitch` loads the preference again.
        await HomeScreenPref.save({ hide_ez_switch: !(target as HTMLInputElement).checked });
        await EzMode.refreshSwitch();
      },
    }),
  );
}
