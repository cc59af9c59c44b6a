/*
 * Draws a list of tags whose conditions, loop and values are template tags, which run on the sites
 * server and not in Angular. `tags.end` appears twice in the markup: first it closes the loop,
 * then the condition.
 */
import { Component, inject } from '@angular/core';
import { SiteLanguageService } from './site-language.service';
import { SiteWordPipe } from './site-word.pipe';
import { templateTag } from './template-tags';

/** Filters the news by a tag. The sites server fills in the available tags. */
@Component({
  selector: 'app-news-filter',
  imports: [SiteWordPipe],
  template: `{{ tags.ifTags }}
    <details class="choose">
      <summary class="filter">{{ tags.chosen }} <i class="icon-filter"></i></summary>
      <div>
        <a href="?">{{ 'All news' | siteWord }}</a>
        {{ tags.each }}
        <a [attr.href]="tags.href">{{ tags.tag }}</a>
        {{ tags.end }}
      </div>
    </details>
    {{ tags.end }}`,
})
export class NewsFilterComponent {
  /**
   * Label of the filter while no tag is chosen.
   */
  private readonly filter = inject(SiteLanguageService).translate('Filter');
  /**
   * `JSON.stringify` turns the label into a quoted literal, so a quotation mark in a translation
   * can't break the expression. `locals.newsTags` avoids an error on pages without tags, and
   * encoding keeps a tag such as "A & B" in one parameter.
   */
  protected readonly tags = {
    ifTags: templateTag('<% if (locals.newsTags && newsTags.length) { %>'),
    chosen: templateTag(`<%= newsTag || ${JSON.stringify(this.filter)} %>`),
    each: templateTag('<% for (var t = 0; t < newsTags.length; t++) { %>'),
    href: `?tag=${templateTag('<%= encodeURIComponent(newsTags[t]) %>')}`,
    tag: templateTag('<%= newsTags[t] %>'),
    end: templateTag('<% } %>'),
  };
}
