// Every "today" of the server is that of the computer that runs it.
export { localDateStr, todayLocal, toLocalDateStr, utcDateStr } from '../common/local-dates.ts';
