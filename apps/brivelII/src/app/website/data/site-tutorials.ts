/*
 * Defines the steps of each tutorial in the website editor as plain data, looked up by the name of
 * the view. Titles and descriptions are dotted keys, not finished text. `SITE_SETTINGS` is the one
 * entry the type requires, so it can serve as the fallback, while a lookup of another view may
 * give undefined. Views for mobile reuse the same object as their counterpart, so a changed step
 * shows up in both.
 */
import type { SiteTutorial, SiteTutorialView } from '@app/shared/data/site-tutorial';

/**
 * Used for `DIY_PAGE` and `DIY_PAGE_MOBILE`. Neither has an entry in `seenActions` of the tour
 * service, so `offerTutorial` returns early for them and this tutorial opens only on request.
 */
const diyPageTutorial: SiteTutorial = {
  title: 'siteTutorial.diyPage.title',
  steps: [
    { svg: 'site-pages.svg', description: 'siteTutorial.diyPage.write', calloutPOS: 'center' },
    { svg: 'site-pages.svg', description: 'siteTutorial.diyPage.add', calloutPOS: 'center' },
    { svg: 'site-publish.svg', description: 'siteTutorial.diyPage.done', calloutPOS: 'right' },
  ],
};

/**
 * Both views for teams share this object and also the same name in `seenActions`, so having seen
 * it in one view counts for the other. The first step leaves out `calloutPOS`, which is optional.
 */
const teamsTutorial: SiteTutorial = {
  title: 'siteTutorial.teams.title',
  steps: [
    { svg: 'site-pages.svg', description: 'siteTutorial.teams.choose' },
    { svg: 'site-pages.svg', description: 'siteTutorial.teams.pages', calloutPOS: 'center' },
    { svg: 'site-publish.svg', description: 'siteTutorial.teams.publish', calloutPOS: 'right' },
  ],
};

/**
 * `FEATURED_REEL` is offered automatically, but `FEATURED_REEL_MOBILE` has no name in
 * `seenActions` and opens only on request.
 */
const featuresTutorial: SiteTutorial = {
  title: 'siteTutorial.reel.title',
  steps: [
    { svg: 'site-pages.svg', description: 'siteTutorial.reel.requests', calloutPOS: 'center' },
    { svg: 'site-pages.svg', description: 'siteTutorial.reel.default', calloutPOS: 'center' },
    { svg: 'site-publish.svg', description: 'siteTutorial.reel.update', calloutPOS: 'right' },
  ],
};

/** The tutorials by page. All other pages use the tutorial for the website's settings. */
export const siteTutorials: { SITE_SETTINGS: SiteTutorial } & Partial<
  Record<SiteTutorialView, SiteTutorial>
> = {
  SITE_SETTINGS: {
    title: 'siteTutorial.settings.title',
    steps: [
      { svg: 'site-pages.svg', description: 'siteTutorial.settings.pages', calloutPOS: 'center' },
      { svg: 'site-colours.svg', description: 'siteTutorial.settings.colours', calloutPOS: 'center' },
      { svg: 'site-publish.svg', description: 'siteTutorial.settings.publish', calloutPOS: 'right' },
    ],
  },
  HEADER_FOOTER: {
    title: 'siteTutorial.headerFooter.title',
    steps: [
      { svg: 'site-pages.svg', description: 'siteTutorial.headerFooter.header', calloutPOS: 'center' },
      { svg: 'site-sponsors.svg', description: 'siteTutorial.headerFooter.footer', calloutPOS: 'center' },
    ],
  },
  PAGE_BUILDER: {
    title: 'siteTutorial.builder.title',
    steps: [
      { svg: 'site-pages.svg', description: 'siteTutorial.builder.menu' },
      { svg: 'site-pages.svg', description: 'siteTutorial.builder.pages', calloutPOS: 'center' },
      { svg: 'site-publish.svg', description: 'siteTutorial.builder.publish', calloutPOS: 'right' },
    ],
  },
  TEAMS_SETTINGS: teamsTutorial,
  TEAMS_SETTINGS_MOBILE: teamsTutorial,
  DIY_PAGE: diyPageTutorial,
  DIY_PAGE_MOBILE: diyPageTutorial,
  FEATURED_REEL: featuresTutorial,
  FEATURED_REEL_MOBILE: featuresTutorial,
  ADD_SPONSORS: {
    title: 'siteTutorial.sponsors.title',
    steps: [
      { svg: 'site-sponsors.svg', description: 'siteTutorial.sponsors.groups', calloutPOS: 'center' },
      { svg: 'site-sponsors.svg', description: 'siteTutorial.sponsors.add', calloutPOS: 'right' },
      { svg: 'site-publish.svg', description: 'siteTutorial.sponsors.where', calloutPOS: 'center' },
    ],
  },
};
