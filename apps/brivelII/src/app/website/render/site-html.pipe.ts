/*
 * Points the page links in a stored text at the site's directory route, then passes the result
 * through SafePipe as 'html' for binding; null or undefined is treated as an empty text.
 */
import { Pipe, type PipeTransform } from '@angular/core';
import type { SafeHtml } from '@angular/platform-browser';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { replacePageLinks } from '../data/page-links';
import { dirRoute } from './template-tags';

/** Formatted text for a published page: `[innerHTML]="block.blockData | siteHtml"`. */
@Pipe({ name: 'siteHtml' })
export class SiteHtmlPipe implements PipeTransform {
  private readonly safe = new SafePipe();

  transform(text: string | null | undefined): SafeHtml {
    const linked = replacePageLinks(text ?? '', (link, page) =>
      link.setAttribute('href', `${dirRoute}/${page}`),
    );
    return this.safe.transform(linked, 'html');
  }
}
