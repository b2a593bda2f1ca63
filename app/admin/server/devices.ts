/** The device that signed in, in words that fit into "your account signed in from …". */
export function describeDevice(userAgent: string): string {
  const browser = browsers.find(([mark]) => mark.test(userAgent))?.[1];
  const system = systems.find(([mark]) => mark.test(userAgent))?.[1];
  if (browser) return system ? `${browser} on ${system}` : browser;
  return system ? `a device running ${system}` : 'another device';
}

/** In this order: the shell, Edge and Opera also name Chrome, and Chrome names Safari. */
const browsers: Array<[RegExp, string]> = [
  [/corvantapro|electron/i, 'the Corvanta Pro app'],
  [/Edg\//i, 'Edge'],
  [/OPR\/|Opera/i, 'Opera'],
  [/Firefox\//i, 'Firefox'],
  [/Chrome\//i, 'Chrome'],
  [/Safari\//i, 'Safari'],
];

/** In this order: iPhones say "like Mac OS X", and Android names Linux. */
const systems: Array<[RegExp, string]> = [
  [/iPhone|iPad|iPod/i, 'iOS'],
  [/Android/i, 'Android'],
  [/Windows/i, 'Windows'],
  [/Mac OS X|Macintosh/i, 'Mac'],
  [/Linux/i, 'Linux'],
];
