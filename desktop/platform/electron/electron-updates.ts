import electronUpdater from 'electron-updater';
import type { UpdateComponent } from '../updates.ts';

const { autoUpdater } = electronUpdater;

/** The release feed that the package names, read by Electron's usual updater. The shell says when to do what. */
export function createUpdates(): UpdateComponent {
  autoUpdater.autoDownload = false;
  autoUpdater.autoInstallOnAppQuit = false;
  autoUpdater.logger = null;
  // Each call reports its failure itself. Without a listener the event would end the program.
  autoUpdater.on('error', () => {});
  return {
    async check() {
      const result = await autoUpdater.checkForUpdates();
      return result?.updateInfo ?? null;
    },
    async download() {
      await autoUpdater.downloadUpdate();
    },
    install({ silent, restart }) {
      // It reports a failed start as an event and says nothing when the program is about to end.
      return new Promise((resolve, reject) => {
        autoUpdater.once('error', reject);
        autoUpdater.quitAndInstall(silent, restart);
        setTimeout(() => {
          autoUpdater.off('error', reject);
          resolve();
        }, 1000);
      });
    },
    listen({ onFound, onDownloaded }) {
      autoUpdater.on('update-available', onFound);
      autoUpdater.on('update-downloaded', onDownloaded);
    },
  };
}
