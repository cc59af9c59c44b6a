/*
 * Draws one article as a single link with its picture, title and an optional description. The date
 * appears just when there is no description.
 */
import { Component, computed, input } from '@angular/core';
import type { NewsListItem } from '../data/web-data.service';
import { cssPictureUrl, pageAddress } from './site-address';
import { SiteWordPipe } from './site-word.pipe';

/** An article in a list of news. */
@Component({
  selector: 'app-news-card',
  imports: [SiteWordPipe],
  template: `<a class="news-card" [attr.href]="href()"
    ><div class="thumb" [style.background]="picture()"></div>
    <div class="des">
      @if (!item().description) {
        <div class="date">{{ item().created }}</div>
      }
      <h3 [class.withDescription]="item().description">{{ item().title }}</h3>
      @if (item().description; as text) {
        <div class="description">{{ text }}</div>
      }
      <span class="button button-brand">{{ 'READ' | siteWord }}</span>
    </div></a
  >`,
})
export class NewsCardComponent {
  /**
   * Limited to the fields that the card draws, so a caller can pass any object that has these
   * five.
   */
  readonly item = input.required<Pick<NewsListItem, 'title' | 'url' | 'thumb' | 'created' | 'description'>>();
  protected readonly href = computed(() => pageAddress(this.item().url));
  /**
   * Falls back to an empty `url()` if the article has no usable picture, so the style is set in
   * either case.
   */
  protected readonly picture = computed(() => cssPictureUrl(this.item().thumb) ?? 'url()');
}
