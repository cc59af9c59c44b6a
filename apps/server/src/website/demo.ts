/*
 * Holds the websites of all clubs in memory and fills them with demo content when a world's sites
 * are first built. For each club, the code creates an empty site, adds articles, sponsors and
 * settings, and stores it by `dravoVoucherId`. Other modules reach a site in two ways: one lookup
 * takes a club code and may find nothing, the other takes a club's `dravoVoucherId` and creates a
 * missing site. Both return the stored object itself, so changes to its maps are seen by
 * everybody.
 */
import { Environment } from '@common/environment';
import { websiteLanguage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, SitePage, SponsorList, WebsiteFeature } from '@common/wire/website';
import { areaState } from '../area-state';
import { daysFromToday } from '../demo/tools';
import type { World } from '../world';
import { fillDemoSite } from './demo-site';
import { createHelpSite } from './help';
import { renameTeamInMenu } from './menu-text';
import { createDefaultMenu } from './new-site';

export interface Site {
  /**
   * By `sitesPageId`.
   */
  pages: Map<number, SitePage>;
  /**
   * By `websiteFeatureId`.
   */
  features: Map<number, WebsiteFeature>;
  /** The files of the club’s website, by their name. */
  files: Map<string, string>;
  /** The storage paths of pictures that were deleted from the library, but may still be on a page. */
  deletedPictures: Set<string>;
}

interface DemoArticle {
  title: string;
  description: string;
  daysAgo: number;
  picture?: string;
  paragraphs: string[];
  tag?: string;
  /**
   * Spread last into the page's data, so it can override the defaults, as `isDraft` does for the
   * draft.
   */
  extraData?: Partial<SitePage['data']>;
}

/**
 * Returns new maps on each call, so no two sites share content. The country code only decides the
 * language of the default menu. The other files start as empty but valid JSON, which readers can
 * parse without a special case.
 */
export const createSite = (countryCode = ''): Site => ({
  pages: new Map(),
  // The app loads these files even if the club has no website yet.
  files: new Map([
    ['menu.json', JSON.stringify(createDefaultMenu(websiteLanguage({ countryCode })))],
    ['sponsors.json', '{}'],
    ['site-settings.json', '{}'],
    ['site-images.json', '[]'],
  ]),
  features: new Map(),
  deletedPictures: new Set(),
});

/** The websites of all clubs, by `dravoVoucherId`. */
export const sitesOf = areaState((world) => {
  const sites = new Map<number, Site>();
  for (const { dravoVoucherId, club, countryCode } of world.clubs.values()) {
    const site = createSite(countryCode);
    for (const article of demoArticles[club] ?? []) {
      addArticle(world, dravoVoucherId, site, article);
    }
    const sponsors = demoSponsors[club];
    if (sponsors) {
      site.files.set('sponsors.json', JSON.stringify(sponsors));
    }
    // Only clubs with demo articles get a header image. This replaces the whole settings file, and
    // `fillDemoSite` replaces it again for its own club.
    if (demoArticles[club]) {
      const settings = { defaultHeaderImage: `/media/news/ground-${club}.svg` };
      site.files.set('site-settings.json', JSON.stringify(settings));
    }
    // Comes after the articles, because the featured items look for their pages, and after the
    // settings, which would otherwise overwrite the fuller ones.
    if (club === 'saltmarsh') {
      fillDemoSite(world, site);
    }
    sites.set(dravoVoucherId, site);
  }
  // This site belongs to no club in the loop, so it is added under its own id.
  sites.set(Environment.brivelDravoVoucherId, createHelpSite(world));
  // Registered here, so it runs only for worlds whose sites have been built. It looks up the site
  // at the time of the renaming, and so changes the menu as it is then, including later edits.
  world.teamRenamedListeners.push((club, team) => {
    const { files } = siteFor(world, club) ?? {};
    const menu = files?.get('menu.json');
    if (menu) {
      files?.set('menu.json', renameTeamInMenu(menu, team));
    }
  });
  return sites;
});

/** Finds a website by the club’s code. */
export function siteFor(world: World, club: string): Site | undefined {
  const sites = sitesOf(world);
  // Clubs with members take precedence. An unknown code leads to the id 0, and the result is
  // undefined unless a site is stored under 0. Unlike `siteOf`, this never adds a site.
  const { dravoVoucherId } = world.clubs.get(club) ?? world.clubsWithoutMembers.get(club) ?? {};
  return sites.get(dravoVoucherId ?? 0);
}

function addArticle(world: World, dravoVoucherId: number, site: Site, article: DemoArticle): void {
  const { title, description, picture, daysAgo, tag = 'News', paragraphs, extraData } = article;
  const sitesPageId = world.nextId('sitesPage');
  // “Lost: one boot, left, size 43” becomes `lost-one-boot-left-size-43`. Each run of other
  // characters turns into a single hyphen, so removing one at either end is enough. An apostrophe
  // also becomes a hyphen.
  const url = title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  const createdAt = daysFromToday(-daysAgo, 9, 30);
  site.pages.set(sitesPageId, {
    sitesPageId,
    dravoVoucherId,
    uuid: `demo-${sitesPageId}`,
    url,
    pageName: title,
    title,
    description,
    template: 'News article',
    bannerImageUrl: picture ? `/media/news/${picture}.svg` : '',
    editedTimestamp: createdAt,
    lastPublishedTimestamp: createdAt + MINUTE_MS,
    deleted: -1,
    contactLabelIds: [],
    data: {
      srcUrl: url,
      createdTimestamp: createdAt,
      tags: [{ type: 'label', tagTitle: tag, tagDataId: null, tagsChecked: true }],
      ...extraData,
    },
  });
  // The name has to match `srcUrl` above, plus `.json`. Two articles of a club with the same title
  // would share this file, and the later one would win.
  site.files.set(`${url}.json`, JSON.stringify(createArticleLayout(paragraphs)));
}

/**
 * Makes one text block of each paragraph. The texts are used as HTML and may contain tags.
 */
const createArticleLayout = (paragraphs: string[]): PageLayout => ({
  layout: 'News',
  authorId: '',
  subPages: [
    {
      id: 'text',
      menuText: '',
      blocks: paragraphs.map((text, index) => ({
        id: `text-${index}`,
        type: 'TEXT',
        blockData: `<p>${text}</p>`,
      })),
    },
  ],
});

/**
 * By club code. Having an entry here also gives the club its default header image. Titles
 * determine the URLs, and `addFeaturedItems` refers to two of them.
 */
const demoArticles: Record<string, DemoArticle[]> = {
  saltmarsh: [
    {
      title: 'New floodlights go on this Friday',
      description:
        'Three years of raffles, one very patient electrician. Come and count down with us at dusk.',
      daysAgo: 1,
      picture: 'ground-saltmarsh',
      paragraphs: [
        'Three years of raffles, two sponsored swims and one very patient electrician: on Friday the main pitch has light.',
        'The committee switches them on <strong>at dusk</strong>. The tea hut is open, and the Under 12 Otters play the first minutes under them.',
        'Please leave the car park at the gate free for the club’s minibus.',
      ],
    },
    {
      title: 'Two new coaches for the juniors',
      description: 'Both played here as children, and both say they were worse than anybody now.',
      daysAgo: 5,
      picture: 'pitch',
      paragraphs: [
        'Both played here as children, and both say they were worse than anybody now.',
        'They start on Tuesday with the Under 14 Herons.',
      ],
    },
    {
      title: 'The cup is back from the engraver, with the right name on it',
      description: 'It took only two tries.',
      daysAgo: 12,
      picture: 'trophy',
      paragraphs: ['It took only two tries. You can see it behind the bar, beside the wrong one.'],
    },
    {
      title: 'Lost: one boot, left, size 43',
      description: 'Its owner would like it back before Saturday.',
      daysAgo: 16,
      picture: 'boots',
      paragraphs: ['Its owner would like it back before Saturday. The right one is lonely.'],
    },
    {
      title: 'Summer barbecue: who brings what',
      description: 'We have enough salad already. Really.',
      daysAgo: 23,
      picture: 'barbecue',
      paragraphs: ['We have enough salad already. Really. What we need is charcoal and chairs.'],
    },
    {
      title: 'A draft about the new changing rooms',
      description: '',
      daysAgo: 2,
      paragraphs: ['Not ready yet.'],
      extraData: { isDraft: true },
    },
  ],
  tern: [
    {
      title:
        'The association’s hall has a new floor, and for the first time since 1974 the ball bounces everywhere',
      description: 'Training is back at Tern Point from Monday.',
      daysAgo: 3,
      picture: 'court',
      paragraphs: ['Training is back at Tern Point from Monday. Please bring clean shoes.'],
    },
  ],
};

const sponsorLogoUrl = (name: string) => `/media/news/sponsor-${name}.svg`;
const demoSponsors: Record<string, SponsorList> = {
  saltmarsh: {
    headline: [
      {
        uuid: 'demo-bakery',
        sponsorType: 'Headline',
        sponsorName: 'Marsh Lane Bakery',
        sponsorImage: sponsorLogoUrl('bakery'),
        targetPage: 'https://bakery.example/',
        externalDestination: true,
      },
      {
        uuid: 'demo-cycles',
        sponsorType: 'Headline',
        sponsorName: 'Heron Cycles',
        sponsorImage: sponsorLogoUrl('cycles'),
        targetPage: 'https://cycles.example/',
        externalDestination: true,
      },
    ],
    secondary: [
      {
        uuid: 'demo-boats',
        sponsorType: 'Secondary',
        sponsorName: 'Creek Boatyard',
        sponsorImage: sponsorLogoUrl('boats'),
      },
    ],
    editedTimestamp: daysFromToday(-40),
  },
};

/**
 * Use this when the site has to exist, for example to write to it.
 */
export function siteOf(world: World, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Site {
  const sites = sitesOf(world);
  const existingSite = sites.get(dravoVoucherId);
  if (existingSite) return existingSite;

  // May find no club. The new site then gets the menu for an empty country code.
  const club = [...world.clubs.values()].find((record) => record.dravoVoucherId === dravoVoucherId);
  const site = createSite(club?.countryCode);
  // Stored before it is returned, so that the next call finds the same site with the caller's
  // changes.
  sites.set(dravoVoucherId, site);
  return site;
}
