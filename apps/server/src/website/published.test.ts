/*
 * Checks when published pages count as outdated, how addresses map to templates, how news lists
 * are filtered, and when pages that name a member disappear. Tests that change a club get their
 * site from `publishedSite`, because the listeners on the world reach only sites registered there;
 * the others construct a site directly. The clock stands still unless a test moves it, so the
 * order of drawings and changes is exact.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { requestSender } from '../testing/asking';
import { World } from '../world';
import { PublishedSite, publishedSite } from './published';

// Only `Date` is faked, so requests that wait for real timers or promises can still finish.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());
/**
 * A file drawn in the same millisecond as a change counts as outdated, so drawings and changes
 * need different times.
 */
const pass = () => void vi.setSystemTime(Date.now() + 1000);
/**
 * The spelling matters: the site finds the parts of a page by searching for `include(viewPath +
 * '`.
 */
const include = (part: string) => `<%- include(viewPath + 'partials/${part}.ejs' ) %>`;

it('draws pages again after changes in the club and at the end of the day', async () => {
  const world = new World();
  const ask = requestSender(world);
  const site = publishedSite(world, 'saltmarsh');
  // Draws the page and its menu between two steps of the clock, later than any earlier change and
  // earlier than the next one.
  const put = () => {
    pass();
    site.storeFiles([{ outputFilename: 'index.ejs', content: include('menu') }]);
    site.storeFiles([{ outputFilename: 'partials/menu.ejs', content: '' }]);
    pass();
  };
  // The first item is about the page itself, the rest are its outdated parts, so `[false]` means
  // that nothing has to be drawn again.
  const due = (since?: number) => [site.isPageOutdated('/', since), ...site.findOutdatedParts('/', since)];
  const { eventAddresses } = await ask('Gwenllian Prys-Abercrombie', 'eventFixtureAddresses', {});
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Social committee')!;
  put();
  expect([due(), due(Date.now())]).toEqual([[false], [true, 'partials/menu.ejs']]);
  // These drawings name no members and `due()` passes no time, so the result can only change if
  // the request makes the site call `markAsChanged`.
  for (const change of [
    () =>
      ask('Gwenllian Prys-Abercrombie', 'saveAddress', {
        address: { ...eventAddresses[0]!, address1: '2 New Road' },
      }),
    () => ask('Gwenllian Prys-Abercrombie', 'deleteContactLabel', { contactLabelId: teamId }),
  ]) {
    put();
    expect(due()).toEqual([false]);
    await change();
    expect(due()).toEqual([true, 'partials/menu.ejs']);
  }
  // Without this step, the page would be outdated because of the last change, and the test
  // wouldn't prove that its time has expired.
  pass();
  // The list of today’s matches contains the time until which it is valid.
  const live = `<div class="refreshDue" refresh="${Date.now() - 1}" shortcode="saltmarsh">`;
  site.storeFiles([{ outputFilename: 'live.ejs', content: live }]);
  expect(site.isPageOutdated('live')).toBe(true);
});

it('finds pages by the addresses in their records', () => {
  const site = new PublishedSite('/sites/tern');
  site.storeFiles(
    ['index', '404', 'about'].map((name) => ({ outputFilename: `${name}.ejs`, content: name })),
  );
  expect(site.pageUrls).toEqual(['/', '/404', 'about']);
  expect(site.createPageForVisitor('/404')).toBe('404');
});

it('lists the news with one tag page by page, and offers only tags that distinguish the articles', () => {
  const site = new PublishedSite('/sites/tern');
  // The tag "Girls, boys" contains a comma, so splitting `tags` would break it in two; `tagTitles`
  // has to take precedence. Only `n0` lacks this tag.
  const news = Array.from({ length: 14 }, (_, at) => ({
    url: `n${at}`,
    tags: 'News,Girls, boys',
    tagTitles: at ? ['News', 'Girls, boys'] : ['News'],
  }));
  site.storeFiles([
    {
      outputFilename: 'news.ejs',
      content: '<%= newsTags %>|<%= newsTag %>|<%= page %>|<%= newsJson.length %>',
    },
    { outputFilename: 'data/news_data.json', content: JSON.stringify(news) },
  ]);
  // All 14 entries have "News", so it isn't offered. The template receives the whole list, not
  // just the 12 entries of a page.
  expect(site.createPageForVisitor('news')).toBe('Girls, boys||1|14');
  // 13 entries have the tag, which makes ceil(13 / 12) = 2 pages, so page 2 exists.
  expect(site.createPageForVisitor('news', { tag: 'Girls, boys', listPage: 2 })).toBe(
    'Girls, boys|Girls, boys|2|13',
  );
  expect(site.createPageForVisitor('news', { tag: '<script>' })).toBe('Girls, boys||1|14');
  // Only `n0` is left, and a tag that all remaining entries share is no longer useful.
  expect(site.createPageForVisitor('news', { isUnavailable: (url) => url !== 'n0' })).toBe('||1|1');
});

it('lists a restored article, even if another one was removed in the meantime', () => {
  const site = new PublishedSite('/sites/tern');
  site.storeFiles([
    { outputFilename: 'news.ejs', content: '<%= newsJson.map(({ url }) => url) %>' },
    { outputFilename: 'data/news_data.json', content: '[{ "url": "cup" }, { "url": "fair" }]' },
  ]);
  // Both calls have the same page number, tag and number of entries. Only the entries' addresses
  // in the cache key keep the second call from returning "fair" again.
  expect(site.createPageForVisitor('news', { isUnavailable: (url) => url === 'cup' })).toBe('fair');
  expect(site.createPageForVisitor('news', { isUnavailable: (url) => url === 'fair' })).toBe('cup');
});

it('hides pages that name a person who has refused or left, and keeps all others online', async () => {
  const world = new World();
  const ask = requestSender(world);
  const wren = world.personNamed('Wren Ito').userAccountId;
  const { addressId } = world.membership('saltmarsh', wren)!;
  const says = (address: { publicationConsent: boolean }) => {
    const fields = { addressId, addressBookId: 101, targetUserAccountId: wren, updateFields: { address } };
    return ask('Wren Ito', 'updateProfile', fields);
  };
  const site = publishedSite(world, 'saltmarsh');
  // `since` is when the drawing started, which can be earlier than when its files are stored.
  const put = (since = Date.now()) => {
    const people = new Set([wren]);
    site.storeFiles([{ outputFilename: 'about.ejs', content: `Wren${include('footer')}` }], {
      startedAt: since,
      namedUserIds: people,
    });
    site.storeFiles([{ outputFilename: 'partials/footer.ejs', content: ' Ito' }], {
      startedAt: since,
      namedUserIds: people,
    });
    site.storeFiles([{ outputFilename: 'rules.ejs', content: 'Play fair' }], {
      startedAt: since,
      namedUserIds: new Set(),
    });
    // Stored without a drawing, this page names nobody itself; only its footer can hide it.
    site.storeFiles([{ outputFilename: 'contact.ejs', content: include('footer') }]);
  };
  await says({ publicationConsent: true });
  for (const change of [
    () => says({ publicationConsent: false }),
    async () => world.leaveClub('saltmarsh', wren),
  ]) {
    pass();
    put();
    expect(site.createPageForVisitor('about')).toBe('Wren Ito');
    const begun = Date.now();
    pass();
    await change();
    expect([site.createPageForVisitor('about'), site.isPageOutdated('about')]).toEqual([undefined, true]);
    // Hiding a member doesn't mark the whole site as changed, so a page that names nobody needn't
    // be drawn again.
    expect([site.createPageForVisitor('rules'), site.isPageOutdated('rules')]).toEqual(['Play fair', false]);
    // The footer of all pages also names Wren Ito.
    expect([site.canShowPage('contact'), site.findOutdatedParts('contact')]).toEqual([
      false,
      ['partials/footer.ejs'],
    ]);
    // This page was started before Wren Ito was hidden, so it may still name her.
    put(begun);
    expect(site.createPageForVisitor('about')).toBeUndefined();
    // A drawing started in the same millisecond as the hiding would still count as too old.
    pass();
    put();
    // The time of the drawing decides, not the member's present consent or membership, which is
    // why the page is back.
    expect(site.createPageForVisitor('about')).toBe('Wren Ito');
  }
});
