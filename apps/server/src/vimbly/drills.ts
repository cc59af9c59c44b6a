/*
 * Answers three requests with one fixed drill, whatever id they ask for. Each handler copies the
 * id from the request into its reply next to the constants below, and keeps nothing between calls,
 * so the order of calls doesn't matter.
 */
import { FOOTBALL } from '@common/sports';
import { refuseUnless, type Paths } from '../handlers';

const DRILL_FILE = {
  rating: 4,
  sportName: 'Football',
  baseDir: '/media/films',
  fileName: 'match',
  fileType: 'VMP4',
};
const DRILL_TEXTS = {
  practiceTitle: 'Passing in threes',
  description: 'Three players keep the ball moving around two cones.',
  coachingPoints: 'First touch away from pressure. Pass with the inside of the foot.',
  categoryName: 'Passing',
};

/** Stands in for external services: a library of drills, and a website with coaching videos. */
export const drillPaths: Paths = {
  'GET /drills/FindDrill.do': ({ query }) => {
    // A missing or empty `opc` gives an empty list rather than an error, while any other code,
    // such as "x7", gives a list with one drill that carries "x7" as its `oldPracticeCode`.
    const oldPracticeCode = query.get('opc');
    return oldPracticeCode ? [{ ...DRILL_TEXTS, ...DRILL_FILE, oldPracticeCode, customPracticeId: 1 }] : [];
  },
  'GET /drills/JSON/Session.do': ({ query }) => {
    // The same texts go out under other field names here, so a change to `DRILL_TEXTS` shows in
    // all three replies.
    const { practiceTitle: publicTitle, description: shortStory, coachingPoints: longStory } = DRILL_TEXTS;
    return {
      publicTitle,
      shortStory,
      longStory,
      rating: 4,
      sportCodeId: FOOTBALL,
      sessionEntityId: query.get('seId'),
    };
  },
  'POST /outside/coaching/api/asset/published': ({ fields }) => {
    refuseUnless(fields['assetId'], 'Choose a video first');
    return {
      asset: {
        id: fields['assetId'],
        title: DRILL_TEXTS.practiceTitle,
        description: DRILL_TEXTS.description,
      },
    };
  },
};
