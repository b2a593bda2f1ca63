// The problem reports that are still open, as one text for an assistant that looks into them.
import type { StoredReport } from './reports.ts';

/**
 * Anything but resolved and closed counts as open, so awaiting_info passes, and so does a status
 * that reportStatuses doesn't list. The filtering belongs before analysisRequest, which calls
 * whatever it is given unresolved without looking at the status.
 */
export function isUnresolved({ status }: Pick<StoredReport, 'status'>): boolean {
  return status !== 'resolved' && status !== 'closed';
}

/** Markdown. `formatTime` writes when a report came. */
export function analysisRequest(reports: readonly StoredReport[], formatTime: (moment: string) => string): string {
  // Each element is one line of the text. Without reports the spread adds no element: the count
  // reads 0, and two blank lines stand between the heading and the instructions.
  return [
    '# Bug Reports Analysis Request',
    '',
    `I have ${reports.length} unresolved bug reports from my Velmora application.`,
    'Please analyze each bug and suggest fixes.',
    '',
    '## Unresolved Bug Reports:',
    '',
    ...(reports.length > 0 ? [reports.map((report) => describe(report, formatTime)).join('\n---\n')] : []),
    '',
    '## Instructions:',
    '1. Analyze each bug report',
    '2. Identify the root cause',
    '3. Suggest specific code fixes (reference file names if possible)',
    '4. Prioritize which bugs to fix first',
    '5. Identify any patterns or related issues',
    '',
    'Please provide your analysis in planning mode.',
  ].join('\n');
}

function describe(report: StoredReport, formatTime: (moment: string) => string): string {
  // A part that is null or empty becomes an empty string, which the join below still turns into a
  // blank line. The line break as separator is for the stack trace above all: its fence must begin
  // a line to be read as code.
  const part = (label: string, text: string | null, separator = ' ') =>
    text ? `**${label}:**${separator}${text}` : '';
  return [
    '',
    `### Bug #${report.id}: ${report.subject}`,
    `- **Status:** ${report.status}`,
    `- **Severity:** ${report.severity}`,
    `- **Category:** ${report.category}`,
    `- **Report Type:** ${report.report_type || 'manual'}`,
    `- **Occurrences:** ${report.occurrence_count || 1}`,
    `- **Reported:** ${formatTime(report.created_at)}`,
    '',
    '**Description:**',
    report.description,
    '',
    part('Steps to Reproduce', report.steps_to_reproduce, '\n'),
    part('Expected', report.expected_behavior),
    part('Actual', report.actual_behavior),
    part('Stack Trace', report.stack_trace && `\`\`\`\n${report.stack_trace}\n\`\`\``, '\n'),
    part('URL', report.url_path),
    part('Admin Notes', report.admin_notes),
  ].join('\n');
}
