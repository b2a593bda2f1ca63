// Browsers give camera, microphone and position to secure pages only.

/** The same page where it is secure; null where the server has no such address. */
export async function readSecureAddress(): Promise<string | null> {
  const { port } = await fetch('/api/secure-port').then(
    (answer) => answer.json(),
    () => ({ port: null }),
  );
  return port && `https://${location.hostname}:${port}${location.pathname}${location.search}${location.hash}`;
}
