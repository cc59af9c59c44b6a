import { markup, type Markup } from '@app/platform/data/markup';
import { withoutLeadingSlash } from '../data/site-links';
import type { NewsListItem } from '../data/web-data.service';

/** How many articles are shown side by side. */
const SLIDE_COUNT = 4;

const arrowIcon = markup`<svg width="20" height="12" viewBox="0 0 20 12"><path fill="#0DAD9C" d="M13.5 0 12 1.4 15.7 5H0v2h15.7L12 10.6l1.5 1.4L20 6z"/></svg>`;

/**
 * Creates slides with the latest articles, for Brivel's other websites. `siteUrl` is the address of the website with
 * the articles.
 */
export function blogSlidesHtml(news: readonly NewsListItem[], siteUrl: string): string {
  return news
    .slice(0, SLIDE_COUNT)
    .map((item, place): Markup => {
      const isLast = place === SLIDE_COUNT - 1;
      const more = isLast
        ? markup`<a class="blogLink item item-fix hide-desktop" href="${siteUrl}/blog"><div class="readmore">Read more ${arrowIcon}</div></a>`
        : markup``;
      const look = isLast ? 'blogLink item item-fix hide-mobile' : 'blogLink item';
      const text = markup`<h3>${item.title}</h3><p class="card-text">${item.description ?? ''}</p><span>${item.created}</span>`;
      return markup`<div class="swiper-slide"><a class="${look}" href="${siteUrl}/${encodeURI(withoutLeadingSlash(item.url))}"><div class="thumb"><img src="${item.thumb ?? ''}" alt=""></div><div class="des">${text}</div></a>${more}</div>`;
    })
    .map(({ value }) => value)
    .join('');
}
