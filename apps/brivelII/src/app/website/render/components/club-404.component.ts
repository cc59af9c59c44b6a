import { Component, inject } from '@angular/core';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteLanguageService } from '../site-language.service';
import { SiteNotFoundComponent } from '../site-not-found.component';

/** For addresses at which there is nothing. */
@Component({
  selector: 'app-club404',
  imports: [SiteFrameComponent, SiteNotFoundComponent],
  template: `
    <app-site-frame>
      <app-site-not-found />
    </app-site-frame>
  `,
})
export class Club404Component extends SitePageComponent {
  readonly bodyClass = 'not-found-page';
  private readonly language = inject(SiteLanguageService);

  override title(): string {
    return this.language.wordFor(this.page().title);
  }
}
