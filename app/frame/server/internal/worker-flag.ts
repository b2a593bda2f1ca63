// Apart from `workers.ts`, which workers don't need.
export const workerFlag = '--worker';

/** Nobody waits for what is done here. */
export const isWorker = process.argv.includes(workerFlag);
