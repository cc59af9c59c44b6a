/*
 * Builds a complete help website in memory from one table of subjects and topics. `createHelpSite`
 * registers the club that owns the site, creates an index page for each subject and a page for
 * each topic, and then writes JSON and text files that describe them. The Spanish files come last,
 * because they are derived from the finished English pages. Each topic feeds a page record, a
 * layout file and an entry in the list of features, so a change in the table reaches all three.
 * Separately, `createVideoPage` answers the video ids that the layouts contain.
 */
import { Environment } from '@common/environment';
import { FOOTBALL } from '@common/sports';
import type { ContentBlock, PageLayout, SitePage } from '@common/wire/website';
import * as icons from 'ionicons/icons';
import { support } from '../demo/clubs';
import { scenePath } from '../demo/scenes';
import { daysFromToday } from '../demo/tools';
import type { World } from '../world';
import type { Site } from './demo';
import { firstWeek, spanishParts, spanishSubjects, spanishTopics } from './help-spanish';

/**
 * The first part of a picture’s file name: `topicPictureUrl` puts it into a path, so each name
 * here needs an image of that name. Several topics may share a picture.
 */
type Picture =
  | 'Availability'
  | 'Calendar'
  | 'Chats'
  | 'ClubDocuments'
  | 'CustomiseApp'
  | 'Members'
  | 'Newsfeed'
  | 'Payments'
  | 'Website';

/**
 * The `id` identifies the tab and is the same in both languages (`cards`, `directDebit`), while
 * `name` and `text` are translated. The text becomes a single HTML paragraph.
 */
export type HelpPart = [id: string, name: string, text: string];

/**
 * The source of everything about one help page. The Spanish version has the same shape, so the
 * functions that create features and layouts work for both languages without knowing which one
 * they get.
 */
interface Topic {
  /** The address of the page. */
  key: string;
  /**
   * Used for the page and for the heading of its feature, but not repeated within the layout.
   */
  title: string;
  /**
   * Appears in the page record and in the list of features, and opens the first tab. There it is
   * placed inside a `<p>`, so it has to be valid as HTML too.
   */
  description: string;
  /**
   * The name of an ionicons export, such as `calendarOutline`. The type makes a misspelt name an
   * error when compiling.
   */
  icon: keyof typeof icons;
  /**
   * Becomes the banner of the page. The features in the app show the icon instead.
   */
  picture: Picture;
  /**
   * In the order in which the reader follows them, because they become a numbered list.
   */
  steps: string[];
  questions: [question: string, answer: string][];
  /** Further tabs of the page. */
  parts?: HelpPart[];
  /** The video that the page shows. */
  film?: 'cup' | 'match' | 'walk-on';
}

/** Creates Brivel’s own website, which explains the app. Each subject has an index, and each feature a page. */
export function createHelpSite(world: World): Site {
  // The keys of `files` are paths relative to the website, such as `help/members.json`. The
  // `features` map stays empty here: the help features are written to `features.json` instead.
  const site: Site = { pages: new Map(), files: new Map(), features: new Map(), deletedPictures: new Set() };
  // Besides registering the club, this writes the site’s `menu.json`.
  addBrivelClub(world, site);
  // The subject’s key becomes the address of its index page, and its title becomes the tag by
  // which its topics belong to it. `addTopicPage` receives the same title, so the two can’t drift
  // apart.
  for (const [url, [title, topics]] of Object.entries(helpSubjects)) {
    addHelpPage(world, site, { url, title, template: 'News index', data: { newsIndexTag: title } });
    // The index starts again at 0 for each subject, since it only orders the topics within their
    // subject.
    for (const [index, topic] of topics.entries()) {
      addTopicPage(world, site, topic, title, index);
    }
  }

  // One flat list in the order of the table, which both languages use for their features.
  const topics = Object.values(helpSubjects).flatMap(([, subjectTopics]) => subjectTopics);
  // “Your first week” has an entry among the features but no record in `site.pages`, so it is
  // appended by hand here and doesn’t appear in `pages.json`.
  const features = [...topics.map(toFeature), firstWeekFeature];
  site.files.set('features.json', JSON.stringify(features));
  // This is a snapshot as text. Pages that are added to the map after this line would be missing
  // from the file, so it has to follow the loop above.
  site.files.set('pages.json', JSON.stringify([...site.pages.values()]));
  // The paths of this file and the next one are repeated in the tabs of `firstWeekFeature`, behind
  // `FILES_URL`. Change them together.
  site.files.set('help/first-week.txt', firstWeekArticle);
  site.files.set('help/first-week-questions.txt', firstWeekQuestions);
  // Needs the finished `site.pages`, because the Spanish list of pages is a translated copy of it.
  // Topics without a translation are passed on in English, so no page is left out.
  addSpanishFiles(site, topics.map(toSpanishTopic));
  return site;
}

/**
 * Adds a page record with defaults for whatever the caller leaves out. An index page passes only
 * its address, title, template and data, while a topic page also brings a description and a
 * banner.
 */
function addHelpPage(
  world: World,
  site: Site,
  page: Pick<SitePage, 'url' | 'title' | 'template'> & Partial<SitePage>,
): void {
  // The id is both the key in the map and a field of the page. Looking up a page by id relies on
  // the two being equal.
  const sitesPageId = world.nextId('sitesPage');
  // The caller’s fields are spread last, so they replace the defaults above them, such as the
  // empty description. Moving the spread up would wipe out the descriptions, banners and data of
  // the topic pages.
  site.pages.set(sitesPageId, {
    sitesPageId,
    dravoVoucherId: Environment.brivelDravoVoucherId,
    uuid: `help-${page.url}`,
    pageName: page.title,
    description: '',
    bannerImageUrl: '',
    editedTimestamp: daysFromToday(-20),
    lastPublishedTimestamp: daysFromToday(-20),
    deleted: -1,
    data: {},
    ...page,
  });
}

/**
 * Adds the page record of a topic and, separately, the file with its content. The index is the
 * topic’s position in its subject and sets its date of creation: the first topic is 30 days old,
 * the second 31, the third 32. A list with the newest first therefore shows the topics in the
 * order of the table.
 */
function addTopicPage(world: World, site: Site, topic: Topic, subject: string, index: number): void {
  // The page stores this path without an extension, while the file below is saved with `.json`:
  // the page `members` refers to `help/members`, and its content is in `help/members.json`.
  const srcUrl = `help/${topic.key}`;
  // The label has the same text as `newsIndexTag` on the subject’s index page, which is what ties
  // the two together.
  const tags = [{ type: 'label', tagTitle: subject, tagDataId: null }];
  addHelpPage(world, site, {
    url: topic.key,
    title: topic.title,
    description: topic.description,
    template: 'Information',
    bannerImageUrl: topicPictureUrl(topic),
    data: { srcUrl, tags, createdTimestamp: daysFromToday(-30 - index) },
  });
  // Without a second argument, the layout keeps its English labels.
  site.files.set(`${srcUrl}.json`, JSON.stringify(createTopicLayout(topic)));
}

/** Adds the Spanish version of all pages. */
function addSpanishFiles(site: Site, topics: Topic[]): void {
  // Copies each page instead of changing it, since the objects in `site.pages` remain the English
  // ones. Ids, addresses and `data` are the same in both languages. So `srcUrl` still says
  // `help/members`, although the Spanish layout is in `es/help/members.json`.
  const pages = Array.from(site.pages.values(), (page) => {
    // Finds nothing for the index pages, because their addresses are keys of subjects and not of
    // topics. This relies on no topic having the same key as a subject.
    const topic = topics.find(({ key }) => key === page.url);
    const title = topic?.title ?? spanishSubjects[page.url] ?? page.title;
    return { ...page, title, description: topic?.description ?? page.description };
  });
  // The same order as in the English list, with the “first week” entry at the end.
  const features = [...topics.map(toFeature), spanishFirstWeekFeature];
  site.files.set('es/features.json', JSON.stringify(features));
  site.files.set('es/pages.json', JSON.stringify(pages));
  for (const topic of topics) {
    // Only the fixed labels go through this function, for example “How to do it”, which becomes
    // “Cómo se hace”. The topic’s own texts are already translated at this point. An unknown label
    // stays as it is.
    const layout = createTopicLayout(topic, (part) => spanishParts[part] ?? part);
    site.files.set(`es/help/${topic.key}.json`, JSON.stringify(layout));
  }
  // As in English, the paths of these two files have to match those in the tabs of
  // `spanishFirstWeekFeature`.
  site.files.set('es/help/first-week.txt', firstWeek.article);
  site.files.set('es/help/first-week-questions.txt', firstWeek.questions);
}

/** The entry of a topic in the app’s list of features. */
const toFeature = ({ key, title, description, icon }: Topic) => ({
  key,
  heading: title,
  description,
  icon: iconMarkup(icons[icon]),
});

/**
 * Replaces the texts of a topic with their Spanish versions and keeps its key, icon, picture and
 * film. It returns a new object, so the English table stays unchanged.
 */
function toSpanishTopic(topic: Topic): Topic {
  // For a topic without an entry, the empty array makes all five values undefined instead of
  // causing an error here.
  const [title, description, steps, questions, parts] = spanishTopics[topic.key] ?? [];
  // A topic is translated as a whole or not at all, so that a page never mixes the two languages
  // in these four texts. `parts` isn’t checked, because most topics have none.
  const isTranslated = !!title && !!description && !!steps && !!questions;
  // `parts` is written even when it is undefined, and then it replaces the English tabs. So a
  // topic with further tabs loses them in Spanish unless its entry in `spanishTopics` has them as
  // well.
  return isTranslated ? { ...topic, title, description, steps, questions, parts } : topic;
}

/**
 * For example, the picture `Members` gives `/assets/gfx/onboardingSlides/MembersPNG.png`.
 */
const topicPictureUrl = ({ picture }: Topic) => `/assets/gfx/onboardingSlides/${picture}PNG.png`;

/** The SVG drawing of an icon. It has the colour of the text around it. */
function iconMarkup(icon: string): string {
  // Ionicons exports each icon as a data URL, so everything before the drawing itself is cut off.
  // The markup has to contain `<svg` literally: otherwise `indexOf` returns -1, and `slice` would
  // keep just the last character.
  const svg = icon.slice(icon.indexOf('<svg'));
  // Ionicons styles its drawings through classes, which have no effect without its stylesheet, so
  // attributes take their place. The first pattern matches only the plain `ionicon` class and is
  // replaced once, on the outer element. The second is global, because an icon can have several
  // outlined shapes, and it allows for other classes beside `ionicon-fill-none`. Without it, these
  // shapes would inherit the fill and appear as solid areas.
  return svg
    .replace(/class=['"]ionicon['"]/, 'fill="currentColor"')
    .replace(
      /class=['"][^'"]*ionicon-fill-none[^'"]*['"]/g,
      'fill="none" stroke="currentColor" stroke-width="32"',
    );
}

/** Adds Brivel itself as a club, so that its website is drawn like all others. The support is its administrator. */
function addBrivelClub(world: World, site: Site): void {
  // This key connects the club with its administrator below, so both calls use the same constant.
  const club = 'brivel';
  // The club’s id comes from `Environment.brivelDravoVoucherId`, as it does in the page records
  // and in `FILES_URL`. The three have to agree for the pages and files to belong to this club.
  world.clubsWithoutMembers.set(club, {
    unseen: true,
    dravoVoucherId: Environment.brivelDravoVoucherId,
    club,
    addressBookId: Environment.brivelDravoVoucherId,
    title: 'Brivel',
    branding: { logo: '', bgColor: '#14503f', highlight: '#ffc94d', clubNameNotVisible: false },
    currency: 'GBP',
    countryCode: 'GB',
    sportCodeId: FOOTBALL,
    timezone: 'Europe/London',
    groupIcon: '/assets/gfx/brivel.svg',
    bannerImage: '',
    createdDateTimestamp: daysFromToday(-900),
    lastEditedTimestamp: daysFromToday(-30),
  });
  // Follows the registration above, so the club is already in the world when the support account
  // joins it.
  world.joinClub(club, support.userAccountId, { isAdministrator: true });
  // One entry per subject, in the order of the table, for example “Getting started” leading to the
  // page `gettingStarted`. The keys are the addresses of the index pages, so the menu needs no
  // list of its own.
  const mainMenu = Object.entries(helpSubjects).map(([page, [anchorText]]) => ({ anchorText, page }));
  site.files.set('menu.json', JSON.stringify({ mainMenu, settings: { horizontal: false } }));
}

/**
 * Turns a topic into a page with three fixed tabs, followed by the topic’s own. `translate` is
 * applied just to the labels that are written in this function. By default it returns them
 * unchanged, which gives the English page.
 */
function createTopicLayout(topic: Topic, translate = (text: string) => text): PageLayout {
  // The position counts within one tab, so ids start again in each: the first block of every tab
  // of `members` is `members-0`. An id therefore identifies a block only together with its tab.
  const toBlock = (content: Omit<ContentBlock, 'id'>, index: number) =>
    ({ id: `${topic.key}-${index}`, ...content }) as ContentBlock;
  // The texts go into the markup as they stand, here and in the paragraphs below. A `<` or `&` in
  // the table has to be written as an HTML entity.
  const steps = topic.steps.map((step) => `<li>${step}</li>`).join('');
  const overview = [
    { type: 'TEXT' as const, blockData: `<p>${topic.description}</p>` },
    { type: 'HEADER' as const, blockData: translate('How to do it'), layout: 'subHeading' },
    { type: 'TEXT' as const, blockData: `<ol>${steps}</ol>` },
  ];
  // A video is stored as a picture with the tag `video`: `imgUrl` is the still image, and the file
  // name carries the id of the film. A topic without a film shows `match`, so its file name is
  // `vimeo_102`. The length of the key is merely a number that varies the arguments for the image
  // between topics, and it is the same on each start.
  const video = {
    type: 'IMAGES' as const,
    blockData: [
      {
        imgUrl: scenePath('match', topic.key.length, 'saltmarsh'),
        fileName: `vimeo_${videoIds[topic.film ?? 'match']}`,
        tags: ['video'],
      },
    ],
  };
  // Each question gives two blocks, a heading and its answer, in one flat list. With two
  // questions, the blocks get the positions 0 to 3, and the answers are at 1 and 3.
  const questions = topic.questions.flatMap(([question, answer]) => [
    { type: 'HEADER' as const, blockData: question, layout: 'subHeading' },
    { type: 'TEXT' as const, blockData: `<p>${answer}</p>` },
  ]);
  // The names of these tabs don’t go through `translate`, because a Spanish topic already brings
  // its own. Most topics have no further tabs and get an empty list.
  const otherTabs = (topic.parts ?? []).map(([id, menuText, text]) => ({
    id,
    menuText,
    blocks: [toBlock({ type: 'TEXT', blockData: `<p>${text}</p>` }, 0)],
  }));
  // The ids of the tabs stay the same in every language, and only `menuText` is translated.
  return {
    layout: 'Information',
    authorId: '',
    subPages: [
      { id: 'overview', menuText: translate('Overview'), blocks: overview.map(toBlock) },
      { id: 'videos', menuText: translate('Videos'), blocks: [toBlock(video, 0)] },
      { id: 'faq', menuText: translate('FAQ'), blocks: questions.map(toBlock) },
      // Some links lead to one of the first three tabs by its position. So put further tabs behind them.
      ...otherTabs,
    ],
  };
}

/**
 * The names are also the names of the files in `/media/films/`, and the ids are what
 * `createVideoPage` receives. The “first week” features contain 102 as a literal number, so a new
 * id for `match` has to be entered there too.
 */
const videoIds = { cup: 101, match: 102, 'walk-on': 103 };

/** Stands in for the external website that plays the videos of the help pages. */
export function createVideoPage(videoId: string): string | undefined {
  // Compares the ids as text, so only the exact digits match: `102` finds `match`, but `0102`
  // doesn’t. If nothing is found, the empty array leaves `videoName` undefined.
  const [videoName] = Object.entries(videoIds).find(([, id]) => String(id) === videoId) ?? [];
  if (videoName) {
    // The name comes from `videoIds` and not from the request, so the address always refers to one
    // of the films listed there.
    return videoPageHtml(`<video src="/media/films/${videoName}.mp4" controls playsinline></video>`);
  }

  // Any other number may be a film that a club has linked itself, so it gets a link instead of a
  // player. The pattern covers the whole string, so only digits reach the address below.
  // Everything else, including an empty id, gives undefined.
  const isVimeoId = /^\d+$/.test(videoId);
  if (!isVimeoId) return undefined;
  return videoPageHtml(
    `<a href="https://vimeo.com/${videoId}" target="_blank" rel="noopener">This film plays at vimeo.com</a>`,
  );
}

/**
 * Inserts the body as HTML without escaping it, so callers have to pass finished markup. The
 * styles are inline, which makes the page independent of other files, and they let a video fill
 * the whole window.
 */
const videoPageHtml = (body: string): string =>
  `<!doctype html><meta charset="utf-8"><title>Film</title><style>body{margin:0;block-size:100vh;display:grid;place-items:center;background:#000;color:#fff;font:16px sans-serif}video{inline-size:100%;block-size:100%}a{color:inherit}</style>${body}`;

/**
 * Followed by a slash and a key of `site.files`, this gives the address of a file. The features
 * below are created while the module loads and use this constant, so it has to stay above them.
 */
const FILES_URL = `/brivel/websites/${Environment.brivelDravoVoucherId}`;

/** The help page “Your first week” has an old format, in which the texts are in separate files. */
const firstWeekFeature = {
  key: 'first-week',
  heading: 'Your first week',
  description: 'What to do each day, so that the whole club has joined by Saturday',
  icon: iconMarkup(icons.footstepsOutline),
  tabs: [
    { key: 'overview', heading: 'Overview', contentUrl: `${FILES_URL}/help/first-week.txt` },
    {
      key: 'videos',
      heading: 'Videos',
      videos: [
        { heading: 'A Saturday at the club', description: 'From the first yes to the last goal', vimeo: 102 },
      ],
    },
    { key: 'faq', heading: 'FAQ', faqUrl: `${FILES_URL}/help/first-week-questions.txt` },
  ],
};

/**
 * The spread keeps the key and the icon of the English entry. It is shallow, so `tabs` replaces
 * the whole English list, and a tab that is added there has to be added here as well. The keys of
 * the tabs are the same in both languages, while the headings and the addresses under `es/`
 * differ.
 */
const spanishFirstWeekFeature = {
  ...firstWeekFeature,
  heading: firstWeek.heading,
  description: firstWeek.description,
  tabs: [
    {
      key: 'overview',
      heading: spanishParts['Overview'],
      contentUrl: `${FILES_URL}/es/help/first-week.txt`,
    },
    {
      key: 'videos',
      heading: spanishParts['Videos'],
      videos: [{ ...firstWeek.film, vimeo: 102 }],
    },
    { key: 'faq', heading: spanishParts['FAQ'], faqUrl: `${FILES_URL}/es/help/first-week-questions.txt` },
  ],
};

/**
 * The old format marks its title with `<heading>` and its content with `<bodyContent>`, and the
 * Spanish article uses the same elements. It is saved as a text file, not as a layout in JSON.
 */
const firstWeekArticle = `<heading>Your first week</heading>
<bodyContent>
<p>Nobody has to do it all in one evening. This order has worked for many clubs:</p>
<ol>
<li><strong>Monday:</strong> give the app your colours and your badge.</li>
<li><strong>Tuesday:</strong> create the teams, and choose who manages them.</li>
<li><strong>Wednesday:</strong> send the managers the invitation, and let them invite their players.</li>
<li><strong>Thursday:</strong> put Saturday’s match in the calendar. The first answers come within minutes.</li>
</ol>
</bodyContent>`;

/**
 * Each `<question>` is followed directly by its `<answer>`. There is no element around a pair, so
 * the order alone shows which answer belongs to which question.
 */
const firstWeekQuestions = `<question>Do all members need the app?</question>
<answer>No. Anybody without it gets emails, and can answer from those.</answer>
<question>Can two people share the work?</question>
<answer>Yes. Make each of them an administrator on their own page.</answer>`;

/**
 * All subjects with their topics, in the order in which the menu, the pages and the features list
 * them. A topic’s key is its address, the name of its layout file and the key of its Spanish
 * texts, so renaming it also means renaming the entry in `spanishTopics`, or the page falls back
 * to English. The same holds for a subject’s key and `spanishSubjects`. Keys have to be unique
 * across topics and subjects together, because Spanish titles are looked up by address alone. The
 * functions above read this table only when they are called, so it can stand at the end.
 */
const helpSubjects: Record<string, [title: string, topics: Topic[]]> = {
  gettingStarted: [
    'Getting started',
    [
      {
        key: 'members',
        title: 'Get everybody on board',
        description: 'Invite your members with a link, a code, or one by one.',
        icon: 'personAddOutline',
        picture: 'Members',
        steps: [
          'Open the administrator’s tools, and tap “Add members”.',
          'Send the link of the club to your team’s usual chat.',
          'Let in the people in the waiting room.',
        ],
        questions: [
          [
            'Why is somebody in the waiting room?',
            'Your club likes to check who is joining. One tap lets them in.',
          ],
          [
            'Can parents join for their children?',
            'Yes. They add each child on the way in, and answer for them.',
          ],
        ],
      },
      {
        key: 'branding',
        title: 'Your colours, your badge',
        description: 'Make the app look like your club, so that members feel at home.',
        icon: 'brushOutline',
        picture: 'CustomiseApp',
        steps: [
          'Open the administrator’s tools, and tap “Customise the app”.',
          'Choose your two colours, or let the camera read them off a shirt.',
          'Add the badge and a picture of your ground.',
        ],
        questions: [['Who sees the new colours?', 'Everybody in the club, at once.']],
        film: 'walk-on',
      },
      {
        key: 'desktop',
        title: 'On a computer',
        description: 'A large screen helps with long lists. Sign in there with your phone.',
        icon: 'desktopOutline',
        picture: 'Website',
        steps: [
          'Open the app in the computer’s browser.',
          'Choose “Sign in on a computer” in the menu of your phone.',
          'Point the camera at the code on the screen.',
        ],
        questions: [
          ['Is it safe on a computer that others use?', 'Yes, as long as you log out before you leave.'],
        ],
      },
    ],
  ],
  eventnewspage: [
    'Calendar and news',
    [
      {
        key: 'calendar',
        title: 'Plan the season',
        description: 'Matches, training and socials in one calendar, in the colours of your club.',
        icon: 'calendarOutline',
        picture: 'Calendar',
        steps: [
          'Tap the plus in the calendar, and choose the kind of event.',
          'Say when and where. Training can repeat each week.',
          'Choose who is invited, and publish it.',
        ],
        questions: [
          ['What if the pitch is under water?', 'Cancel the event. The app tells everybody who said yes.'],
        ],
      },
      {
        key: 'availability',
        title: 'Know who’s coming',
        description: 'One tap to say yes or no, for your children too.',
        icon: 'checkmarkCircleOutline',
        picture: 'Availability',
        steps: [
          'Open the event to see who has answered.',
          'Remind the others with one tap.',
          'Pick your team from those who can play.',
        ],
        questions: [['Can I answer for somebody else?', 'Managers can, and parents for their children.']],
        film: 'match',
      },
      {
        key: 'selectionManager',
        title: 'Pick all teams together',
        description: 'All the day’s matches side by side, and who can play in each.',
        icon: 'peopleOutline',
        picture: 'Availability',
        steps: [
          'Open the selection manager from the calendar, and choose a day.',
          'Select one or more players, and choose where they’ll play.',
          'Check all your changes, and save them together.',
        ],
        questions: [['When are the players told?', 'Once you have saved, not before.']],
      },
      {
        key: 'importFixtures',
        title: 'Import a season of matches',
        description: 'From your league’s site or from a spreadsheet.',
        icon: 'cloudUploadOutline',
        picture: 'Calendar',
        steps: [
          'Choose where your matches are: a league, or an Excel or CSV file.',
          'Say what’s in each column, and which team is yours.',
          'Match competitions and venues once; all rows with the same name follow.',
          'Save everything that’s ready. Matches already in the calendar aren’t added twice.',
        ],
        questions: [
          ['What if I stop halfway?', 'Import the same file again: only the missing matches are added.'],
        ],
      },
      {
        key: 'newsfeed',
        title: 'Share the good moments',
        description: 'Results, pictures and thank-yous, for the whole club to see.',
        icon: 'newspaperOutline',
        picture: 'Newsfeed',
        steps: ['Write at the top of the newsfeed.', 'Add photos or a video.', 'Choose who can see it.'],
        questions: [['Can a post be deleted?', 'Yes, by whoever wrote it and by the club’s administrators.']],
        film: 'cup',
      },
    ],
  ],
  finances: [
    'Money',
    [
      {
        key: 'collectingPaymentswithPaymentAccounts',
        title: 'Set up payment accounts',
        description: 'Money that members pay in the app goes straight to the club’s bank.',
        icon: 'cardOutline',
        picture: 'Payments',
        steps: [
          'Have the club’s bank details at hand.',
          'Connect a card account, a direct-debit account, or both.',
          'The provider checks your club. That takes a day or two.',
        ],
        questions: [
          ['Who sees the bank details?', 'Only the provider. The app never stores them.'],
          [
            'What does a payment cost the club?',
            'The provider and the app each keep a small part of it. The payment centre’s reports show both for every payment, and what the club is left with.',
          ],
        ],
        parts: [
          [
            'cards',
            'Cards',
            'Members pay with any card, and the payment counts at once: good for match fees, tickets and the shop. Some banks ask the cardholder to confirm it.',
          ],
          [
            'directDebit',
            'Direct debit',
            'Members agree once to let the club take what they owe from their bank account. Each payment takes a few days and costs the club less than one by card: good for memberships and instalments.',
          ],
        ],
      },
      {
        key: 'products',
        title: 'Creating products',
        description: 'A product is whatever members pay for: a membership, a match fee, a shirt.',
        icon: 'pricetagOutline',
        picture: 'Payments',
        steps: [
          'Choose what kind of product it is.',
          'Set the price, and who pays less.',
          'Let members pay in instalments, if you like.',
        ],
        questions: [['Can a price change later?', 'Yes. Anybody who has already paid keeps the old price.']],
      },
      {
        key: 'collectMatchFees',
        title: 'Assigning products',
        description: 'Collect match fees from everybody who played, with no cash tin and no change.',
        icon: 'footballOutline',
        picture: 'Availability',
        steps: ['Open the match.', 'Choose the fee.', 'Tick who played, and send it.'],
        questions: [['What about a substitute?', 'Give them another fee, or none.']],
        film: 'match',
      },
      {
        key: 'paymentsCenter',
        title: 'Using the Payment Center',
        description: 'See who has paid, who hasn’t, and what came in this month.',
        icon: 'statsChartOutline',
        picture: 'Payments',
        steps: [
          'Filter the list by team or product.',
          'Remind those who are late.',
          'Download it for your accounts.',
        ],
        questions: [['Does cash count?', 'Yes. Mark the invoice as paid by hand.']],
      },
    ],
  ],
  managingyourmembers: [
    'Managing your members',
    [
      {
        key: 'teams',
        title: 'Teams and who runs them',
        description: 'Put members into teams, and give each team its managers.',
        icon: 'shirtOutline',
        picture: 'Members',
        steps: [
          'Open a member’s page.',
          'Choose their teams.',
          'Choose their role in each: player, coach or manager.',
        ],
        questions: [['What can a manager do?', 'Everything to do with their own team, but nothing else.']],
      },
      {
        key: 'membersCenter',
        title: 'The members centre',
        description: 'All members in one table: find them, write to them, download them.',
        icon: 'peopleOutline',
        picture: 'Members',
        steps: [
          'On a computer, open “Members centre” in the club’s tools.',
          'Type a name, a team or any word of a row, and press Enter to add another.',
          'Tick the members you want, then choose on the right what to do.',
        ],
        questions: [
          [
            'Can I keep a list for later?',
            'Yes. Download it as a file, which opens in any spreadsheet. Look after it: it holds personal data.',
          ],
        ],
      },
      {
        key: 'documents',
        title: 'Club documents',
        description: 'Rules, forms and drills in one place, each shared with those who need it.',
        icon: 'folderOutline',
        picture: 'ClubDocuments',
        steps: [
          'Open the club’s documents.',
          'Make a folder, and choose who can see it.',
          'Drop the files into it.',
        ],
        questions: [['How large can a file be?', 'Large enough for a video of a whole match.']],
      },
    ],
  ],
  comms: [
    'Talking to each other',
    [
      {
        key: 'chats',
        title: 'Talk to your teams',
        description: 'Every team has a chat, with photos, polls, and a tick when a message has been read.',
        icon: 'chatbubblesOutline',
        picture: 'Chats',
        steps: ['Tap the plus in your chats.', 'Choose a team, or some people.', 'Write your message.'],
        questions: [['Who sees that I have read it?', 'Only the person who wrote the message.']],
      },
      {
        key: 'teamMail',
        title: 'Write to a team by email',
        description:
          'Each team has an address of its own, which passes an email on to everybody in the team.',
        icon: 'mailOutline',
        picture: 'Chats',
        steps: [
          'Open the team’s page and choose “Contact”.',
          'Tap the address to copy it.',
          'Write to it from your usual email app.',
        ],
        questions: [
          [
            'Can I stop such emails?',
            'Yes. Choose in the settings, under “Email Preferences”, what you receive.',
          ],
        ],
      },
      {
        key: 'notifications',
        title: 'Notifications',
        description: 'The important ones come first, and you never get the same one twice.',
        icon: 'notificationsOutline',
        picture: 'Newsfeed',
        steps: [
          'Allow notifications when the app asks.',
          'Choose in the settings what you want to be notified about.',
        ],
        questions: [['What if I get too many?', 'Mute single chats and events on their own pages.']],
      },
    ],
  ],
  brivelSites: [
    'Your website',
    [
      {
        key: 'website',
        title: 'A website that keeps itself up to date',
        description: 'Fixtures, results and news appear on your club’s website automatically.',
        icon: 'globeOutline',
        picture: 'Website',
        steps: ['Choose your pages.', 'Give them your colours.', 'Publish.'],
        questions: [['Can we keep our address?', 'Yes. Our support team will help you with it.']],
      },
    ],
  ],
  other: [
    'More',
    [
      {
        key: 'kestro',
        title: 'Check in at the ground',
        description: 'A code at the gate shows who has come, even without the app.',
        icon: 'qrCodeOutline',
        picture: 'Availability',
        steps: [
          'Print the poster of your ground.',
          'Hang it at the gate.',
          'Visitors point their camera at it.',
        ],
        questions: [
          ['Who sees the list?', 'Only the people the club has chosen.'],
          ['Can we see who is still there?', 'No. Visitors check in, but they don’t check out.'],
          [
            'Can visitors check in on our tablet?',
            'Yes. Open the venue’s address in the tablet’s browser, and don’t log in there.',
          ],
        ],
      },
      {
        key: 'strivo',
        title: 'The fitness league',
        description: 'Teams collect active minutes, and climb the table between matches.',
        icon: 'fitnessOutline',
        picture: 'Members',
        steps: ['Connect your health data.', 'Get moving.', 'See how your team is doing.'],
        questions: [['Who sees my data?', 'Your team sees your minutes, and nothing else.']],
      },
    ],
  ],
};
