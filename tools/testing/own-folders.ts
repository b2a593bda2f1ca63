// Loaded before each test file: each keeps backups and logs apart, since whatever goes wrong there is told to all users.
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// The processes that a test starts go on in its folder.
if (process.env.NODE_TEST_CONTEXT && !process.env.TEST_HAS_OWN_FOLDERS) {
  for (const name of ['BACKUP_FOLDER', 'LOG_FOLDER'])
    process.env[name] = join(process.env[name] ?? tmpdir(), String(process.pid));
  process.env.TEST_HAS_OWN_FOLDERS = 'yes';
}
