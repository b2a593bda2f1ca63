// Runs in each page of the shell's windows, apart from the page's own scripts, and gives it `window.desktopBridge`.

import { contextBridge, ipcRenderer } from 'electron';
import { type CallResult, callChannel, noticeChannel, operationsArgument, subscriptionsArgument } from './channels.ts';

const callbacks = new Map<string, ((notice: unknown) => void)[]>();

function namesIn(argument: string): string[] {
  const found = process.argv.find((text) => text.startsWith(argument));
  return found ? found.slice(argument.length).split(',') : [];
}

async function callShell(operation: string, argument: unknown): Promise<unknown> {
  const result: CallResult = await ipcRenderer.invoke(callChannel, operation, argument);
  if ('error' in result) throw new Error(result.error);
  return result.value;
}

const operations = namesIn(operationsArgument).map((name) => [name, (argument: unknown) => callShell(name, argument)]);
const subscriptions = namesIn(subscriptionsArgument).map((name) => [
  name,
  (callback: (notice: unknown) => void) => {
    callbacks.set(name, [...(callbacks.get(name) ?? []), callback]);
  },
]);

ipcRenderer.on(noticeChannel, (_event, name: string, notice: unknown) => {
  for (const callback of callbacks.get(name) ?? []) callback(notice);
});
if (operations.length > 0) {
  contextBridge.exposeInMainWorld('desktopBridge', Object.fromEntries([...operations, ...subscriptions]));
}
