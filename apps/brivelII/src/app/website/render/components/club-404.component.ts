import { Component } from '@angular/core';
import { pageAddress } from '../site-address';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';

/** For addresses at which there is nothing. */
@Component({
  selector: 'app-club404',
  imports: [SiteFrameComponent],
  template: `
    <app-site-frame>
      <section class="not-found" id="content">
        <h1>Offside</h1>
        <p>This page is not where you thought it would be. It may have moved, or the season is over.</p>
        <div class="links"><a class="button-brand" [attr.href]="home">To the start</a></div>
      </section>
    </app-site-frame>
  `,
})
export class Club404Component extends SitePageComponent {
  readonly bodyClass = 'not-found-page';
  protected readonly home = pageAddress('/');
}
