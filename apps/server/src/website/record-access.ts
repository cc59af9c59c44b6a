import { canReadPage } from '@common/site-pages';
import { defineRecordAccess } from '../record-access';
import { siteOf } from './demo';
import { canWriteReportAt, readerOf } from './rights';

/**
 * Finds the page that a request names, if the person may read it. People who have written in a report can still read it
 * after it was deleted.
 */
export const page = defineRecordAccess(
  'page',
  ({ world, clubRecord }, id) => siteOf(world, clubRecord).pages.get(id),
  (session, found) => canReadPage(found, readerOf(session)) || canWriteReportAt(session, found.url),
);

export const feature = defineRecordAccess(
  'feature',
  ({ world, clubRecord }, id) => siteOf(world, clubRecord).features.get(id),
  () => true,
  {
    decide: [
      (session) => readerOf(session).canEditWebsite,
      'Only the club’s webmasters can choose what’s featured',
    ],
  },
);
