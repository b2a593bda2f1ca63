import { announcement } from '../../frame/browser/announcement.ts';

/** After a job, its costs or its billing have changed, or the cost codes. */
export const [jobsChanged, onJobsChanged] = announcement();
