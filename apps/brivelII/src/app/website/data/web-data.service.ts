import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { firstKnown } from '@common/first-known';
import type { SitePage, SiteSettings } from '@common/wire/website';
import { ContentReaderService } from './content-reader.service';
import { isLivePage, SitesPagesService } from './sites-pages.service';

/** A page as a card on an index. */
export interface NewsListItem {
  title: string;
  url: string;
  description?: string;
  thumb?: string;
  /** Their titles, with commas. */
  tags: string;
  created: string;
}

/** What belongs to an index page: to one with a tag all that carries it, to others the news of their sections. */
@Injectable({ providedIn: 'root' })
export class WebDataService {
  private readonly club = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly labels = inject(ContactLabelService);
  private readonly pages = inject(SitesPagesService);
  private readonly reader = inject(ContentReaderService);
  private readonly router = inject(Router);
  private readonly utils = inject(GeneralUtilsService);

  /** The newest first. Chooses from the club's pages, unless others are given. */
  async renderNews(index: SitePage, withDescriptions = false, pages?: SitePage[]): Promise<NewsListItem[]> {
    const all = pages ?? ((await this.pages.loadPages(this.club.getCurrentClub())) || []);
    // The pages that explain the app are of no club.
    const settings = /^\/(app\/)?features/.test(this.router.url)
      ? {}
      : await this.reader.getSettings(this.club.getCurrentClub());
    const tag = index.data.newsIndexTag;
    const chosen = tag
      ? all.filter((page) => isLivePage(page) && hasTag(page, tag))
      : await this.news(index, all);
    return chosen
      .sort((one, other) => (other.data.createdTimestamp ?? 0) - (one.data.createdTimestamp ?? 0))
      .map((page) => this.card(page, settings, withDescriptions));
  }

  private async news({ data }: SitePage, pages: SitePage[]): Promise<SitePage[]> {
    await firstKnown(this.labels.allContactLabels);
    const wanted = new Set(data.newsSectionIds);
    const isWanted = (ids: number[]) => ids.some((id) => wanted.has(id));
    return pages.filter((page) => {
      const { tags = [], isDraft, visible, createdTimestamp } = page.data;
      if (page.template !== 'News article' || isDraft || !page.title || visible === 'teamOnly') return false;
      if (!isLivePage(page) || !createdTimestamp) return false;
      if (!tags.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News')) return false;
      if (!data.incMatchReports && tags.some(({ tagTitle }) => tagTitle.toLowerCase() === 'match report')) {
        return false;
      }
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
    const hasBanner = bannerImageUrl && bannerImageUrl !== 'null';
    const thumb = hasBanner ? bannerImageUrl : defaultHeaderImage;
    return {
      title: this.utils.isUpperCase(title) ? this.utils.toTitleCase(title) : title,
      url,
      ...((withDescriptions || template !== 'News article') && { description }),
      ...(thumb && { thumb }),
      tags: data.tags?.map(({ tagTitle }) => tagTitle).join(',') ?? '',
      created: data.createdTimestamp ? this.dates.toFormat(data.createdTimestamp, 'dd MMMM yyyy') : '',
    };
  }
}

function hasTag({ data }: SitePage, title: string): boolean {
  return !!data.tags?.some(({ tagTitle }) => tagTitle === title);
}
