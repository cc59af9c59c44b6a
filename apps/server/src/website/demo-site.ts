/*
 * Fills one demo website with pages, a menu, featured items, pictures and settings, all written
 * into the `Site` that the caller passes in. Pages and features go into its maps, while layouts,
 * menu, redirects, settings and the picture library become JSON texts in `site.files`. The pages
 * have to be added first, because the match settings of the home page and the pictures of the
 * featured items are looked up in `site.pages`. Some featured items also point to news articles,
 * which the caller must have added before.
 */
import { websiteLookKey } from '@common/site-pages';
import { HOUR_MS } from '@common/time';
import type {
  ContentBlock,
  MenuItem,
  PageLayout,
  SiteImage,
  SiteMenu,
  SitePageData,
  SiteSettings,
} from '@common/wire/website';
import { scenePath } from '../demo/scenes';
import { daysFromToday } from '../demo/tools';
import { calendarOf } from '../events/state';
import type { Team, World } from '../world';
import type { Site } from './demo';

/**
 * Calculated once, when the module loads. Pages, features and menu share this time, and it doesn't
 * move on while the server keeps running.
 */
const editedAt = daysFromToday(-30, 18);
/**
 * One hour after the edit, so the demo content has no edits newer than its publication.
 */
const publishedAt = editedAt + HOUR_MS;

interface DemoPage {
  url: string;
  name: string;
  template: string;
  description: string;
  /**
   * Settings that depend on the template, such as `teamIds` for the calendar. `addPage` copies
   * them.
   */
  data?: SitePageData;
  picture?: string;
  /**
   * One entry for each part of the page: first its menu text, which may be empty, then its blocks
   * as pairs of type and data. A page without parts gets no layout file and no `srcUrl`.
   */
  parts?: [menuText: string, ...blocks: [ContentBlock['type'], unknown][]][];
}

/**
 * The text is put into the HTML as it is, so it may contain tags such as `<strong>`, and special
 * characters have to be escaped by whoever writes it.
 */
const paragraph = (text: string): [ContentBlock['type'], unknown] => ['TEXT', `<p>${text}</p>`];
const heading = (text: string): [ContentBlock['type'], unknown] => ['HEADER', text];
const question = (displayName: string, messageText: string): [ContentBlock['type'], unknown] => [
  'FAQs',
  { displayName, intentId: '', messageText },
];

/** Fills the website of a demo club with pages. */
export function fillDemoSite(world: World, site: Site): void {
  const club = world.clubs.get('saltmarsh');
  // In a world without this club, the site stays as the caller made it.
  if (!club) return;

  const allTeams = world.teamsOf('saltmarsh');
  // The two kinds are needed apart: sections become the groups of the home page's match list, and
  // teams become their members, menu entries and calendar ids.
  const teams = allTeams.filter(({ kind }) => kind === 'team');
  const sections = allTeams.filter(({ kind }) => kind === 'section');
  const teamIds = teams.map(({ teamId }) => teamId);
  // Takes the first key of the venue map, which is the venue that was inserted first. Without
  // venues it is undefined, and the pages get an empty list of locations.
  const [homeVenueId] = calendarOf(world, 'saltmarsh').venues.keys();
  const venueIds = homeVenueId ? [homeVenueId] : [];
  const registrationUrl = `${world.origin}/club/register/saltmarsh`;
  for (const page of createDemoPages(teamIds, venueIds, registrationUrl)) {
    addPage(world, site, club.dravoVoucherId, page);
  }

  // Found by its template, not by its id, because `addPage` gives out the ids and returns nothing.
  const homePage = [...site.pages.values()].find(({ template }) => template === 'home');
  if (homePage) {
    // Changes the stored page directly. Each section lists the teams whose `parentId` is its own
    // `teamId`, so a team without a parent among the sections doesn't appear here, though it is
    // still in the menu.
    homePage.data.fixturesResults = {
      show: true,
      calendarUrl: 'matches',
      sections: sections.map((section) => ({
        sectionContactLabelId: section.teamId,
        teamContactLabelIds: teams
          .filter(({ parentId }) => parentId === section.teamId)
          .map(({ teamId }) => teamId),
      })),
    };
  }
  // Needs the pages and the news articles in `site.pages`, because each item borrows the banner
  // picture of the page it links to.
  addFeaturedItems(world, site, club.dravoVoucherId);
  const menu = { ...createDemoMenu(teams), publishedLook: websiteLookKey(club) };
  site.files.set('menu.json', JSON.stringify(menu));
  // The same redirect is in `demoSettings.redirectMap` in another form, with the target `matches`
  // instead of `/matches`. Change both together.
  const redirect = { from: '/fixtures.php', to: '/matches', status: 301 };
  site.files.set('redirects.json', JSON.stringify({ saltmarsh: [redirect] }));
  // Replaces the settings that `sitesOf` has stored for a club with demo articles, so the default
  // header image has to be repeated in `demoSettings`.
  site.files.set('site-settings.json', JSON.stringify(demoSettings));
  site.files.set('site-images.json', JSON.stringify(createDemoImages()));
}

function addPage(world: World, site: Site, dravoVoucherId: number, page: DemoPage): void {
  const sitesPageId = world.nextId('sitesPage');
  // A copy, so that adding `srcUrl` below doesn't change the page description that was passed in.
  // Without `data`, this is an empty object.
  const data: SitePageData = { ...page.data };
  if (page.parts) {
    // The name without its ending: the page `about` gets `about_template_1`, and its layout is in
    // the file `about_template_1.json`. Readers such as `readArticleVersion` add `.json`
    // themselves.
    data.srcUrl = `${page.url}_template_1`;
    site.files.set(`${data.srcUrl}.json`, JSON.stringify(createLayout(page.parts)));
  }
  // The key has to equal the `sitesPageId` inside the page, because pages are looked up by it. A
  // `deleted` value of -1 means that the page isn't deleted: `tellAuthorLater` treats values below
  // 1 as live.
  site.pages.set(sitesPageId, {
    sitesPageId,
    dravoVoucherId,
    uuid: `demo-${sitesPageId}`,
    url: page.url,
    pageName: page.name,
    title: page.name,
    description: page.description,
    template: page.template,
    bannerImageUrl: page.picture ?? '',
    editedTimestamp: editedAt,
    lastPublishedTimestamp: publishedAt,
    deleted: -1,
    data,
  });
}

/**
 * The URLs are also written out in the menu, the settings and the featured items. If you rename
 * one here, those links have to follow.
 */
function createDemoPages(teamIds: number[], locations: number[], registration: string): DemoPage[] {
  return [
    {
      url: '/',
      name: 'Home',
      template: 'home',
      description:
        'Football by the estuary since 1911: eight teams, one tea hut, and room for everybody who likes a muddy boot.',
      data: {
        showSponsors: false,
        showNews: true,
        infoText:
          '<p><strong>How to join</strong></p><ol><li><span><b>Come to training</b> Juniors from Tuesday to Thursday at 6 pm, men on Tuesday and Wednesday at 7 pm, women on Thursday and Friday at 7 pm.</span></li><li><span><b>Play three times for free</b> Bring boots and something to drink. We have the balls, and bibs in all sizes.</span></li><li><span><b>Stay</b> Register in two minutes: juniors pay £9 a month, adults £14. Ask us if that is difficult.</span></li></ol>',
        showInfoText: true,
        showContactUs: true,
        showFindUs: true,
        showTwitter: false,
        locations,
        twitterHandle: '',
      },
    },
    {
      url: 'about',
      name: 'About the club',
      template: 'Information',
      description: 'How eleven oyster men without a ball became a club of eight teams.',
      picture: scenePath('match', 1, 'saltmarsh'),
      parts: [
        [
          'Our story',
          heading('It began without a ball'),
          paragraph(
            'In 1911 eleven oyster men challenged the lifeboat crew, and found out at kick-off that <strong>nobody had brought a ball</strong>. They played with a buoy, lost, and founded the club the same evening.',
          ),
          paragraph('Today we have eight teams, and a cupboard full of balls.'),
        ],
        [
          'The ground',
          heading('The Flats'),
          paragraph('The pitch floods twice a year. Swans have the right of way.'),
          [
            'LINKS',
            [
              { anchorText: 'How to find us', page: 'contact', externalDestination: false, style: 'Solid' },
              {
                anchorText: 'Tide tables',
                page: 'https://tides.example/',
                externalDestination: true,
                style: 'Bordered',
              },
            ],
          ],
        ],
      ],
    },
    {
      url: 'joining',
      name: 'Joining us',
      template: 'Information',
      description: 'All you need is boots. Come to a training session and see if you like us.',
      picture: scenePath('training', 2, 'saltmarsh'),
      parts: [
        [
          '',
          heading('Come as you are'),
          paragraph('Three sessions are free. After that we would like to know your name.'),
          [
            'LINKS',
            [{ anchorText: 'Register', page: registration, externalDestination: true, style: 'Solid' }],
          ],
          [
            'TABLE',
            {
              cols: [6, 6],
              data: [
                ['Who', 'When'],
                ['Juniors', 'Tuesday to Thursday, 6 pm'],
                ['Men', 'Tuesday and Wednesday, 7 pm'],
                ['Women', 'Thursday and Friday, 7 pm'],
              ],
              hasHead: true,
              style: 'brand',
              colours: { primary: '#7b1e3e', contrast: '#ffffff' },
            },
          ],
          question(
            'Do I need my own boots?',
            'Yes. The box in the hall has old ones, in all sizes but yours.',
          ),
          question('What if I’ve never played?', 'Half of us hadn’t, and it still shows.'),
        ],
      ],
    },
    {
      url: 'matches',
      name: 'Matches',
      template: 'Calendar',
      description: 'Every match of every team.',
      data: { fixtures: true, training: false, socials: true, teamIds },
    },
    {
      url: 'news',
      name: 'Club news',
      template: 'News index',
      description: 'What’s been happening, and what we’ve lost and found.',
      data: { newsSectionIds: [], incTeamsNewsSection: true, incMatchReports: true },
    },
    {
      url: 'contact',
      name: 'Contact',
      template: 'Contact',
      description: 'Where we play and who to contact.',
      data: { locations, phoneNumber: '01632 960 114' },
    },
  ];
}

/**
 * Turns the short notation of the demo pages into the layout that is stored as a file.
 */
function createLayout(parts: NonNullable<DemoPage['parts']>): PageLayout {
  return {
    layout: 'Information',
    authorId: '',
    club: 'saltmarsh',
    subPages: parts.map(([menuText, ...blocks], partIndex) => ({
      id: `part-${partIndex}`,
      menuText,
      blocks: blocks.map(([type, blockData], blockIndex) => {
        // Built from the two positions, so it is unique within a page but not across pages. The
        // second block of the first part is `block-0-1`.
        const id = `block-${partIndex}-${blockIndex}`;
        // The cast is needed because the pairs hold their data as `unknown`. The compiler
        // therefore doesn't notice when the data doesn't fit the block type.
        return { id, type, blockData } as ContentBlock;
      }),
    })),
  };
}

/** Adds the permanent features of the home page. */
function addFeaturedItems(world: World, site: Site, dravoVoucherId: number): void {
  // Title, text and page URL. The last two URLs are made by `addArticle` from article titles:
  // “Summer barbecue: who brings what” becomes `summer-barbecue-who-brings-what`. If such a title
  // changes, the URL here has to change too.
  const items = [
    ['Three sessions are free', 'All you need is boots. Come and see if you like us.', 'joining'],
    ['Summer barbecue', 'We have enough salad already. Really.', 'summer-barbecue-who-brings-what'],
    ['Lost: one boot, left, size 43', 'The right one is lonely.', 'lost-one-boot-left-size-43'],
  ] as const;
  // The position in the list becomes the display order, starting at 0.
  for (const [defaultOrderIndex, [title, subtext, pageUrl]] of items.entries()) {
    const websiteFeatureId = world.nextId('websiteFeature');
    const userAccountId = world.personNamed('Gwenllian Prys-Abercrombie').userAccountId;
    // If no page has this URL, the item is still added, but with an empty picture address.
    const page = [...site.pages.values()].find(({ url }) => url === pageUrl);
    site.features.set(websiteFeatureId, {
      websiteFeatureId,
      dravoVoucherId,
      userAccountId,
      managerId: userAccountId,
      title,
      subtext,
      message: '',
      contentType: 'article',
      pageUrl,
      imageUrl: page?.bannerImageUrl ?? '',
      requested: editedAt,
      activated: editedAt,
      denied: -1,
      expiry: -1,
      defaultOrderIndex,
    });
  }
}

/**
 * Shared by all calls of `createMenuItem`, and set back by `createDemoMenu`, so that building the
 * menu again with the same teams gives the same ids.
 */
let linkCount = 0;
/**
 * Derives two flags from the target: only the link to `/` can't be deleted, and a target that
 * starts with `http` counts as external. So `matches` is internal and can be deleted.
 */
function createMenuItem(anchorText: string, page: string, subMenuItems?: MenuItem[]): MenuItem {
  const uuid = `demo-link-${linkCount}`;
  linkCount++;
  const item: MenuItem = {
    uuid,
    anchorText,
    editAnchor: true,
    showIcon: false,
    iconUrl: '',
    canDelete: page !== '/',
    page,
    pageData: null,
    externalDestination: page.startsWith('http'),
    orderIndex: 0,
    lastEditedTimestamp: editedAt,
  };
  // Entries without a submenu don't get the property at all, not even an empty list.
  if (subMenuItems) {
    item.subMenuItems = withOrderIndexes(subMenuItems);
  }
  return item;
}
/**
 * Numbers the entries by their position, replacing the 0 from `createMenuItem`. It returns copies,
 * so use the result and not the list that was passed in.
 */
const withOrderIndexes = (items: MenuItem[]): MenuItem[] =>
  items.map((item, orderIndex) => ({ ...item, orderIndex }));

function createDemoMenu(teams: readonly Team[]): SiteMenu {
  // Ids follow the order of the calls, and arguments are evaluated first. The join link takes
  // `demo-link-0`, “Home” gets 1, the two entries below “The club” get 2 and 3, and “The club”
  // itself gets 4.
  linkCount = 0;
  // A pattern for the join links in header and footer. Each overrides the `uuid`, since two
  // entries with the same id couldn't be told apart. Both copies share the same empty
  // `subMenuItems` array.
  const join = {
    ...createMenuItem('Join us', 'joining'),
    editAnchor: false,
    canDelete: false,
    subMenuItems: [],
  };
  return {
    mainMenu: withOrderIndexes([
      createMenuItem('Home', '/'),
      createMenuItem('The club', '', [
        createMenuItem('About the club', 'about'),
        createMenuItem('Joining us', 'joining'),
      ]),
      createMenuItem(
        'Teams',
        '',
        teams.map(({ name, teamId }) => ({
          ...createMenuItem(name, `teams/team/${teamId}`),
          // With this id, the menu entry leads to the same team in the next season.
          pageData: { contactLabelId: teamId },
        })),
      ),
      createMenuItem('Matches', 'matches'),
      createMenuItem('News', 'news'),
      createMenuItem('Contact', 'contact'),
    ]),
    header: {
      lastEditedTimestamp: editedAt,
      menuLinks: withOrderIndexes([
        createMenuItem('Shop', 'https://shop.example/'),
        createMenuItem('Joining us', 'joining'),
      ]),
      header: 'Saltmarsh Athletic',
      showLogIn: true,
      showJoinNow: true,
      joinLink: { ...join, uuid: 'headerJoinLink' },
    },
    footer: {
      lastEditedTimestamp: editedAt,
      colOneLinks: withOrderIndexes([
        createMenuItem('About the club', 'about'),
        createMenuItem('Matches', 'matches'),
      ]),
      colTwoLinks: withOrderIndexes([createMenuItem('Contact', 'contact')]),
      showLogIn: true,
      showJoinNow: true,
      joinLink: { ...join, uuid: 'footerJoinLink' },
      socialLinks: { showFacebook: false, showTwitter: true, showInstagram: true, showYoutube: false },
    },
    settings: { horizontal: true },
    editedTimestamp: editedAt,
    lastPublishedTimestamp: publishedAt,
    club: 'saltmarsh',
  };
}

/**
 * `mainNewsPage` and the target of the redirect are URLs from `createDemoPages`. The two networks
 * with an account name are those that the footer of the demo menu shows.
 */
const demoSettings: SiteSettings = {
  edited: editedAt,
  siteURL: '',
  stagingURL: '',
  googleAnalyticsId: '',
  googleAnalyticsUA: '',
  redirectMap: [{ oldLink: '/fixtures.php', newLink: 'matches' }],
  favicon: '',
  faviconStatus: '',
  mobileFeaturedReel: 'boxed',
  desktopFeaturedReel: 'layered',
  defaultHeaderImage: '/media/news/ground-saltmarsh.svg',
  contactEmail: '',
  socialAccounts: { facebook: '', twitter: 'saltmarshath', youtube: '', Instagram: 'saltmarshathletic' },
  mainNewsPage: 'news',
};

function createDemoImages(): SiteImage[] {
  // Scenes repeat, but the number below differs, so the library gets match 1, training 2, match 3
  // and training 4. The first two are also the banners of the pages `about` and `joining`.
  const scenes = ['match', 'training', 'match', 'training'] as const;
  // Size and date grow with the index, so the entries differ when sorted: 84,000, 93,000, 102,000
  // and 111,000 for the size, and 40 to 37 days ago for the date. Index 0 is falsy, which makes
  // the first picture the only one tagged `cover`.
  return scenes.map((scene, index) => ({
    uuid: `demo-image-${index}`,
    imgUrl: scenePath(scene, index + 1, 'saltmarsh'),
    fileName: `${scene}-${index + 1}.jpg`,
    fileSize: 84_000 + index * 9000,
    aspectRatio: '7 x 5',
    createdTimestamp: daysFromToday(-40 + index, 15),
    tags: [index ? 'article' : 'cover', 'saltmarsh'],
    uploadedById: 0,
  }));
}
