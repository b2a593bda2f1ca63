// `npm run init-postgresql`: creates the tables, and asks for the password of the database first.
import { createInterface } from 'node:readline/promises';
import { createBaseSchema } from './base-schema.ts';
import { operatorRole } from './operator-connection.ts';

await createBaseSchema({
  async readPassword() {
    const terminal = createInterface({ input: process.stdin, output: process.stdout });
    const password = await terminal.question(`Enter the password for ${operatorRole()}: `);
    terminal.close();
    console.log();
    return password;
  },
  reminder: '⚠ IMPORTANT: Update config/database with your password!',
  showsStack: false,
});
