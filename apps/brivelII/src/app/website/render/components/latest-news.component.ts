import { Component, computed, inject, signal } from '@angular/core';
import { Environment } from '@common/environment';
import { isPublicPage } from '@common/site-pages';
import type { SitePage } from '@common/wire/website';
import type { HomePageData } from '../../data/home-page';
import { isWebAddress, publicPageUrl } from '../../data/site-links';
import { SiteWriter } from '../../data/site-writer';
import { WebDataService, type NewsListItem } from '../../data/web-data.service';
import { WebPagesService } from '../../data/web-pages.service';
import { blogSlidesHtml } from '../blog-slides';
import { waitForData } from '../loaded';
import { NewsCardComponent } from '../news-card.component';
import { pageAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { SiteHeadingComponent } from '../site-heading.component';
import { SiteWordPipe } from '../site-word.pipe';

/** The number of articles in the list beside an article. */
export const ARTICLES_BESIDE_ARTICLE = 4;
const ARTICLES_ON_HOME_PAGE = 3;

/** The club's latest articles. They are shown in columns on the home page, and in a list beside an article. */
@Component({
  selector: 'app-latest-news',
  imports: [NewsCardComponent, SiteHeadingComponent, SiteWordPipe],
  template: `
    @if (isHome()) {
      <section class="section">
        <div class="caption">
          <app-site-heading text="Latest *news*" />
          @if (allNewsUrl(); as href) {
            <a [attr.href]="href"
              ><span>{{ 'ALL NEWS' | siteWord }}</span> <i class="icon-arrow-right"></i
            ></a>
          }
        </div>
        <div class="list-news">
          @for (item of news(); track item.url) {
            <div class="news-col"><app-news-card [item]="item" /></div>
          } @empty {
            <p class="empty">{{ 'No news yet' | siteWord }}</p>
          }
        </div>
      </section>
    } @else if (news().length) {
      <div class="caption">
        <app-site-heading text="Latest *news*" />
        @if (allNewsUrl(); as href) {
          <a [attr.href]="href"
            ><span>{{ 'ALL NEWS' | siteWord }}</span> <i class="icon-arrow-right"></i
          ></a>
        }
      </div>
      <div class="list-news">
        @for (item of news(); track item.url) {
          <app-news-card [item]="item" />
        }
      </div>
    }
  `,
})
export class LatestNewsComponent extends SitePartComponent {
  private readonly webPages = inject(WebPagesService);
  private readonly webDataService = inject(WebDataService);
  private readonly writer = inject(SiteWriter);

  protected readonly isHome = computed(() => this.path().includes('latestHomeNews'));
  protected readonly news = signal<NewsListItem[]>([]);
  /** The page that the webmaster has selected for the home page's link to all news. Empty if none is selected. */
  private readonly newsUrl = signal('');
  /** The address of the news index. The link to all news leads there if the webmaster hasn't selected a page. */
  private readonly newsIndexPage = signal('');
  protected readonly allNewsUrl = computed(() => {
    const selectedHomeLink = this.isHome() ? this.newsUrl() : '';
    const page = selectedHomeLink || this.siteSettings().mainNewsPage || this.newsIndexPage();
    if (!page) return '';
    return isWebAddress(page) ? page : pageAddress(page);
  });

  override async loadData(): Promise<void> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const newsIndex = pages.find((page) => page.template === 'News index' && isPublicPage(page));
    this.newsIndexPage.set(newsIndex?.url ?? '');
    const news = await this.loadNews(newsIndex);
    if (!this.isHome()) {
      // Load one more article than is shown, because the article that somebody is reading is hidden in this list.
      this.news.set(news.slice(0, ARTICLES_BESIDE_ARTICLE + 1));
      return;
    }

    this.news.set(news.slice(0, ARTICLES_ON_HOME_PAGE));
    const homePage = pages.find(({ url }) => url === '/');
    const homePageData: HomePageData | undefined = homePage?.data;
    this.newsUrl.set(homePageData?.newsUrl ?? '');
    void this.saveBlogSlides();
  }

  private async loadNews(newsIndex: SitePage | undefined): Promise<NewsListItem[]> {
    const latestNews = await this.webDataService.latestNews(this.siteSettings());
    // `latestNews` leaves out most match reports. If a new club has no other articles yet, show those of its news
    // index.
    const usesNewsIndex = this.isHome() && !latestNews.length;
    return usesNewsIndex && newsIndex ? this.webDataService.renderNews(newsIndex) : latestNews;
  }

  /**
   * Saves the latest articles in a file, which Brivel's other websites show. Only a webmaster of Brivel's own club can
   * do this.
   */
  private async saveBlogSlides(): Promise<void> {
    const club = this.currentClub();
    const isBrivelSite = club.dravoVoucherId === Environment.brivelDravoVoucherId;
    if (!isBrivelSite || !this.writer.canEditSite(club)) return;

    const news = await this.webDataService.latestNews(this.siteSettings(), { withDescriptions: true });
    const siteUrl = Environment.publicSite || publicPageUrl(club, '').replace(/\/$/, '');
    await this.writer.writeFile(club, 'homeBlog22.html', blogSlidesHtml(news, siteUrl));
  }
}
