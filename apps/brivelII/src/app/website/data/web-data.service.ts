import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import type { PublishFile, SitePage, SiteSettings } from '@common/wire/website';
import { loaded, unread } from '../render/loaded';
import { SiteLanguageService } from '../render/site-language.service';
import { SiteDraftService } from './site-draft.service';
import { plainAddress } from './site-links';
import { SiteSettingsService } from './site-settings.service';
import { isLivePage, SitesPagesService } from './sites-pages.service';

/** A page in a list of news. */
export interface NewsListItem {
  title: string;
  url: string;
  description?: string;
  thumb?: string;
  /** The titles of its tags, separated by commas. */
  tags: string;
  /** The same titles as a list, because a title can contain a comma. */
  tagTitles?: string[];
  created: string;
}

/** A page in the news of a team or section. */
export type SectionNewsItem = Pick<NewsListItem, 'title' | 'url' | 'thumb' | 'created'>;

/**
 * Selects the articles for lists of news. A list can show all pages with a certain tag, or the news of certain
 * sections.
 */
@Injectable({ providedIn: 'root' })
export class WebDataService {
  private readonly addressBook = inject(AddressBookService);
  private readonly club = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly draft = inject(SiteDraftService);
  private readonly labels = inject(ContactLabelService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly pages = inject(SitesPagesService);
  private readonly router = inject(Router);
  private readonly settings = inject(SiteSettingsService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /**
   * The articles of a news index, with the latest first. They are chosen from `pages`, or else from all pages of the
   * club.
   */
  async renderNews(index: SitePage, withDescriptions = false, pages?: SitePage[]): Promise<NewsListItem[]> {
    const all = pages ?? (await this.allPages());
    // The pages that explain the app belong to no club, so there are no settings.
    const isOfClub = !/^\/(app\/)?features/.test(this.router.url);
    const settings = isOfClub ? await this.siteSettings() : {};
    const tag = index.data.newsIndexTag;
    const chosen = tag
      ? all.filter((page) => isLivePage(page) && hasTag(page, tag))
      : await this.news(index, all);
    const cards = chosen.sort(newestFirst).map((page) => this.card(page, settings, withDescriptions));
    return isOfClub ? this.withoutEmails(cards) : cards;
  }

  /** The club's latest public articles. */
  async latestNews(settings: SiteSettings, withDescriptions = false): Promise<NewsListItem[]> {
    const pages = await this.allPages();
    const cards = pages
      .filter((page) => isNews(page) && !!page.data.createdTimestamp)
      .filter(({ data: { tags = [] } }) => {
        const isReport = tags.some(({ tagTitle }) => tagTitle.toLowerCase() === 'match report');
        return !isReport || tags.some(({ type }) => type.toLowerCase() === 'section');
      })
      .sort(newestFirst)
      .map((page) => this.card(page, settings, withDescriptions));
    return this.withoutEmails(cards);
  }

  /** The news of a section. */
  renderSectionNews(contactLabelId: number): Promise<SectionNewsItem[]> {
    return this.newsAbout(new Set([contactLabelId]));
  }

  /** The news of a team and the teams below it, in all seasons. */
  async renderTeamNews({ contactLabelId }: Pick<ContactLabel, 'contactLabelId'>): Promise<SectionNewsItem[]> {
    await firstDefinedValue(this.labels.allContactLabels);
    const below = this.labels.findSubLabels(contactLabelId).map((label) => label.contactLabelId);
    const ids = [...below, contactLabelId].flatMap((id) =>
      this.labels.allSeasonMatchingContactLabelsIds(id, true),
    );
    return this.newsAbout(new Set(ids));
  }

  private async newsAbout(ids: ReadonlySet<number>): Promise<SectionNewsItem[]> {
    const pages = await this.allPages();
    const { defaultHeaderImage } = await this.siteSettings();
    const cards = pages
      .filter(
        (page) =>
          page.template === 'News article' &&
          isForEverybody(page) &&
          page.data.tags?.some(({ tagDataId }) => tagDataId !== null && ids.has(tagDataId)),
      )
      .sort(newestFirst)
      .map(({ title, url, bannerImageUrl, data }) => ({
        title,
        url,
        thumb: cardPicture(bannerImageUrl, defaultHeaderImage),
        created: this.day(data.createdTimestamp),
      }));
    return this.withoutEmails(cards);
  }

  /** Creates the files with the articles of all news indexes, for the sites server. */
  async renderAllNewsData(): Promise<PublishFile[]> {
    const pages = await this.allPages();
    const indexes = pages.filter((page) => page.template === 'News index' && isLivePage(page));
    return Promise.all(
      indexes.map(async (page) => newsFile(page.url, await this.renderNews(page, false, pages))),
    );
  }

  /** Throws if the pages can't be loaded. Otherwise, an empty list would replace the published one. */
  private async allPages(): Promise<SitePage[]> {
    const pages = await this.pages.loadPages(this.club.getCurrentClub());
    if (!pages) throw unread('The list of pages');
    return pages;
  }

  private async siteSettings(): Promise<SiteSettings> {
    return this.draft.settings(await loaded(this.settings.getViewSiteSettings(), 'The settings'));
  }

  /** Removes members' email addresses, because the lists are public. */
  private async withoutEmails<Card extends { title: string; description?: string }>(
    cards: Card[],
  ): Promise<Card[]> {
    const texts = cards.flatMap(({ title, description = '' }) => [title, description]);
    const shown = await this.addressBook.removeMemberEmails(texts);
    return cards.map((card, place) => ({
      ...card,
      title: shown[place * 2] ?? '',
      ...(card.description !== undefined && { description: shown[place * 2 + 1] ?? '' }),
    }));
  }

  private async news({ data }: SitePage, pages: SitePage[]): Promise<SitePage[]> {
    await firstDefinedValue(this.labels.allContactLabels);
    const wanted = new Set(data.newsSectionIds);
    const isWanted = (ids: number[]) => ids.some((id) => wanted.has(id));
    return pages.filter((page) => {
      const { tags = [], createdTimestamp } = page.data;
      if (!isNews(page) || !createdTimestamp) return false;
      if (!data.incMatchReports && tags.some(({ tagTitle }) => tagTitle.toLowerCase() === 'match report')) {
        return false;
      }
      if (data.allNews && !wanted.size) return true;
      if (!wanted.size) return !tags.some(({ type }) => type === 'Section' || type === 'Team');
      return tags.some(({ type, tagDataId }) => {
        const id = tagDataId ?? undefined;
        const own = this.labels.allSeasonMatchingContactLabelsIds(id);
        if (type.toLowerCase() === 'section') return isWanted(own);
        return (
          type.toLowerCase() === 'team' &&
          !!data.incTeamsNewsSection &&
          (isWanted(own) || isWanted(this.labels.allSeasonMatchingParentSectionContactLabelIds(id)))
        );
      });
    });
  }

  private card(
    page: SitePage,
    { defaultHeaderImage }: SiteSettings,
    withDescriptions: boolean,
  ): NewsListItem {
    const { title, url, description, template, bannerImageUrl, data } = page;
    const thumb = cardPicture(bannerImageUrl, defaultHeaderImage);
    const tagTitles = data.tags?.map((tag) => this.siteLanguage.tagTitle(tag)) ?? [];
    return {
      title: this.generalUtils.isUpperCase(title) ? this.generalUtils.toTitleCase(title) : title,
      url,
      ...((withDescriptions || template !== 'News article') && { description }),
      ...(thumb && { thumb }),
      tags: tagTitles.join(','),
      tagTitles,
      created: this.day(data.createdTimestamp),
    };
  }

  private day(time: number | undefined): string {
    return time ? this.dates.toFormat(time, 'dd MMMM yyyy') : '';
  }
}

/** The file that a published page reads its articles from. */
export const newsFile = (url: string, items: readonly object[]): PublishFile => ({
  outputFilename: `/data/${plainAddress(url)}_data.json`,
  content: JSON.stringify(items),
  isPublic: false,
});

const newestFirst = (one: SitePage, other: SitePage) =>
  (other.data.createdTimestamp ?? 0) - (one.data.createdTimestamp ?? 0);

function cardPicture(own: string, usual: string | undefined): string | undefined {
  const picture = own && own !== 'null' ? own : usual;
  return picture && wellFormed(toResizedImageUrl(picture, 720));
}

/**
 * Escapes an address, because the template inserts it without escaping. Characters that are already escaped stay the
 * same.
 */
const wellFormed = (address: string): string =>
  encodeURI(address.replace(/\p{Surrogate}/gu, '')).replace(/%25(?=[\da-f]{2})/gi, '%');

/** Whether visitors can see a page in lists. Reports that were never published are left out. */
function isForEverybody(page: SitePage): boolean {
  const { isDraft, visible, eventFixtureId } = page.data;
  const isHidden = visible === 'teamOnly' || (!visible && !!eventFixtureId && !page.lastPublishedTimestamp);
  return isLivePage(page) && !isDraft && !isHidden;
}

const isNews = (page: SitePage) =>
  page.template === 'News article' &&
  !!page.title &&
  isForEverybody(page) &&
  !!page.data.tags?.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');

function hasTag({ data }: SitePage, title: string): boolean {
  return !!data.tags?.some(({ tagTitle }) => tagTitle === title);
}
