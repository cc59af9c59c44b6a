/*
 * Looks up pages and features by id in the website of the given club, and pairs each lookup with a
 * rule for who may read the result.
 */
import { mayRead } from '@common/site-pages';
import { door } from '../doors';
import { siteOf } from './pages';
import { readerOf, reports } from './rights';

/** Whoever writes a report finds it also when somebody has deleted it. */
export const page = door(
  'page',
  ({ world, clubRecord }, id) => siteOf(world, clubRecord).pages.get(id),
  (session, found) => mayRead(found, readerOf(session)) || reports(session, found.url),
);

/**
 * Reading has no condition beyond the feature being found, while `decide` requires the right to
 * edit the website.
 */
export const feature = door(
  'feature',
  ({ world, clubRecord }, id) => siteOf(world, clubRecord).features.get(id),
  () => true,
  {
    decide: [
      (session) => readerOf(session).editsWebsite,
      'Only the club’s webmasters decide what is featured',
    ],
  },
);
