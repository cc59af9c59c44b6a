import { Component } from '@angular/core';
import { pageAddress } from './site-address';
import { SiteWordPipe } from './site-word.pipe';

/** In place of what is not there, or no longer. */
@Component({
  selector: 'app-site-not-found',
  imports: [SiteWordPipe],
  template: `
    <section class="not-found" id="content">
      <h1>{{ 'Offside' | siteWord }}</h1>
      <p>
        {{
          'This page is not where you thought it would be. It may have moved, or the season is over.'
            | siteWord
        }}
      </p>
      <div class="links">
        <a class="button-brand" [attr.href]="home">{{ 'To the start' | siteWord }}</a>
      </div>
    </section>
  `,
})
export class SiteNotFoundComponent {
  protected readonly home = pageAddress('/');
}
