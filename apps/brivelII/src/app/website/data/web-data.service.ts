import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import type { PageTag, PublishFile, SitePage, SitePageData, SiteSettings } from '@common/wire/website';
import { createLoadingError, waitForData } from '../render/loaded';
import { SiteLanguageService } from '../render/site-language.service';
import { SiteDraftService } from './site-draft.service';
import { withoutLeadingSlash } from './site-links';
import { SiteSettingsService } from './site-settings.service';
import { isLivePage, SitesPagesService } from './sites-pages.service';

const THUMBNAIL_WIDTH_PX = 720;

/** A page in a list of news. */
export interface NewsListItem {
  title: string;
  url: string;
  description?: string;
  thumb?: string;
  /** The titles of the page's tags, separated by commas. */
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
@Service()
export class WebDataService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly draft = inject(SiteDraftService);
  private readonly labels = inject(ContactLabelService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly pageRecords = inject(SitesPagesService);
  private readonly router = inject(Router);
  private readonly settings = inject(SiteSettingsService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /**
   * The articles of a news index, with the latest first. They are chosen from `pages`, or else from all pages of the
   * club.
   */
  async renderNews(index: SitePage, withDescriptions = false, pages?: SitePage[]): Promise<NewsListItem[]> {
    const allPages = pages ?? (await this.loadAllPages());
    // The pages about the app's features belong to no club, so they have no settings.
    const isOfClub = !/^\/(app\/)?features/.test(this.router.url);
    const settings = isOfClub ? await this.loadSettings() : {};
    const tag = index.data.newsIndexTag;
    const articles = tag
      ? allPages.filter((page) => isLivePage(page) && hasTag(page, tag))
      : await this.filterSectionNews(index, allPages);
    const items = articles.sort(byNewest).map((page) => this.toNewsItem(page, settings, withDescriptions));
    return isOfClub ? this.removeMemberEmails(items) : items;
  }

  /** The articles of a news index with their descriptions, chosen from `pages`. */
  renderNewsWithDescriptions(index: SitePage, pages: SitePage[]): Promise<NewsListItem[]> {
    return this.renderNews(index, true, pages);
  }

  /** The club's latest public articles. */
  async latestNews(settings: SiteSettings, { withDescriptions = false } = {}): Promise<NewsListItem[]> {
    const pages = await this.loadAllPages();
    const articles = pages.filter((page) => {
      const { tags = [], createdTimestamp } = page.data;
      if (!isPublicNews(page) || !createdTimestamp) return false;
      // Match reports only appear here if they are tagged with a section.
      const hasSection = tags.some(({ type }) => type.toLowerCase() === 'section');
      return hasSection || !tags.some(isMatchReportTag);
    });
    const items = articles.sort(byNewest).map((page) => this.toNewsItem(page, settings, withDescriptions));
    return this.removeMemberEmails(items);
  }

  renderSectionNews(contactLabelId: number): Promise<SectionNewsItem[]> {
    return this.loadNewsAboutLabels(new Set([contactLabelId]));
  }

  /** The news of a team and the teams below it, in all seasons. */
  async renderTeamNews({ contactLabelId }: Pick<ContactLabel, 'contactLabelId'>): Promise<SectionNewsItem[]> {
    await firstDefinedValue(this.labels.allContactLabels);
    const teamsBelow = this.labels.findSubLabels(contactLabelId);
    const teamIds = [...teamsBelow.map((team) => team.contactLabelId), contactLabelId];
    const idsOfAllSeasons = teamIds.flatMap((id) => this.labels.allSeasonMatchingContactLabelsIds(id, true));
    return this.loadNewsAboutLabels(new Set(idsOfAllSeasons));
  }

  /** Loads the articles that are tagged with one of these teams or sections. */
  private async loadNewsAboutLabels(labelIds: ReadonlySet<number>): Promise<SectionNewsItem[]> {
    const pages = await this.loadAllPages();
    const { defaultHeaderImage } = await this.loadSettings();
    const articles = pages.filter((page) => {
      const isArticle = page.template === 'News article' && isListedPublicly(page);
      return (
        isArticle && page.data.tags?.some(({ tagDataId }) => tagDataId !== null && labelIds.has(tagDataId))
      );
    });
    const items = articles.sort(byNewest).map(({ title, url, bannerImageUrl, data }) => ({
      title,
      url,
      thumb: thumbnailUrl(bannerImageUrl, defaultHeaderImage),
      created: this.formatDay(data.createdTimestamp),
    }));
    return this.removeMemberEmails(items);
  }

  /** Creates the files with the articles of all news indexes, for the sites server. */
  async renderAllNewsData(): Promise<PublishFile[]> {
    const pages = await this.loadAllPages();
    const newsIndexes = pages.filter((page) => page.template === 'News index' && isLivePage(page));
    const createFile = async (newsIndex: SitePage) => {
      const articles = await this.renderNews(newsIndex, false, pages);
      return createNewsFile(newsIndex.url, articles);
    };
    return Promise.all(newsIndexes.map(createFile));
  }

  /** Throws if the pages can't be loaded. Otherwise, an empty list would replace the published news. */
  private async loadAllPages(): Promise<SitePage[]> {
    const pages = await this.pageRecords.loadPages(this.clubs.getCurrentClub());
    if (!pages) throw createLoadingError('The list of pages');
    return pages;
  }

  /** Loads the website's settings, including the webmaster's unsaved changes in the preview. */
  private async loadSettings(): Promise<SiteSettings> {
    const settings = await waitForData(this.settings.getViewSiteSettings(), 'The settings');
    return this.draft.applyToSettings(settings);
  }

  /** Removes members' email addresses, because the lists are public. */
  private async removeMemberEmails<Item extends { title: string; description?: string }>(
    items: Item[],
  ): Promise<Item[]> {
    const texts = items.flatMap(({ title, description = '' }) => [title, description]);
    const cleanTexts = await this.addressBook.removeMemberEmails(texts);
    return items.map((item, index) => {
      // `texts` contains two texts for each item: the title and the description.
      const title = cleanTexts[index * 2] ?? '';
      const description = cleanTexts[index * 2 + 1] ?? '';
      return { ...item, title, ...(item.description !== undefined && { description }) };
    });
  }

  /** Selects the articles for a news index that has no tag of its own, but shows the news of certain sections. */
  private async filterSectionNews({ data }: SitePage, pages: SitePage[]): Promise<SitePage[]> {
    await firstDefinedValue(this.labels.allContactLabels);
    return pages.filter((page) => {
      const { tags = [], createdTimestamp } = page.data;
      return isPublicNews(page) && !!createdTimestamp && this.isListedInIndex(tags, data);
    });
  }

  /** Whether a news index with these settings lists an article with these tags. */
  private isListedInIndex(tags: readonly PageTag[], indexSettings: SitePageData): boolean {
    const { incMatchReports, incTeamsNewsSection, allNews, newsSectionIds } = indexSettings;
    if (!incMatchReports && tags.some(isMatchReportTag)) return false;
    if (!newsSectionIds?.length) {
      const isAboutTeam = tags.some(({ type }) => type === 'Section' || type === 'Team');
      return !!allNews || !isAboutTeam;
    }
    return tags.some((tag) => this.isAboutSections(tag, newsSectionIds, !!incTeamsNewsSection));
  }

  /** Whether a tag stands for one of these sections, or for one of their teams if `withTeams` is true. */
  private isAboutSections(
    { type, tagDataId }: PageTag,
    sectionIds: readonly number[],
    withTeams: boolean,
  ): boolean {
    const labelId = tagDataId ?? undefined;
    const isIncluded = (ids: number[]) => ids.some((id) => sectionIds.includes(id));
    const isSectionItself = isIncluded(this.labels.allSeasonMatchingContactLabelsIds(labelId));
    if (type.toLowerCase() === 'section') return isSectionItself;
    if (type.toLowerCase() !== 'team' || !withTeams) return false;

    const parentIds = this.labels.allSeasonMatchingParentSectionContactLabelIds(labelId);
    return isSectionItself || isIncluded(parentIds);
  }

  private toNewsItem(
    page: SitePage,
    { defaultHeaderImage }: SiteSettings,
    withDescriptions: boolean,
  ): NewsListItem {
    const { title, url, description, template, bannerImageUrl, data } = page;
    const thumb = thumbnailUrl(bannerImageUrl, defaultHeaderImage);
    const tagTitles = data.tags?.map((tag) => this.siteLanguage.tagTitle(tag)) ?? [];
    return {
      title: this.generalUtils.isUpperCase(title) ? this.generalUtils.toTitleCase(title) : title,
      url,
      ...((withDescriptions || template !== 'News article') && { description }),
      ...(thumb && { thumb }),
      tags: tagTitles.join(','),
      tagTitles,
      created: this.formatDay(data.createdTimestamp),
    };
  }

  private formatDay(time: number | undefined): string {
    return time ? this.dates.toFormat(time, 'dd MMMM yyyy') : '';
  }
}

/** The file from which a published page reads its articles. */
export const createNewsFile = (url: string, items: readonly object[]): PublishFile => ({
  outputFilename: `/data/${withoutLeadingSlash(url)}_data.json`,
  content: JSON.stringify(items),
  isPublic: false,
});

const byNewest = (first: SitePage, second: SitePage) =>
  (second.data.createdTimestamp ?? 0) - (first.data.createdTimestamp ?? 0);

const isMatchReportTag = ({ tagTitle }: PageTag) => tagTitle.toLowerCase() === 'match report';

/** The address of a small version of a page's picture, or else of the website's default picture. */
function thumbnailUrl(pageImage: string, defaultImage: string | undefined): string | undefined {
  // Some records contain the text "null" in place of an address.
  const hasPageImage = pageImage && pageImage !== 'null';
  const image = hasPageImage ? pageImage : defaultImage;
  return image && escapeUrl(toResizedImageUrl(image, THUMBNAIL_WIDTH_PX));
}

/**
 * Escapes an address, because the template inserts it without escaping. Characters that are already escaped stay the
 * same.
 */
const escapeUrl = (address: string): string =>
  encodeURI(address.replace(/\p{Surrogate}/gu, '')).replace(/%25(?=[\da-f]{2})/gi, '%');

/**
 * Whether a page may appear in public lists. Drafts, internal reports and reports that were never published may not.
 */
function isListedPublicly(page: SitePage): boolean {
  const { isDraft, visible, eventFixtureId } = page.data;
  const isUnpublishedReport = !visible && !!eventFixtureId && !page.lastPublishedTimestamp;
  const isHidden = visible === 'teamOnly' || isUnpublishedReport;
  return isLivePage(page) && !isDraft && !isHidden;
}

function isPublicNews(page: SitePage): boolean {
  const hasNewsTag = page.data.tags?.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');
  return page.template === 'News article' && !!page.title && isListedPublicly(page) && !!hasNewsTag;
}

function hasTag({ data }: SitePage, title: string): boolean {
  return !!data.tags?.some(({ tagTitle }) => tagTitle === title);
}
