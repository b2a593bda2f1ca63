/** Shows what the shell has put behind the page's address, as plain text in the elements of the same names. */
export function fillFromAddress<Name extends string>(names: readonly Name[]): Record<Name, string> {
  const content = new URLSearchParams(location.search);
  const texts = names.map((name) => [name, content.get(name) ?? ''] as const);
  for (const [name, text] of texts) document.getElementById(name)!.textContent = text;
  return Object.fromEntries(texts) as Record<Name, string>;
}
