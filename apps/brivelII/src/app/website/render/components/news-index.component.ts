/*
 * Loads the news items for a page and shows them as a list inside the site's frame and banner,
 * with a filter that is left out in preview. The items go into one signal, and both the template
 * and extraFile read it. The list on the page and the extra file therefore hold the same articles,
 * provided that loadData has finished first.
 */
import { Component, inject, signal } from '@angular/core';
import { createNewsFile, type NewsListItem, WebDataService } from '../../data/web-data.service';
import { NewsFilterComponent } from '../news-filter.component';
import { SiteBannerComponent } from '../site-banner.component';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteNewsListComponent } from '../site-news-list.component';

/** A list of articles with twelve on each page. */
@Component({
  selector: 'app-news-index',
  imports: [NewsFilterComponent, SiteBannerComponent, SiteFrameComponent, SiteNewsListComponent],
  template: `
    <app-site-frame>
      <section class="news" id="content">
        <app-site-banner [page]="page()" [siteSettings]="siteSettings()" [club]="club()">
          @if (!preview()) {
            <app-news-filter />
          }
        </app-site-banner>
        <section class="news-middle">
          <div class="container">
            @if (page().data.newsIndexTag; as tag) {
              <div class="caption">
                <p role="heading" aria-level="2">{{ tag }}</p>
              </div>
            }
            <app-site-news-list [preview]="preview()" [items]="newsPages()" [vPage]="vPage()" />
          </div>
        </section>
      </section>
    </app-site-frame>
  `,
})
export class NewsIndexComponent extends SitePageComponent {
  private readonly webDataService = inject(WebDataService);

  readonly bodyClass = 'news-page';
  /**
   * Empty until loadData has finished. An extra file created before then would contain no
   * articles, and no error would point to it.
   */
  protected readonly newsPages = signal<NewsListItem[]>([]);

  override async loadData(): Promise<void> {
    this.newsPages.set(await this.webDataService.renderNews(this.page()));
  }

  override extraFile() {
    return createNewsFile(this.page().url, this.newsPages());
  }
}
