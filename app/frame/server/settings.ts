// Settings of the installation that several modules read. Each is read when it is asked for, so that tests and the
// desktop shell can set it before the server starts.

/** The installation is the hosted online demo. */
export function isDemoMode(): boolean {
  return process.env.DEMO_MODE === 'true';
}

/** A whole number above 0 from the environment, or the default. */
export function numberSetting(name: string, otherwise: number): number {
  const value = Number.parseInt(process.env[name] ?? '', 10);
  return value > 0 ? value : otherwise;
}
