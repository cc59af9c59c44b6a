import { mergeChanges } from '@common/merge-changes';
import { canReadPage } from '@common/site-pages';
import type { PageLayout, SharedSiteFiles, SiteImage } from '@common/wire/website';
import { EventView } from '../events/view';
import { leaderboardFile } from '../fundraising/leaderboard';
import { allowUpload, type PathRequest, type Paths, refuseUnless, Session, StatusRefusal } from '../handlers';
import { parseForm } from '../shapes';
import type { DrawnPage, World } from '../world';
import { readArticleVersion, tellAuthorLater } from './author-letters';
import { deleteUnusedPictures, rememberDeletedPictures } from './deleted-pictures';
import { type Site, siteOf, sitesOf } from './demo';
import { removeDeletedDocuments } from './documents';
import { parseJson, rememberReportWriter, withCorrectAuthor } from './pages';
import { canUploadFiles, canWriteReportAt, readerOf } from './rights';

const PICTURES_FILE = 'site-images.json';

/** Files that are used on every page of the website. */
const PUBLIC_FILES: (keyof SharedSiteFiles)[] = ['menu.json', 'site-settings.json', 'sponsors.json'];

/** Files whose type is checked, because other code relies on it. */
const CHECKED_FILES: (keyof SharedSiteFiles)[] = [
  ...PUBLIC_FILES,
  PICTURES_FILE,
  'redirects.json',
  'routes.json',
];

/** How deeply records in a file may be nested. */
const MAX_NESTING_LEVELS = 50;

/** The id in a name such as "events/12/scorecard.json", or 0 for all other files. */
function eventIdOfScorecard(file: string): number {
  const [, eventId] = /^events\/(\d+)\/scorecard\.json$/.exec(file) ?? [];
  return Number(eventId ?? 0);
}

/** The paths for the files of the clubs’ websites, such as texts, settings and sponsors. */
export const siteFilePaths = (world: World): Paths => ({
  /** Returns a file such as "1/sponsors.json". Everybody may read what the website shows. */
  'GET /brivel/websites/': ({ subpath, sessionIn, language }: PathRequest) => {
    const [folder = '', ...path] = subpath.split('/');
    const name = path.join('/');
    const siteId = Number(folder);
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === siteId);
    const session = sessionIn(club?.club ?? '');
    const site = club ? siteOf(world, club) : sitesOf(world).get(siteId);
    if (club && site && !canReadFile(session, site, name)) throw new StatusRefusal(404, 'HTTP ERROR 404');

    const drawnFile = session.pass?.drawnPage && findDrawnFile(session.pass.drawnPage, name);
    if (drawnFile !== undefined) return drawnFile;

    // The pages that explain the app are also available in Spanish.
    const spanishText = language === 'es' ? site?.files.get(`es/${name}`) : undefined;
    const hasLeaderboard = name === 'leaderboard.json' && !!club?.partnerData?.brivelKindred;
    const leaderboard = hasLeaderboard ? leaderboardFile(world, club) : undefined;
    const text = spanishText ?? site?.files.get(name) ?? leaderboard;
    if (text === undefined) throw new StatusRefusal(404, 'HTTP ERROR 404');
    const isPageText = !!club && name.includes('_template_');
    return isPageText ? unlockIfEditorLostAccess(session, name, text) : text;
  },

  /**
   * Saves a file. The credential in the header shows who the sender is. The form also contains a `userAccountId`, but
   * anybody could write any id there.
   */
  'POST /brivel/WriteWebsiteJSON.do': allowUpload(({ fields, ...request }: PathRequest) => {
    const { addressBookId, contents = '', fileName = '', before } = fields;
    const clubs = [...world.clubs.values()];
    const club = clubs.find((record) => record.addressBookId === Number(addressBookId));
    const session = request.sessionIn(club?.club ?? '');
    const { isMember, canEditWebsite } = readerOf(session);
    refuseUnless(club && isMember, 'You aren’t in this club');
    const name = fileName.replace(/^\//, '');
    const isValidName = /^[\w+-]+(\/[\w+-]+)*\.\w+$/.test(name);
    refuseUnless(isValidName, 'This file name isn’t allowed');
    const isJson = name.endsWith('.json');
    refuseUnless(!isJson || isValidJson(contents), 'This file can’t be read');
    if (isCheckedFile(name)) {
      parseForm(name, contents);
    }
    const site = siteOf(world, club);
    const text = canEditWebsite
      ? mergeOthersChanges(name, contents, before, site.files.get(name))
      : contentsFromMember(session, site, name, contents);
    refuseUnless(text !== undefined, 'Only webmasters can change the website');
    const previousText = site.files.get(name);
    const page = findPageWithText(site, name);
    const previousVersion = readArticleVersion(site, page);
    site.files.set(name, isJson ? removeDeletedDocuments(world, text) : text);
    if (page) {
      tellAuthorLater(session, site, page, previousVersion);
    }
    if (name === PICTURES_FILE) {
      rememberDeletedPictures(world, club, previousText, text);
    } else {
      deleteUnusedPictures(world, club.club);
    }
    return 'saved';
  }),
});

/** Finds a file for a page that is being drawn: the published version, unless unpublished changes are included. */
function findDrawnFile(drawnPage: DrawnPage, name: string): string | undefined {
  switch (name) {
    case `${drawnPage.record?.data.srcUrl}.json`:
      return drawnPage.text;
    case 'site-settings.json':
      return drawnPage.settings;
    case 'sponsors.json':
      return drawnPage.sponsors;
    case 'menu.json':
      return drawnPage.drawnMenu;
    default:
      return undefined;
  }
}

const isCheckedFile = (name: string): name is keyof SharedSiteFiles =>
  CHECKED_FILES.some((checkedName) => checkedName === name);

/** Whether the text is valid JSON. An invalid file would cause errors wherever it is read. */
function isValidJson(contents: string): boolean {
  try {
    const value: unknown = JSON.parse(contents);
    return value !== null && isNestedWithin(value, MAX_NESTING_LEVELS);
  } catch {
    return false;
  }
}

/**
 * Whether a value has at most `maxLevels` levels of records and lists. Deeper values would be too slow to compare with
 * other people’s changes.
 */
function isNestedWithin(value: unknown, maxLevels: number): boolean {
  const hasFields = !!value && typeof value === 'object';
  if (!hasFields) return true;
  return maxLevels > 0 && Object.values(value).every((field) => isNestedWithin(field, maxLevels - 1));
}

/** Merges a file with what others have saved since the person loaded it. */
function mergeOthersChanges(name: string, contents: string, loaded?: string, stored?: string): string {
  if (!loaded || !stored || !name.endsWith('.json')) return contents;

  const mergedValue = mergeChanges(parseJson(loaded), parseJson(contents), parseJson(stored));
  return JSON.stringify(mergedValue);
}

/** Whether the person may read a file or an earlier copy of it. */
function canReadFile(session: Session, site: Site, file: string): boolean {
  // Earlier copies have the same name with "-saved" behind it.
  const [, name = ''] = /^(.*?)(-saved[^/]*)?\.json$/.exec(file) ?? [];
  if (`${name}.json` === PICTURES_FILE) return canUploadFiles(session);
  // The leaderboard names people who have bought something, so only members may read it.
  if (name === 'leaderboard') return readerOf(session).isMember;

  const reader = readerOf(session);
  const pagesWithText = [...site.pages.values()].filter(({ data }) => name && data.srcUrl === name);
  if (pagesWithText.length) return pagesWithText.some((page) => canReadPage(page, reader));

  const isPublic = PUBLIC_FILES.some((publicName) => publicName === file);
  const isTextOfDrawnPage = !!name && session.pass?.drawnPage?.record?.data.srcUrl === name;
  if (isPublic || isTextOfDrawnPage) return true;

  const eventId = eventIdOfScorecard(file);
  const isScorecard = eventId > 0;
  if (!isScorecard) return canWriteFile(session, `${name}.json`);
  if (!reader.isMember) return false;

  const view = new EventView(session);
  const event = view.calendar.events.get(eventId);
  return !!event && view.canSee(event);
}

/**
 * While somebody edits a page, it is locked for others. Removes the lock if this person may no longer save the page.
 */
function unlockIfEditorLostAccess({ world, club, userId }: Session, name: string, text: string): string {
  const layout = parseJson<PageLayout>(text);
  const { lockUserId: editorId = userId } = layout;
  const canEditorStillSave = editorId === userId || canWriteFile(new Session(world, editorId, club), name);
  if (canEditorStillSave) return text;

  return JSON.stringify({ ...layout, lockUserId: undefined, lockTimeStamp: undefined });
}

/**
 * Whether the person may save a file. Only the name of the file is checked, because the text of a new page is saved
 * before its record.
 */
function canWriteFile(session: Session, file: string): boolean {
  const { isMember, canEditWebsite } = readerOf(session);
  return canEditWebsite || (isMember && canWriteReportAt(session, file));
}

/** Returns what a member who isn’t a webmaster may save in this file, or undefined if the member may not change it. */
function contentsFromMember(
  session: Session,
  site: Site,
  name: string,
  contents: string,
): string | undefined {
  if (name === PICTURES_FILE && canUploadFiles(session)) {
    return mergePictureList(session, site.files.get(name), contents);
  }

  const eventId = eventIdOfScorecard(name);
  if (eventId) {
    const view = new EventView(session);
    const canEditScorecard = view.canManage(view.find(eventId));
    return canEditScorecard ? contents : undefined;
  }

  const isReportText = name.includes('_template_') && canWriteReportAt(session, name);
  if (!isReportText) return undefined;

  const reportUrl = name.replace(/_template_.*/, '');
  rememberReportWriter(session, reportUrl);
  const page = findPageWithText(site, name);
  const isPublished = !!page && !page.data.isDraft;
  return isPublished ? withCorrectAuthor(contents, page.authorId) : contents;
}

const findPageWithText = (site: Site, file: string) =>
  [...site.pages.values()].find(({ data }) => `${data.srcUrl}.json` === file);

/** Adds a member’s new pictures to the list of pictures. Members can only remove their own pictures from it. */
function mergePictureList({ userId }: Session, storedList = '[]', sentList: string): string {
  const storedPictures = JSON.parse(storedList) as SiteImage[];
  const sentPictures = parseJson<SiteImage[]>(sentList);
  refuseUnless(Array.isArray(sentPictures), 'This isn’t a list of pictures');
  const isInList = (list: SiteImage[], { uuid }: SiteImage) => list.some((picture) => picture.uuid === uuid);
  const remainingPictures = storedPictures.filter((picture) => {
    const isOwn = picture.uploadedById === userId;
    return !isOwn || isInList(sentPictures, picture);
  });
  const newPictures = sentPictures
    .filter((picture) => !isInList(storedPictures, picture))
    .map((picture) => ({ ...picture, uploadedById: userId }));
  return JSON.stringify([...remainingPictures, ...newPictures]);
}
