import { markup, type Markup } from '@app/platform/data/markup';
import { withoutLeadingSlash } from '../data/site-links';
import type { NewsListItem } from '../data/web-data.service';

/** The number of articles that are shown side by side. */
const SLIDE_COUNT = 4;

const arrowIcon = markup`<svg width="20" height="12" viewBox="0 0 20 12"><path fill="#0DAD9C" d="M13.5 0 12 1.4 15.7 5H0v2h15.7L12 10.6l1.5 1.4L20 6z"/></svg>`;

/**
 * Creates slides with the latest articles, which are shown on Brivel's other websites. `siteUrl` is the address of the
 * website with the articles.
 */
export function blogSlidesHtml(news: readonly NewsListItem[], siteUrl: string): string {
  const articles = news.slice(0, SLIDE_COUNT);
  const slides = articles.map((article, index) => {
    const isLast = index === SLIDE_COUNT - 1;
    return slideMarkup(article, siteUrl, isLast).value;
  });
  return slides.join('');
}

/**
 * The slide of an article. The last slide also has a link to all articles, which phones show in place of the article.
 */
function slideMarkup(article: NewsListItem, siteUrl: string, isLast: boolean): Markup {
  const articleUrl = `${siteUrl}/${encodeURI(withoutLeadingSlash(article.url))}`;
  const articleClass = isLast ? 'blogLink item item-fix hide-mobile' : 'blogLink item';
  const text = markup`<h3>${article.title}</h3><p class="card-text">${article.description ?? ''}</p><span>${article.created}</span>`;
  const allArticlesLink = isLast
    ? markup`<a class="blogLink item item-fix hide-desktop" href="${siteUrl}/blog"><div class="readmore">Read more ${arrowIcon}</div></a>`
    : markup``;
  return markup`<div class="swiper-slide"><a class="${articleClass}" href="${articleUrl}"><div class="thumb"><img src="${article.thumb ?? ''}" alt=""></div><div class="des">${text}</div></a>${allArticlesLink}</div>`;
}
