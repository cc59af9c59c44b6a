/*
 * Checks which articles `WebDataService` puts into lists of news, in which order, and how it
 * cleans their titles and picture addresses. The tests share one list of pages, and `dataOf`
 * builds the service around a function that loads pages, with fakes for most of what it depends
 * on. The router's address isn't one of the features pages, so settings are loaded and email
 * addresses are removed in these tests.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import type { PageTag, SitePage, SitePageData } from '@common/wire/website';
import { provideTranslateService } from '@ngx-translate/core';
import { DateTime } from 'luxon';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { SiteLanguageService } from '../render/site-language.service';
import { SiteSettingsService } from './site-settings.service';
import { SitesPagesService } from './sites-pages.service';
import { WebDataService } from './web-data.service';

/**
 * Plain labels keep `tagDataId` at null, while tags for sections and teams carry the id that the
 * season lookups below use.
 */
const tag = (type: string, tagTitle: string, tagDataId: number | null = null): PageTag => ({
  type,
  tagTitle,
  tagDataId,
});
const news = tag('label', 'News');
/**
 * Each new page is dated one day after the previous one, so the expected lists show the pages in
 * reverse order of creation.
 */
let day = 1;
/**
 * The text "null" as the picture makes `thumbnailUrl` fall back to the default picture. Values in
 * `data` and `more` replace the defaults.
 */
const page = (title: string, tags: PageTag[], data: SitePageData = {}, more: Partial<SitePage> = {}) =>
  ({
    title,
    url: title,
    description: `About ${title}`,
    template: 'News article',
    bannerImageUrl: 'null',
    data: { tags, createdTimestamp: Date.UTC(2024, 2, day++), ...data },
    ...more,
  }) as SitePage;

/**
 * "Draft", "For the team" and "Gone" carry the news tag, but must not appear in a list. "CLUB DAY"
 * is a draft with another template and no news tag, so it can only be found through an index with
 * its own tag, which checks neither.
 */
const pages = [
  page('Cup', [news]),
  page('Draft', [news], { isDraft: true }),
  page('For the team', [news], { visible: 'teamOnly' }),
  page('Gone', [news], {}, { deleted: 5 }),
  page('Report', [news, tag('label', 'MATCH report')]),
  page('Old juniors', [news, tag('Section', 'Juniors', 11)]),
  page('Otters', [news, tag('team', 'Otters', 20)]),
  page('CLUB DAY', [news, tag('label', 'Coaching')], { isDraft: true }, { template: 'Information' }),
];

/** Section 12 is the copy of section 11 for the current season, and team 20 belongs to it. */
const seasons: Record<number, number[]> = { 11: [11, 12], 12: [11, 12], 20: [20] };

/**
 * The test module can't be configured again once a service was injected, so each test calls this
 * once. A loader that returns false stands for a failed load.
 */
function dataOf(loadPages: () => Promise<SitePage[] | false>): WebDataService {
  TestBed.configureTestingModule({
    providers: [
      {
        provide: AddressBookService,
        useValue: {
          removeMemberEmails: async (texts: string[]) => texts.map((text) => text.replace('ann@a.b', '')),
        },
      },
      { provide: ClubService, useValue: { getCurrentClub: () => ({}) } },
      {
        provide: SiteSettingsService,
        useValue: { getViewSiteSettings: () => of({ defaultHeaderImage: 'ground' }) },
      },
      {
        provide: ContactLabelService,
        useValue: {
          allContactLabels: of([]),
          // Label tags have no id, so this lookup returns an empty list for them and they match no
          // section.
          allSeasonMatchingContactLabelsIds: (id: number) => seasons[id] ?? [],
          allSeasonMatchingParentSectionContactLabelIds: (id: number) => (id === 20 ? [11, 12] : []),
        },
      },
      {
        provide: DateTimeService,
        useValue: { toFormat: (time: number, format: string) => DateTime.fromMillis(time).toFormat(format) },
      },
      provideTranslateService(),
      { provide: Router, useValue: { url: '/app/club' } },
      { provide: SiteLanguageService, useValue: { tagTitle: ({ tagTitle }: PageTag) => tagTitle } },
      { provide: SitesPagesService, useValue: { loadPages } },
    ],
  });
  return TestBed.inject(WebDataService);
}

/**
 * A bare object with `data` is enough as the index, because `renderNews` reads nothing else from
 * it.
 */
async function titles(data: SitePageData): Promise<string[]> {
  const found = await dataOf(async () => pages).renderNews({ data } as SitePage);
  // The pages are shown on the club's own domain, so the pictures need complete addresses.
  expect(found.every(({ thumb }) => thumb === toMediaUrl('ground'))).toBe(true);
  return found.map(({ title }) => title);
}

// For section 12, the tag of "Old juniors" has id 11, which gives the ids 11 and 12 and so
// matches. "Otters" has id 20, which gives just 20, so it is listed only with
// `incTeamsNewsSection`, through its parents 11 and 12. The last title is changed to "Club Day"
// because it was all in capitals.
it.each<[string, SitePageData, string[]]>([
  ['of the whole club', {}, ['Otters', 'Cup']],
  ['with match reports', { incMatchReports: true }, ['Otters', 'Report', 'Cup']],
  ['of all its sections and teams', { allNews: true }, ['Otters', 'Old juniors', 'Cup']],
  ['of a section, including its previous season', { newsSectionIds: [12] }, ['Old juniors']],
  [
    'of a section and its teams',
    { newsSectionIds: [12], incTeamsNewsSection: true },
    ['Otters', 'Old juniors'],
  ],
  ['with one tag, whatever it is', { newsIndexTag: 'Coaching' }, ['Club Day']],
])('lists the news %s, with the latest first', async (_, index, expected) => {
  expect(await titles(index)).toEqual(expected);
});

// Both methods load the pages through `loadAllPages`, which throws on false instead of returning
// an empty list.
it('fails if the pages cannot be loaded, so that the published list is kept', async () => {
  const data = dataOf(async () => false);
  await expect(data.renderNews({ data: {} } as SitePage)).rejects.toThrow('unread');
  await expect(data.renderSectionNews(12)).rejects.toThrow('unread');
});

it('escapes the cards’ addresses for style sheets, and removes members’ email addresses', async () => {
  const picture = (bannerImageUrl: string) =>
    page('Ask ann@a.b', [news], {}, { bannerImageUrl: `https://a.b/${bannerImageUrl}` });
  // In the first name, `encodeURI` turns "% " into "%25%20", and "%25" stays because no two hex
  // digits follow it. In the second, "%20" becomes "%2520" and is changed back, so it isn't
  // escaped twice.
  const odd = ['50% off.png', 'a%20b.png', 'say "ñ".png'].map(picture);
  const found = await dataOf(async () => odd).renderNews({ data: {} } as SitePage);
  // The newest page comes first, so the list is reversed to match the order of the names above.
  expect(found.map(({ thumb }) => thumb?.replace('https://a.b/', '')).reverse()).toEqual([
    '50%25%20off.png',
    'a%20b.png',
    'say%20%22%C3%B1%22.png',
  ]);
  expect(found.map(({ title }) => title).join()).not.toContain('ann@');
});
