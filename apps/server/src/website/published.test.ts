import type { SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { asking } from '../testing/asking';
import { World } from '../world';
import { PublishedSite, publishedSite } from './published';

const hour = 3_600_000;
const include = (part: string) => `<%- include(viewPath + 'partials/${part}.ejs' ) %>`;

it('draws matches and calendars again after an hour or a change, and nothing else', () => {
  const site = new PublishedSite('/sites/tern');
  const later = Date.now() + hour + 1000;
  const file = (outputFilename: string, content: string) => ({ outputFilename, content });
  site.put([
    file('index.ejs', include('menu') + include('homeResults')),
    file('partials/menu.ejs', ''),
    file('partials/homeResults.ejs', ''),
    file('matches.ejs', '<div class="calendar-table" caldata="/1/matches-data">'),
    file('live.ejs', `<div class="refreshDue" refresh="${later - 10}" shortcode="tern">`),
    file('cup/compCalendar.ejs', '<li class="comp-match">'),
    file('about.ejs', 'caldata'),
  ]);
  const routes = (now?: number) =>
    ['/', 'matches', 'live', 'cup/compCalendar', 'about'].flatMap((url) => site.outdated(url, now));
  expect(routes()).toEqual([]);
  expect(routes(later)).toEqual([
    'partial=partials/homeResults.ejs',
    'page=matches&np=true',
    'page=live&np=true',
    'page=cup/compCalendar&np=true',
  ]);
  expect(site.outdated('/', later + 1)).toEqual([]);
  // It couldn't be drawn just then.
  expect(site.outdated('/', later + 61_000)).toEqual(['partial=partials/homeResults.ejs']);
  site.outdateEvents();
  expect(site.outdated('/')).toEqual(['partial=partials/homeResults.ejs']);
});

it('tells the new address of a venue on the pages that lead there', async () => {
  const world = new World();
  const ask = asking(world);
  const { eventAddresses } = await ask('Gwenllian Prys-Abercrombie', 'eventFixtureAddresses', {});
  const [ground, other] = eventAddresses;
  const site = publishedSite(world, 'saltmarsh');
  const put = (url: string, template: string, locations: number[]) => {
    const record = { template, data: { locations } } as SitePage;
    const content = template === 'home' ? include('home-header') : '';
    site.put([{ outputFilename: `${url}.ejs`, content }], { since: Date.now(), people: new Set(), record });
  };
  put('index', 'home', []);
  put('find-us', 'Contact', [ground!.addressId]);
  put('tour', 'Contact', [other!.addressId]);
  site.put([{ outputFilename: 'partials/home-header.ejs', content: '' }]);
  await ask('Gwenllian Prys-Abercrombie', 'saveAddress', { address: { ...ground!, address1: '2 New Road' } });
  expect(['/', 'find-us', 'tour'].filter((url) => site.isDue(url))).toEqual(['/', 'find-us']);
  expect(site.outdated('/')).toEqual(['partial=partials/home-header.ejs']);
});

it('lists matches anew once a team is deleted, whose own went with it', async () => {
  const world = new World();
  const site = publishedSite(world, 'saltmarsh');
  site.put([
    { outputFilename: 'index.ejs', content: include('homeUpcoming') },
    { outputFilename: 'partials/homeUpcoming.ejs', content: '' },
  ]);
  expect(site.outdated('/')).toEqual([]);
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Social committee')!;
  await asking(world)('Gwenllian Prys-Abercrombie', 'deleteContactLabel', { contactLabelId: teamId });
  expect(site.outdated('/')).toEqual(['partial=partials/homeUpcoming.ejs']);
});

it('knows its pages by the addresses that their records have', () => {
  const site = new PublishedSite('/sites/tern');
  site.put(['index', '404', 'about'].map((name) => ({ outputFilename: `${name}.ejs`, content: name })));
  expect(site.pages).toEqual(['/', '/404', 'about']);
  expect(site.serve('/404')).toBe('404');
});

it('lists the news with one tag, page by page, and offers only tags that tell them apart', () => {
  const site = new PublishedSite('/sites/tern');
  const news = Array.from({ length: 14 }, (_, at) => ({
    url: `n${at}`,
    tags: 'News,Girls, boys',
    tagTitles: at ? ['News', 'Girls, boys'] : ['News'],
  }));
  site.put([
    {
      outputFilename: 'news.ejs',
      content: '<%= newsTags %>|<%= newsTag %>|<%= page %>|<%= newsJson.length %>',
    },
    { outputFilename: 'data/news_data.json', content: JSON.stringify(news) },
  ]);
  expect(site.serve('news')).toBe('Girls, boys||1|14');
  expect(site.serve('news', { tag: 'Girls, boys', listPage: 2 })).toBe('Girls, boys|Girls, boys|2|13');
  expect(site.serve('news', { tag: '<script>' })).toBe('Girls, boys||1|14');
  expect(site.serve('news', { isGone: (url) => url !== 'n0' })).toBe('||1|1');
});

it('knows when a page announces what is over', () => {
  const site = new PublishedSite('/sites/tern');
  const list = (time: string, more = '') =>
    `<ul class="list${more} upcoming" aria-label="Men"><li><time datetime="${time}">Sat</time></li></ul>`;
  const noon = Date.parse('2027-03-06T12:00Z');
  const matches = { timed: '2027-03-06T15:00+00:00', untimed: '2027-03-06' };
  for (const [name, time] of Object.entries(matches)) {
    site.put([{ outputFilename: `partials/${name}.ejs`, content: list(time, ' list-7') }]);
    site.put([{ outputFilename: `${name}.ejs`, content: include(name) }]);
  }
  site.put([{ outputFilename: 'calendar.ejs', content: list(matches.timed, ' list-default') }]);
  const due = `<div class="refreshDue" refresh="${noon + hour}" shortcode="tern">`;
  site.put([{ outputFilename: 'live.ejs', content: due }]);
  const past = (now: number) =>
    ['timed', 'untimed', 'calendar', 'live'].filter((url) => site.announcesPast(url, now));
  expect(past(noon)).toEqual([]);
  expect(past(noon + 5 * hour)).toEqual(['timed', 'live']);
  expect(past(noon + 48 * hour)).toEqual(['timed', 'untimed', 'live']);
});

it('lists an article that is back, also when another one went meanwhile', () => {
  const site = new PublishedSite('/sites/tern');
  site.put([
    { outputFilename: 'news.ejs', content: '<%= newsJson.map(({ url }) => url) %>' },
    { outputFilename: 'data/news_data.json', content: '[{ "url": "cup" }, { "url": "fair" }]' },
  ]);
  expect(site.serve('news', { isGone: (url) => url === 'cup' })).toBe('fair');
  expect(site.serve('news', { isGone: (url) => url === 'fair' })).toBe('cup');
});

it('gives nobody a page that names who refused or left, before it is drawn again', async () => {
  const world = new World();
  const ask = asking(world);
  const [wren, noor] = ['Wren Ito', 'Noor Haddad'].map((name) => world.personNamed(name).userAccountId);
  const says = (name: string, address: { publicationConsent?: boolean; photoPermission?: boolean }) => {
    const { userAccountId } = world.personNamed(name);
    const { addressId } = world.membership('saltmarsh', userAccountId)!;
    const updateFields = { address };
    const fields = { addressId, addressBookId: 101, targetUserAccountId: userAccountId, updateFields };
    return ask(name, 'updateProfile', fields);
  };
  const agrees = (publicationConsent: boolean) => says('Wren Ito', { publicationConsent });
  const site = publishedSite(world, 'saltmarsh');
  const put = (url: string, people: number[], since = Date.now() + 1) =>
    site.put([{ outputFilename: `${url}.ejs`, content: url }], { since, people: new Set(people) });
  const online = () => ['about', 'squad', 'rules'].filter((url) => site.serve(url));
  await agrees(true);
  put('about', [wren!, noor!]);
  put('squad', [noor!]);
  put('rules', []);
  const part = (content: string) => ({ outputFilename: 'partials/footer.ejs', content });
  site.put([{ outputFilename: 'contact.ejs', content: include('footer') }]);
  site.put([part('<a targetid="x">Message Wren Ito</a>')]);
  expect(site.missingParts('contact')).toEqual([]);

  await agrees(false);
  expect(online()).toEqual(['squad', 'rules']);
  // The foot of all pages names her, too.
  expect(site.missingParts('contact')).toEqual(['partials/footer.ejs']);
  expect(site.isDue('about')).toBe(true);
  // This one was begun while she could still be named.
  put('about', [wren!], Date.now() - 1000);
  expect(online()).toEqual(['squad', 'rules']);
  put('about', [wren!]);
  expect(online()).toEqual(['about', 'squad', 'rules']);
  // A photo may be shown of who agreed to be published.
  await says('Noor Haddad', { publicationConsent: true, photoPermission: true });
  await says('Noor Haddad', { photoPermission: false });
  expect(online()).toEqual(['about', 'squad', 'rules']);
  const { addresses } = directoryOf(world);
  const { addressId } = world.membership('saltmarsh', noor!)!;
  addresses.set(addressId, { ...addresses.get(addressId), publicationConsent: undefined });
  await says('Noor Haddad', { photoPermission: true });
  await says('Noor Haddad', { photoPermission: false });
  expect(online()).toEqual(['about', 'rules']);
  put('squad', [noor!]);
  world.leave('saltmarsh', noor!);
  expect(online()).toEqual(['about', 'rules']);
});
