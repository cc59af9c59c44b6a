import { Component, inject } from '@angular/core';
import { pageAddress } from '../site-address';
import { SiteLanguageService } from '../site-language.service';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteWordPipe } from '../site-word.pipe';

/** For addresses at which there is nothing. */
@Component({
  selector: 'app-club404',
  imports: [SiteFrameComponent, SiteWordPipe],
  template: `
    <app-site-frame>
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
    </app-site-frame>
  `,
})
export class Club404Component extends SitePageComponent {
  readonly bodyClass = 'not-found-page';
  protected readonly home = pageAddress('/');
  private readonly language = inject(SiteLanguageService);

  override title(): string {
    return this.language.wordFor(this.page().title);
  }
}
