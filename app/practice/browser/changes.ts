// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';

export const [hoursChanged, onHoursChanged] = announcement();
export const [messagesChanged, onMessagesChanged] = announcement();
export const [notesChanged, onNotesChanged] = announcement();
export const [tasksChanged, onTasksChanged] = announcement();
export const [templatesChanged, onTemplatesChanged] = announcement();
