/*
 * Defines the tables behind scheduled tasks: one row for each recurring task, and one for each
 * time it was completed or skipped. The next due day is stored with the task, while the
 * completions form its history. Both tables carry the company, so either can be read and cleared
 * by company.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Deleting a task deletes its history, but deleting a user only empties created_by and
 * completed_by, so tasks and completions outlive the people behind them. The meaning of
 * schedule_day depends on schedule_type: 0 is Sunday in a weekly schedule, whereas days of the
 * month begin at 1. The index on task_id and completed_at serves one task's history in order of
 * time.
 */
export const taskSchema: SchemaSection = {
  name: 'Reminders of recurring work',
  run: `
    CREATE TABLE IF NOT EXISTS scheduled_tasks (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      task_type TEXT NOT NULL,
      task_name TEXT NOT NULL,
      description TEXT,
      schedule_type TEXT NOT NULL,
      schedule_day INTEGER NOT NULL DEFAULT 1, -- of the week from 0, Sunday, or of the month from 1
      notify_days_before INTEGER NOT NULL DEFAULT 0,
      auto_navigate BOOLEAN NOT NULL DEFAULT TRUE,
      quick_action_enabled BOOLEAN NOT NULL DEFAULT TRUE,
      is_active BOOLEAN NOT NULL DEFAULT TRUE,
      next_due_at TIMESTAMPTZ, -- the beginning of the day
      last_completed_at TIMESTAMPTZ,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS scheduled_tasks_by_company ON scheduled_tasks (company_id);
    CREATE INDEX IF NOT EXISTS scheduled_tasks_by_user ON scheduled_tasks (created_by);

    CREATE TABLE IF NOT EXISTS task_completions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      task_id INTEGER NOT NULL REFERENCES scheduled_tasks ON DELETE CASCADE,
      completed_by INTEGER REFERENCES users ON DELETE SET NULL,
      completion_type TEXT NOT NULL, -- 'manual' or 'skipped'
      notes TEXT,
      completed_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS task_completions_by_company ON task_completions (company_id);
    CREATE INDEX IF NOT EXISTS task_completions_by_task ON task_completions (task_id, completed_at);
    CREATE INDEX IF NOT EXISTS task_completions_by_user ON task_completions (completed_by);`,
};
