// How lists read the filters that their address carries.

/** The choices between the commas, or null where the filter is empty, which lets everything through. */
export const readChoices = (text: string | undefined): string[] | null =>
  text
    ? text
        .split(',')
        .map((choice) => choice.trim())
        .filter(Boolean)
    : null;

/** The pattern by which ILIKE finds what contains the text, or null for an empty one. */
export function containing(text: string | undefined): string | null {
  const searched = text?.trim();
  return searched ? `%${searched.replace(/[\\%_]/g, '\\$&')}%` : null;
}
