// Watches the server's memory: it runs for days beside the desktop program, where a slow leak would end in a crash
// before the user's eyes. Its lines go past the captured log, which is one of the things that it measures.
import { createHash } from 'node:crypto';
import { branding } from '../branding.ts';
import { connectedClients } from '../events.ts';
import type { Route } from '../routes.ts';
import { numberSetting } from '../settings.ts';
import { plainConsole, serverLogBuffer } from './console-capture.ts';
import { hasSupportStore, withSupportStore } from './support-store.ts';

/**
 * The names are also the keys of the thresholds and part of the hash by which reports are grouped.
 */
type Severity = 'WARNING' | 'CRITICAL';

const checkMs = 60_000;
const baselineMs = 30 * 60_000;
const reportMs = 60 * 60_000;

/**
 * Zero lies far in the past, so the first check writes its baseline line at once and may report at
 * once.
 */
let lastBaseline = 0;
let lastReport = 0;
/**
 * Answers zero until countPaymentClientsWith puts another function in its place. It is called anew
 * for each figure.
 */
let countPaymentClients = () => 0;

export const memoryRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/health/memory',
    access: 'public',
    // Judges the heap by the same severityOf as the monitor, but only reads: asking for the status
    // collects no garbage and sends no report.
    handle: () => {
      const { heapUsed, heapTotal, rss } = process.memoryUsage();
      return {
        heap_used_mb: wholeMegabytes(heapUsed),
        heap_total_mb: wholeMegabytes(heapTotal),
        rss_mb: wholeMegabytes(rss),
        uptime_hours: uptimeHours(),
        stripe_cache_size: countPaymentClients(),
        connected_clients: connectedClients.size,
        log_buffer_size: serverLogBuffer.length,
        status: { WARNING: 'warning', CRITICAL: 'critical', none: 'healthy' }[severityOf(heapUsed) ?? 'none'],
      };
    },
  },
];

/** For whoever keeps clients of payment providers open: their number is one of the figures. */
export function countPaymentClientsWith(count: () => number): void {
  countPaymentClients = count;
}

/** Checks every minute until the answered function is called. */
export function startMemoryMonitor(): () => void {
  // Without unref the timer alone would keep the process from ending. The first check comes a
  // minute after the start, not at once.
  const timer = setInterval(checkMemory, checkMs).unref();
  return () => clearInterval(timer);
}

/**
 * One round: a baseline line when more than half an hour has passed since the last, and nothing
 * further while the heap is within the warning threshold. Above it come a warning, a garbage
 * collection and, at most once an hour, a report. Severity and figures are measured before the
 * collection and not again after it, so the report tells of the heap that caused the warning.
 */
export function checkMemory(): void {
  const { heapUsed, heapTotal, rss } = process.memoryUsage();
  const [heapMb, rssMb] = [wholeMegabytes(heapUsed), wholeMegabytes(rss)];
  const now = Date.now();
  if (now - lastBaseline > baselineMs) {
    lastBaseline = now;
    plainConsole.log(
      `[Memory] Heap: ${heapMb}/${wholeMegabytes(heapTotal)}MB | RSS: ${rssMb}MB | Stripe cache: ${countPaymentClients()} instances`,
    );
  }
  const severity = severityOf(heapUsed);
  if (!severity) return;
  plainConsole.warn(`[Memory] ⚠️ WARNING: Heap ${heapMb}MB exceeds ${thresholds().WARNING}MB threshold`);
  collectGarbage();
  if (severity === 'CRITICAL') {
    plainConsole.error(`[Memory] 🚨 CRITICAL: Heap ${heapMb}MB — potential memory leak detected`);
  }
  // Both severities share this hour: a WARNING reported at 10:00 also holds back a CRITICAL until
  // after 11:00. The time is set before the report goes out, so one that fails isn't tried again
  // within the hour either.
  if (now - lastReport <= reportMs) return;
  lastReport = now;
  // Not awaited, as the check has nothing left to do; a failure of the store is caught and logged
  // inside.
  void reportMemoryToAdminPanel(heapMb, rssMb, severity);
}

/** All reports of one severity within a day, from whichever installation, count up one row of the maker's store. */
export async function reportMemoryToAdminPanel(heapUsedMB: number, rssMB: number, severity: Severity): Promise<void> {
  if (!hasSupportStore()) return;
  // Made from the severity alone. Figures differ from report to report, and with them in the hash
  // no repeated report would find its row.
  const hash = createHash('sha256').update(`memory_leak_${severity}`).digest('hex');
  const figures = [
    `Heap Used: ${heapUsedMB}MB`,
    `RSS: ${rssMB}MB`,
    `Uptime: ${uptimeHours()} hours`,
    `Stripe Cache: ${countPaymentClients()} instances`,
    `Connected Clients: ${connectedClients.size}`,
    `Log Buffer: ${serverLogBuffer.length} entries`,
  ];
  try {
    await withSupportStore(async (store) => {
      // The update comes first, and only when it touches no row does the insert follow. The 24
      // hours count from the row's creation, not from its last report, so a leak that goes on for
      // days gets a new row each day. The inner query picks the newest match, so that a single row
      // counts up.
      const { rowCount } = await store.query(
        `UPDATE bug_reports SET occurrence_count = occurrence_count + 1, last_occurred_at = now(), description = $2
         WHERE id = (
           SELECT id FROM bug_reports
           WHERE error_hash = $1 AND report_type = 'auto' AND created_at > now() - interval '24 hours'
           ORDER BY created_at DESC LIMIT 1
         )`,
        [hash, repeatedReport(severity, figures)],
      );
      if (rowCount) return;
      await store.query(
        `INSERT INTO bug_reports
           (contact_email, contact_name, subject, description, severity, category, report_type, error_hash, url_path,
            last_occurred_at, app_brand)
         VALUES ('memory-monitor@system', 'Memory Monitor', $1, $2, $3, 'auto_captured', 'auto', $4,
                 '/system/memory-monitor', now(), $5)`,
        [
          `[Auto] Memory ${severity}: ${heapUsedMB}MB heap after ${uptimeHours()}h`,
          firstReport(severity, figures),
          severity === 'CRITICAL' ? 'critical' : 'normal',
          hash,
          branding.app.nameTechnical,
        ],
      );
    });
    plainConsole.log(`[Memory] ${severity} report sent to admin panel`);
  } catch (error) {
    // Ends here, since nobody waits for the report and a rejection would go unhandled.
    plainConsole.error('[Memory] Failed to report to admin panel:', (error as Error).message);
  }
}

/**
 * The text of a new row. It names the thresholds, which the text of a repeated report leaves out.
 */
function firstReport(severity: Severity, figures: string[]): string {
  const { WARNING, CRITICAL } = thresholds();
  return [
    `Memory ${severity} detected on subscriber desktop installation:`,
    '',
    ...figures,
    `Warning Threshold: ${WARNING}MB`,
    `Critical Threshold: ${CRITICAL}MB`,
    '',
    'This may indicate a memory leak requiring investigation.',
  ].join('\n');
}

/**
 * Takes the place of the row's earlier description, so the figures shown are those of the latest
 * report, and the timestamp says when that was.
 */
function repeatedReport(severity: Severity, figures: string[]): string {
  return [
    `Memory ${severity} detected:`,
    '',
    ...figures,
    `Timestamp: ${new Date().toISOString()}`,
    '',
    `This indicates a potential memory leak in a subscriber's desktop installation. ` +
      `The app has been running for ${uptimeHours()} hours.`,
  ].join('\n');
}

/**
 * Node offers gc only when started with --expose-gc. Without it this does nothing, and the check
 * goes on.
 */
function collectGarbage(): void {
  if (!globalThis.gc) return;
  plainConsole.log('[Memory] Running forced GC...');
  globalThis.gc();
  plainConsole.log(`[Memory] After GC: ${wholeMegabytes(process.memoryUsage().heapUsed)}MB`);
}

/**
 * CRITICAL is asked first, because such a heap usually exceeds the lower threshold too. The
 * comparison is strict and unrounded: with thresholds of 1024 and 1536, exactly 1024 MB gives
 * null, 1024.3 MB is a WARNING though the log line shows 1024, and 1537 MB is CRITICAL.
 */
function severityOf(heapUsedBytes: number): Severity | null {
  const heapMb = heapUsedBytes / 1024 / 1024;
  const { WARNING, CRITICAL } = thresholds();
  if (heapMb > CRITICAL) return 'CRITICAL';
  return heapMb > WARNING ? 'WARNING' : null;
}

/**
 * Looked up at each call and not kept here.
 */
function thresholds(): Record<Severity, number> {
  return {
    WARNING: numberSetting('MEMORY_WARNING_MB', 1024),
    CRITICAL: numberSetting('MEMORY_CRITICAL_MB', 1536),
  };
}

function wholeMegabytes(bytes: number): number {
  return Math.round(bytes / 1024 / 1024);
}

/**
 * Hours with one decimal: 360 seconds are a tenth of an hour, so 5400 seconds give 15 tenths,
 * which is 1.5.
 */
function uptimeHours(): number {
  return Math.round(process.uptime() / 360) / 10;
}
