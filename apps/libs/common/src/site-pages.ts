import type { SitePage } from './wire/website';

/** Whether visitors may read a page. The report of an event is for its team until somebody says otherwise. */
export const isPublicPage = ({ data, deleted = -1 }: Pick<SitePage, 'data' | 'deleted'>): boolean =>
  deleted < 1 &&
  !data.isDraft &&
  (data.visible ?? (data.eventFixtureId ? 'teamOnly' : 'public')) === 'public';
