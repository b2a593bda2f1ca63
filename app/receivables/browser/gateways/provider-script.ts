// The scripts of payment services, each loaded once from the address that the server names.

const scripts = new Map<string, Promise<void>>();

/** Loads a script with these attributes. One that could not be loaded is tried again the next time. */
export function loadProviderScript(address: string, attributes: Record<string, string> = {}): Promise<void> {
  const known = scripts.get(address);
  if (known) return known;
  const loading = new Promise<void>((resolve, reject) => {
    const script = document.createElement('script');
    for (const [name, value] of Object.entries(attributes)) script.setAttribute(name, value);
    script.src = address;
    script.addEventListener('load', () => resolve());
    script.addEventListener('error', () => {
      scripts.delete(address);
      script.remove();
      reject(new Error('The fields of the payment service could not be loaded'));
    });
    document.head.append(script);
  });
  scripts.set(address, loading);
  return loading;
}
