// What the server and the desktop program, which starts it, both say when it can't start.

/** The server's output has the reason behind it, on the same line. */
export const startProblemMark = 'The server could not start. ';

/** The server says so while it waits. */
export const databaseWaitMark = 'Waiting for the database';

/** An older one would fail at some table, in words that help nobody. */
export const oldestPostgres = 15;

export const takenPort = (port: number | string) => `Port ${port} is taken, perhaps by an earlier start.`;
