/*
 * Draws news cards with links to further pages in one of two ways. In a preview, Angular cuts the
 * current page out of the items and counts the pages itself. Otherwise it writes template tags
 * into the markup as text, and the sites server later runs them over newsJson and page. The two
 * ways share no logic, so a change to the cards, the paging or the page size has to be made in
 * both. The tags contain the page size as a literal 12, which must match ARTICLES_PER_PAGE.
 */
import { Component, computed, input } from '@angular/core';
import type { NewsListItem } from '../data/web-data.service';
import { NewsCardComponent } from './news-card.component';
import { SiteWordPipe } from './site-word.pipe';
import { dirRoute, templateTag } from './template-tags';

/** How many articles are on each page of a list. */
export const ARTICLES_PER_PAGE = 12;

/**
 * Limited to the fields that a card shows, so a caller can preview articles without building
 * complete list items.
 */
type ArticlePreview = Pick<NewsListItem, 'title' | 'url' | 'thumb' | 'created' | 'description'>;

/** A list of news. On the published page, the sites server fills it from a file. A preview shows `items` instead. */
@Component({
  selector: 'app-site-news-list',
  imports: [NewsCardComponent, SiteWordPipe],
  template: `
    @if (preview()) {
      <div class="list-news">
        @for (item of visibleItems(); track $index) {
          <div class="news-col"><app-news-card [item]="item" /></div>
        } @empty {
          @for (place of [1, 2, 3]; track place) {
            <div class="news-col">
              <a class="news-card" href="#"
                ><div class="thumb skeleton"></div>
                <div class="des">
                  <div class="date"><span class="skeleton"></span></div>
                  <h3><span class="skeleton"></span><span class="skeleton"></span></h3>
                  <span class="button button-brand">{{ 'READ' | siteWord }}</span>
                </div></a
              >
            </div>
          }
        }
      </div>
      @if (pageNumbers().length > 1) {
        <span class="paging">
          @for (place of pageNumbers(); track place) {
            <a [attr.href]="'?viewPage' + place" [attr.aria-current]="place === vPage() ? 'page' : null">{{
              place
            }}</a>
          }
        </span>
      }
    } @else {
      <div class="list-news">
        <span class="content"
          >{{ tags.each }}
          <div class="news-col" [attr.data-tags]="tags.tags">
            <a class="news-card" [attr.href]="tags.href"
              ><div class="thumb" [attr.style]="tags.style"></div>
              <div class="des">
                {{ tags.ifText }}
                <h3 class="withDescription">{{ tags.title }}</h3>
                <div class="description">{{ tags.description }}</div>
                {{ tags.otherwise }}
                <div class="date">{{ tags.created }}</div>
                <h3>{{ tags.title }}</h3>
                {{ tags.end }}
                <span class="button button-brand">{{ 'READ' | siteWord }}</span>
              </div></a
            >
          </div>
          {{ tags.end }}</span
        >
      </div>
      {{ tags.ifNone }}
      <p class="empty">
        <b>{{ 'No news yet' | siteWord }}</b>{{ 'You’ll find the club’s news here.' | siteWord }}
      </p>
      {{ tags.end }} {{ tags.ifPages }}
      <span class="paging">
        {{ tags.eachPage }} {{ tags.ifOpen }}
        <a aria-current="page" [attr.href]="tags.pageHref">{{ tags.pageNumber }}</a>
        {{ tags.otherwise }}
        <a [attr.href]="tags.pageHref">{{ tags.pageNumber }}</a>
        {{ tags.end }} {{ tags.end }}
      </span>
      {{ tags.end }}
    }
  `,
})
export class SiteNewsListComponent {
  /**
   * Selects the branch of the template. If false, items and vPage have no effect, because the
   * server's own variables take their place.
   */
  readonly preview = input.required<boolean>();
  /** The articles for a preview. */
  readonly items = input<ArticlePreview[]>([]);
  /**
   * The page to preview, counted from 1.
   */
  readonly vPage = input(1);

  /**
   * With 30 articles, page 2 starts at index 12 and shows indexes 12 to 23, and page 3 shows the
   * last 6. A page past the end gives an empty list, for which the template draws three grey
   * placeholder cards, just as it does without any articles.
   */
  protected readonly visibleItems = computed(() => {
    const start = (this.vPage() - 1) * ARTICLES_PER_PAGE;
    return this.items().slice(start, start + ARTICLES_PER_PAGE);
  });
  /**
   * Rounds up so that a partly filled last page counts: 30 articles give 1, 2 and 3. Up to 12
   * articles give at most one number, and the template then leaves out the paging.
   */
  protected readonly pageNumbers = computed(() => {
    const pageCount = Math.ceil(this.items().length / ARTICLES_PER_PAGE);
    return Array.from({ length: pageCount }, (_, index) => index + 1);
  });

  /**
   * Pieces of server code that only work in the order in which the template places them. Each tag
   * that opens a brace needs its own "end", and "otherwise" must stand between an "if" tag and its
   * "end". On page 2 of 30 articles, the loop runs from index 12 to 23. The address loses its
   * leading slash because the route before it already ends with one. The tag is read through
   * "locals" since a plain newsTag would throw an error on lists where it isn't defined.
   */
  protected readonly tags = {
    each: templateTag(
      '<% for(var i=((page - 1) * 12);i < (newsJson.length < (page * 12) ? newsJson.length : (page * 12)); i++) { %>',
    ),
    href: `${dirRoute}/${templateTag('<%= encodeURI(newsJson[i].url.replace(/^\\//, "")) %>')}`,
    // The address is part of a style within an attribute. Escape it for CSS here. The sites server then escapes it for
    // the attribute.
    style: `background: url(${templateTag('<%= newsJson[i].thumb ? JSON.stringify(newsJson[i].thumb) : "" %>')})`,
    tags: templateTag('<%= newsJson[i].tags %>'),
    title: templateTag('<%= newsJson[i].title %>'),
    created: templateTag('<%= newsJson[i].created %>'),
    description: templateTag('<%= newsJson[i].description %>'),
    ifText: templateTag('<% if (newsJson[i].description) { %>'),
    ifNone: templateTag('<% if (!newsJson.length) { %>'),
    ifPages: templateTag('<% if (newsJson.length > 12) { %>'),
    eachPage: templateTag('<% for (var n = 1; n <= Math.ceil(newsJson.length / 12); n++) { %>'),
    ifOpen: templateTag('<% if (n === page) { %>'),
    pageHref: `?viewPage${templateTag('<%= n %>')}${templateTag('<%= locals.newsTag ? "&tag=" + encodeURIComponent(newsTag) : "" %>')}`,
    pageNumber: templateTag('<%= n %>'),
    otherwise: templateTag('<% } else { %>'),
    end: templateTag('<% } %>'),
  };
}
