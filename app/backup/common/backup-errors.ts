// What people can do about a backup that failed, in place of the words of the disk or the database.

const advice: [pattern: RegExp, sentence: string][] = [
  [
    /no space left on device|not enough space|enospc/i,
    'The drive your backups are saved to is full. Free up space on that drive, or choose a different backup folder.',
  ],
  [
    /eacces|eperm|denied/i,
    "The app was not allowed to write to your backup folder. Check the folder's permissions, or choose a different one.",
  ],
  [
    /enoent|einval|no such file|cannot find/i,
    'Your backup folder could not be found. If it is on an external or network drive, make sure that drive is connected.',
  ],
];

export function friendlyBackupError(message: string | null | undefined): string {
  const text = message ?? '';
  const known = advice.find(([pattern]) => pattern.test(text));
  if (known) return known[1];
  const firstLine = text.split('\n', 1)[0]!;
  if (/pg_dump/i.test(text)) return `The database backup tool could not complete. ${firstLine.slice(0, 160)}`;
  return firstLine.slice(0, 200);
}
