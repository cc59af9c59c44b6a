import { mergeChanges } from '@common/merge-changes';
import { canReadPage } from '@common/site-pages';
import type { PageLayout, SharedSiteFiles, SiteImage } from '@common/wire/website';
import { EventView } from '../events/view';
import { leaderboardFile } from '../fundraising/leaderboard';
import { allowUpload, type PathRequest, type Paths, refuseUnless, Session, StatusRefusal } from '../handlers';
import { parseForm } from '../shapes';
import type { World } from '../world';
import { type Site, sitesOf } from './demo';
import { removeDeletedDocuments } from './documents';
import { parseJson, rememberReportWriter, siteOf, withCorrectAuthor } from './pages';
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
const eventIdOfScorecard = (file: string) => Number(/^events\/(\d+)\/scorecard\.json$/.exec(file)?.[1] ?? 0);

/** The paths for the files of the clubs’ websites, such as texts, settings and sponsors. */
export const siteFilePaths = (world: World): Paths => ({
  /** Returns a file such as "1/sponsors.json". Everybody may read what the website shows. */
  'GET /brivel/websites/': ({ subpath, sessionIn, language }: PathRequest) => {
    const [folder = '', ...path] = subpath.split('/');
    const name = path.join('/');
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === Number(folder));
    const reader = sessionIn(club?.club ?? '');
    if (club && !canReadFile(reader, siteOf(world, club), name))
      throw new StatusRefusal(404, 'HTTP ERROR 404');

    const { record, text: drawn, settings, sponsors, drawnMenu } = reader.pass?.drawnPage ?? {};
    if (drawn !== undefined && name === `${record?.data.srcUrl}.json`) return drawn;
    if (settings !== undefined && name === 'site-settings.json') return settings;
    if (sponsors !== undefined && name === 'sponsors.json') return sponsors;
    if (drawnMenu !== undefined && name === 'menu.json') return drawnMenu;

    const files = (club ? siteOf(world, club) : sitesOf(world).get(Number(folder)))?.files;
    // The pages that explain the app are also available in Spanish.
    const translated = language === 'es' ? files?.get(`es/${name}`) : undefined;
    const text =
      translated ??
      files?.get(name) ??
      (name === 'leaderboard.json' && club?.partnerData?.brivelKindred
        ? leaderboardFile(world, club)
        : undefined);
    if (text === undefined) throw new StatusRefusal(404, 'HTTP ERROR 404');
    return club && name.includes('_template_') ? unlockIfEditorLostAccess(reader, name, text) : text;
  },

  /** Saves a file. The header proves who sends it, and the `userAccountId` in the form doesn’t. */
  'POST /brivel/WriteWebsiteJSON.do': allowUpload(({ fields, ...request }: PathRequest) => {
    const { addressBookId, contents = '', fileName = '', before } = fields;
    const club = [...world.clubs.values()].find((one) => one.addressBookId === Number(addressBookId));
    const session = request.sessionIn(club?.club ?? '');
    const reader = readerOf(session);
    refuseUnless(club && reader.isMember, 'You aren’t in this club');
    const name = fileName.replace(/^\//, '');
    refuseUnless(/^[\w+-]+(\/[\w+-]+)*\.\w+$/.test(name), 'This is no name for a file');
    const site = siteOf(world, club);
    const known = site.files.get(name);
    refuseUnless(!name.endsWith('.json') || isValidJson(contents), 'This file can’t be read');
    if (isCheckedFile(name)) {
      parseForm(name, contents);
    }
    const text = reader.canEditWebsite
      ? mergeOthersChanges(name, contents, before, known)
      : contentsFromMember(session, site, name, contents);
    refuseUnless(text !== undefined, 'Only webmasters can change the website');
    site.files.set(name, name.endsWith('.json') ? removeDeletedDocuments(world, text) : text);
    return 'saved';
  }),
});

const isCheckedFile = (name: string): name is keyof SharedSiteFiles =>
  CHECKED_FILES.some((one) => one === name);

/** Whether the text is valid JSON. An invalid file would cause errors wherever it is read. */
function isValidJson(contents: string): boolean {
  try {
    const value: unknown = JSON.parse(contents);
    return value !== null && isNestedWithin(value, MAX_NESTING_LEVELS);
  } catch {
    return false;
  }
}

/** Whether a value isn’t nested too deeply to be compared with other people’s changes. */
function isNestedWithin(value: unknown, levels: number): boolean {
  if (!value || typeof value !== 'object') return true;
  return levels > 0 && Object.values(value).every((inner) => isNestedWithin(inner, levels - 1));
}

/** Merges a file with what others have saved since the app loaded it. */
function mergeOthersChanges(name: string, contents: string, before?: string, known?: string): string {
  if (!before || !known || !name.endsWith('.json')) return contents;
  return JSON.stringify(mergeChanges(parseJson(before), parseJson(contents), parseJson(known)));
}

/** Whether the person may read a file or an earlier copy of it. */
function canReadFile(session: Session, site: Site, file: string): boolean {
  const [, name = ''] = /^(.*?)(-saved[^/]*)?\.json$/.exec(file) ?? [];
  if (`${name}.json` === PICTURES_FILE) return canUploadFiles(session);
  // The leaderboard names people who have bought something, so only members may read it.
  if (name === 'leaderboard') return readerOf(session).isMember;

  const pages = [...site.pages.values()].filter(({ data }) => name && data.srcUrl === name);
  const reader = readerOf(session);
  if (pages.length) return pages.some((page) => canReadPage(page, reader));

  const isDrawn = !!name && session.pass?.drawnPage?.record?.data.srcUrl === name;
  if (PUBLIC_FILES.some((one) => one === file) || isDrawn) return true;

  const match = eventIdOfScorecard(file);
  if (!match) return canWriteFile(session, `${name}.json`);

  const view = reader.isMember ? new EventView(session) : undefined;
  const event = view?.calendar.events.get(match);
  return !!event && !!view?.canSee(event);
}

/** Unlocks a page if the person who is editing it could no longer save it. */
function unlockIfEditorLostAccess({ world, club, userId }: Session, name: string, text: string): string {
  const layout = parseJson<PageLayout>(text);
  const { lockUserId: holder = userId } = layout;
  if (holder === userId || canWriteFile(new Session(world, holder, club), name)) return text;
  return JSON.stringify({ ...layout, lockUserId: undefined, lockTimeStamp: undefined });
}

/** This checks the file’s name, because the text of a new page is saved before its record. */
const canWriteFile = (session: Session, file: string) => {
  const { isMember, canEditWebsite } = readerOf(session);
  return canEditWebsite || (isMember && canWriteReportAt(session, file));
};

/** Returns what somebody who isn’t a webmaster may save in a file, or undefined if they may not change it. */
function contentsFromMember(
  session: Session,
  site: Site,
  name: string,
  contents: string,
): string | undefined {
  if (name === PICTURES_FILE && canUploadFiles(session)) {
    return mergePictureList(session, site.files.get(name), contents);
  }

  const match = eventIdOfScorecard(name);
  if (match) {
    const view = new EventView(session);
    return view.canManage(view.find(match)) ? contents : undefined;
  }
  if (!name.includes('_template_') || !canWriteReportAt(session, name)) return undefined;

  rememberReportWriter(session, name.replace(/_template_.*/, ''));
  const page = [...site.pages.values()].find(({ data }) => `${data.srcUrl}.json` === name);
  return page && !page.data.isDraft ? withCorrectAuthor(contents, page.authorId) : contents;
}

/** Adds new pictures to the list. People can only remove their own. */
function mergePictureList({ userId }: Session, known = '[]', contents: string): string {
  const before = JSON.parse(known) as SiteImage[];
  const sent = parseJson<SiteImage[]>(contents);
  refuseUnless(Array.isArray(sent), 'This is no list of pictures');
  const isThere = (list: SiteImage[], { uuid }: SiteImage) => list.some((other) => other.uuid === uuid);
  const kept = before.filter((image) => image.uploadedById !== userId || isThere(sent, image));
  const added = sent.filter((image) => !isThere(before, image));
  return JSON.stringify([...kept, ...added.map((image) => ({ ...image, uploadedById: userId }))]);
}
