// Answers the shell as the real server does, without a database. `GET /backups` tells which ones were asked for,
// and after `GET /fill-disk` none can be made.

import { createServer } from 'node:http';
import { json } from 'node:stream/consumers';

const backups: unknown[] = [];
let isDiskFull = false;
const port = Number(process.env.PORT);

createServer(async (request, response) => {
  if (request.url === '/fill-disk') {
    isDiskFull = true;
    response.end();
  } else if (isDiskFull && request.method === 'POST') {
    response.statusCode = 500;
    response.end(JSON.stringify({ error: 'Failed to create pre-update backup', details: 'The disk is full.' }));
  } else if (request.url === '/api/internal/pre-update-backup') {
    backups.push(await json(request));
    response.end(JSON.stringify({ filename: 'before-update.sql' }));
  } else if (request.url === '/backups') {
    response.end(JSON.stringify(backups));
  } else {
    response.setHeader('Content-Type', 'text/html');
    response.end('<!doctype html><title>Books</title><h1>Books</h1><input aria-label="Amount">');
  }
})
  .on('error', (error) => {
    console.error(error);
    process.exit(1);
  })
  .listen(port, () => console.log(`Server running on port ${port}`));
