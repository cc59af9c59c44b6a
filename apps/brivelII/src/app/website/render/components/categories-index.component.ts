/*
 * Builds one section for each help topic that has a page, with a few articles and a link to the
 * rest. `loadData` matches a fixed list of addresses with the website's pages, fetches the news of
 * each match and then sets the signal that the template loops over. The order of the sections
 * comes from the fixed list, not from the list of pages.
 */
import { Component, inject, signal } from '@angular/core';
import type { SitePage } from '@common/wire/website';
import { withoutLeadingSlash } from '../../data/site-links';
import { type NewsListItem, WebDataService } from '../../data/web-data.service';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { NewsCardComponent } from '../news-card.component';
import { linkAddress } from '../site-address';
import { SiteBannerComponent } from '../site-banner.component';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteWordPipe } from '../site-word.pipe';

/** The addresses of the pages with the help topics, in the order in which they are shown. */
const CATEGORY_PATHS = [
  'gettingStarted',
  'eventnewspage',
  'finances',
  'managingyourmembers',
  'comms',
  'brivelSites',
  'other',
];

/**
 * The link "All" in the section's caption leads to the topic's own page.
 */
const ARTICLES_PER_CATEGORY = 6;

/**
 * Pairs the page of a topic, which supplies the title and the link, with the articles listed below
 * it.
 */
interface Category {
  catPage: SitePage;
  newsData: NewsListItem[];
}

/** Lists the topics of the product's help, each with its latest articles. */
@Component({
  selector: 'app-categories-index',
  imports: [NewsCardComponent, SiteBannerComponent, SiteFrameComponent, SiteWordPipe],
  template: `
    <app-site-frame>
      <section class="news" id="content">
        <app-site-banner [page]="page()" [siteSettings]="siteSettings()" [club]="club()" />
        @for (category of catPagesData(); track category.catPage.url) {
          <div class="section">
            <div class="caption">
              <p role="heading" aria-level="2">{{ category.catPage.title }}</p>
              @if (categoryUrl(category.catPage); as href) {
                <a [attr.href]="href"
                  ><span>{{ 'All' | siteWord }}</span> <i class="icon-arrow-right"></i
                ></a>
              }
            </div>
            <div>
              <div class="list-news">
                @for (item of category.newsData; track item.url) {
                  <app-news-card [item]="item" />
                }
              </div>
            </div>
          </div>
        }
      </section>
    </app-site-frame>
  `,
})
export class CategoriesIndexComponent extends SitePageComponent {
  private readonly webPages = inject(WebPagesService);
  private readonly webDataService = inject(WebDataService);

  readonly bodyClass = 'news-page';
  /**
   * Stays empty until all topics are loaded, so the template never shows only some of them.
   */
  protected readonly catPagesData = signal<Category[]>([]);

  override async loadData(): Promise<void> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const categories: Category[] = [];
    for (const path of CATEGORY_PATHS) {
      // The leading slash is ignored in the comparison, but upper and lower case matter. If two
      // pages have the same address, the first one is used.
      const catPage = pages.find(({ url }) => withoutLeadingSlash(url) === path);
      // A topic without a page is skipped without an error. For example, if "finances" is missing,
      // the other six can still be shown.
      if (catPage) {
        // The topics are loaded one after the other, so they are added in the order of
        // `CATEGORY_PATHS`. If one of these calls fails, `loadData` fails too and no topic is set.
        const news = await this.webDataService.renderNewsWithDescriptions(catPage, pages);
        categories.push({ catPage, newsData: news.slice(0, ARTICLES_PER_CATEGORY) });
      }
    }
    this.catPagesData.set(categories);
  }

  /**
   * If this returns null, the section has no link "All" but still shows its title and articles.
   */
  protected categoryUrl({ url }: SitePage): string | null {
    return linkAddress({ page: url });
  }
}
