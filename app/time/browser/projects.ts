// The projects on which somebody may work now.
import { request } from '../../frame/browser/request.ts';
import type { Project } from '../common/time-entries.ts';

export async function readActiveProjects(): Promise<Project[]> {
  const projects = await request<Project[]>('GET', '/api/projects?status=active');
  // Filters the answer once more: a project without a status stays in the list, one with any
  // status other than 'active' drops out.
  return projects.filter(({ status }) => !status || status === 'active');
}

export const projectLabel = ({ name, code }: Pick<Project, 'name' | 'code'>): string =>
  code ? `${name} (${code})` : name;
