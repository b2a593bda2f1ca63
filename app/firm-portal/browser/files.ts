// Files travel as Base64 within JSON, from both sides of the portal.

export const uploadOf = async (file: File, description: string) => ({
  fileName: file.name,
  fileType: file.type,
  fileSize: file.size,
  fileData: await readAsBase64(file),
  description: description.trim(),
});

async function readAsBase64(file: Blob): Promise<string> {
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('The file could not be read. Please choose it again.'));
    reader.readAsDataURL(file);
  });
  return address.slice(address.indexOf(',') + 1);
}

/** Nothing for a size that nobody knows. */
export function sizeText(bytes: number | null): string {
  if (!bytes) return '';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1_048_576 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1_048_576).toFixed(1)} MB`;
}
