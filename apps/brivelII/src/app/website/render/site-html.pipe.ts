import { Pipe, type PipeTransform } from '@angular/core';
import type { SafeHtml } from '@angular/platform-browser';
import { markupNodes } from '@app/platform/data/markup';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { dirRoute } from './template-tags';

/** How the editor stores a link to another page of the same site; browsers escape some of it. */
const storedRoute = /^(<|%3C)%=( |%20)dirRoute( |%20)%(>|%3E)\/*/i;

/** What people wrote with formatting, for a published page: `[innerHTML]="block.blockData | siteHtml"`. */
@Pipe({ name: 'siteHtml' })
export class SiteHtmlPipe implements PipeTransform {
  private readonly safe = new SafePipe();

  transform(text: string | null | undefined): SafeHtml {
    if (!text?.includes('dirRoute')) return this.safe.transform(text, 'html');
    const box = document.createElement('div');
    box.append(markupNodes(text));
    for (const link of box.querySelectorAll('a[href]')) {
      const address = link.getAttribute('href') ?? '';
      if (storedRoute.test(address))
        link.setAttribute(
          'href',
          address.replace(storedRoute, () => `${dirRoute}/`),
        );
    }
    return this.safe.transform(box.innerHTML, 'html');
  }
}
