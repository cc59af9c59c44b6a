/*
 * Checks the rules that a webmaster's input has to meet, for email lists and for titles and
 * descriptions in search results, and the addresses under which a website is reachable. The
 * functions are called directly with small records, without Angular's injection.
 */
import { clubWebsiteUrl } from '@app/shared/data/club-website-url';
import type { SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import { checkEmailLists, toEmailListRows } from './email-lists';
import { reviewPagesForSearch } from './seo-review';
import { publicPageUrl } from './site-links';

/**
 * A row as it is before the check, which fills in `error` and `invalidEmail`.
 */
const row = (label: string, emails: string) => ({ label, emails, error: '', invalidEmail: '' });

// Each row contains the title, the entered lists and the lists to be saved. `undefined` means that
// the input is rejected as a whole, even if other rows are valid.
it.each([
  [
    'removes special characters from names',
    [row('First team!', 'a@b.co, c@d.co')],
    { Firstteam: ['a@b.co', 'c@d.co'] },
  ],
  [
    'merges lists with the same name',
    [row('Coaches', 'a@b.co'), row('Coaches:', 'c@d.co')],
    { Coaches: ['a@b.co', 'c@d.co'] },
  ],
  ['keeps Spanish letters in names', [row('Secretaría', 'a@b.co')], { Secretaría: ['a@b.co'] }],
  ['keeps a single list without a name', [row('', 'a@b.co')], { general: ['a@b.co'] }],
  ['leaves out an empty first list', [row('', ''), row('x', 'c@d.co')], { x: ['c@d.co'] }],
  [
    'accepts addresses with a plus, an apostrophe or an accent',
    [row('x', "a+web@b.co, d.o'neil@b.co, info@muñoz.es")],
    { x: ['a+web@b.co', "d.o'neil@b.co", 'info@muñoz.es'] },
  ],
  ['leaves out a new list that is still blank', [row('x', 'a@b.co'), row('', '')], { x: ['a@b.co'] }],
  ['rejects an extra comma', [row('x', 'a@b.co, ')], undefined],
  ['rejects further lists without a name', [row('x', 'a@b.co'), row('?', 'c@d.co')], undefined],
])('%s', (_, rows, lists) => expect(checkEmailLists(rows).lists).toEqual(lists));

it('waits for the first email address of a new list before it shows an error', () => {
  const rows = [row('general', 'a@b.co'), row('Juniors', '')];
  const errorsOf = (checked: ReturnType<typeof checkEmailLists>) => checked.rows.map(({ error }) => error);
  const whileEditing = checkEmailLists(rows, { isEditing: true });
  // While the person is typing, no error is shown, but there are no lists to save yet either.
  expect([errorsOf(whileEditing), whileEditing.lists]).toEqual([['', ''], undefined]);
  expect(errorsOf(checkEmailLists(rows))).toEqual(['', 'website.settings.noEmail']);
});

it('names the invalid email address', () => {
  const [checked] = checkEmailLists(toEmailListRows({ general: ['a@b.co', 'me'] })).rows;
  expect(checked).toMatchObject({ error: 'website.settings.wrongEmail', invalidEmail: 'me' });
});

it('finds duplicate titles and descriptions that are too short', () => {
  const page = (url: string, title: string, length: number) =>
    ({ url, title, pageName: title, description: 'x'.repeat(length) }) as SitePage;
  // The lengths lie on both sides of the limits: 79 is very short, 119 is short, 120 is enough,
  // and 0 means that there is no description.
  const pages = [page('a', 'News', 79), page('b', 'News', 119), page('/', 'Home', 120), page('c', 'Us', 0)];
  const rows = reviewPagesForSearch(pages, 'Our club', (title) => `${title} | Our club`);
  // The rows are sorted by address, so the home page comes first. Of two equal titles, only the
  // second one is reported.
  expect(rows.map((one) => [one.pageObj.url, one.titleError, one.descriptionError])).toEqual([
    ['/', '', ''],
    ['a', '', 'website.seo.veryShort'],
    ['b', 'website.seo.twice', 'website.seo.short'],
    ['c', '', 'website.seo.none'],
  ]);
  // The home page's main heading is the club's name, not its title 'Home'.
  expect(rows[0]?.h1).toBe('Our club');
});

it('uses the club’s own domain for shared pages once it is live', () => {
  const setup = { domain: 'tern.example' };
  const live = { club: 'tern', sitesData: { status: 'AWSREADY', setup } };
  expect(publicPageUrl(live, '/')).toBe('https://www.tern.example/');
  expect(publicPageUrl(live, '/news/cup')).toBe('https://www.tern.example/news/cup');
  // A domain alone isn't enough: without the status 'AWSREADY', the address on the sites server is
  // used.
  expect(publicPageUrl({ club: 'tern', sitesData: { setup } }, 'about')).toMatch(/\/sites\/tern\/about$/);
  // In the app, the link to the website has the same address. Until the domain is live, it leads to the address that
  // the club has entered for its website.
  const named = { club: 'tern', websiteDomain: 'old.example' };
  expect(clubWebsiteUrl({ ...named, ...live })).toBe('https://www.tern.example/');
  expect(clubWebsiteUrl(named)).toBe('https://old.example/');
  // The text 'null' counts as no address.
  expect(clubWebsiteUrl({ ...named, websiteDomain: 'null' })).toBeUndefined();
});
