/*
 * Shows a message in place of missing content, with a link to the home page and any further links
 * from the caller. Those links are tracked by their address, so each address should occur only
 * once.
 */
import { Component, input } from '@angular/core';
import { pageAddress } from './site-address';
import { SiteWordPipe } from './site-word.pipe';

/** Tells the visitor that the page or its content doesn't exist. */
@Component({
  selector: 'app-site-not-found',
  imports: [SiteWordPipe],
  template: `
    <section class="not-found" id="content">
      <h1>{{ 'Offside' | siteWord }}</h1>
      <p>
        {{ 'We couldn’t find this page. It may have moved, or the season may be over.' | siteWord }}
      </p>
      <div class="links">
        <a class="button-brand" [attr.href]="home">{{ 'Go to the home page' | siteWord }}</a>
        @for (link of links(); track link.href) {
          <a class="button-border" [attr.href]="link.href">{{ link.text }}</a>
        }
      </div>
      @if (picture(); as source) {
        <img [attr.src]="source" alt="" />
      }
    </section>
  `,
})
export class SiteNotFoundComponent {
  /** Links that may help the visitor. */
  readonly links = input<{ text: string; href: string }[]>([]);
  /**
   * Without an address, the image is left out completely.
   */
  readonly picture = input<string>();

  /**
   * No input affects this address, so it is worked out once.
   */
  protected readonly home = pageAddress('/');
}
