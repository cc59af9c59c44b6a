import { markup, type Markup } from '@app/platform/data/markup';
import { withoutLeadingSlash } from '../data/site-links';
import type { NewsListItem } from '../data/web-data.service';

/** How many articles are shown side by side. */
const SLIDES = 4;

const arrow = markup`<svg width="20" height="12" viewBox="0 0 20 12"><path fill="#0DAD9C" d="M13.5 0 12 1.4 15.7 5H0v2h15.7L12 10.6l1.5 1.4L20 6z"/></svg>`;

/**
 * Creates slides with the latest articles, for Brivel's other websites. `site` is the address of the website with the
 * articles.
 */
export function blogSlides(news: readonly NewsListItem[], site: string): string {
  return news
    .slice(0, SLIDES)
    .map((item, place): Markup => {
      const isLast = place === SLIDES - 1;
      const more = isLast
        ? markup`<a class="blogLink item item-fix hide-desktop" href="${site}/blog"><div class="readmore">Read more ${arrow}</div></a>`
        : markup``;
      const look = isLast ? 'blogLink item item-fix hide-mobile' : 'blogLink item';
      const text = markup`<h3>${item.title}</h3><p class="card-text">${item.description ?? ''}</p><span>${item.created}</span>`;
      return markup`<div class="swiper-slide"><a class="${look}" href="${site}/${encodeURI(withoutLeadingSlash(item.url))}"><div class="thumb"><img src="${item.thumb ?? ''}" alt=""></div><div class="des">${text}</div></a>${more}</div>`;
    })
    .map(({ value }) => value)
    .join('');
}
