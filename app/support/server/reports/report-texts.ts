// Strangers write what stands in a report: each text is cut to what its column holds.

export type TextFields = Record<string, unknown>;

const longest = {
  contact_email: 255,
  contact_name: 255,
  subject: 500,
  description: 20_000,
  severity: 50,
  category: 100,
  app_version: 50,
  os_info: 255,
  steps_to_reproduce: 20_000,
  expected_behavior: 20_000,
  actual_behavior: 20_000,
  status: 50,
  admin_notes: 20_000,
  console_logs: 100_000,
  stack_trace: 20_000,
  url_path: 500,
  user_agent: 500,
};

/** Whatever is no text counts as none. The database knows no character 0. */
export function textOf(value: unknown, column: keyof typeof longest): string {
  return typeof value === 'string' ? value.replaceAll('\0', '').trim().slice(0, longest[column]) : '';
}
