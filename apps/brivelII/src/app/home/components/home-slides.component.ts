import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { MobileSlidesComponent } from './mobile-slides.component';

/** The stack of pages for a home page with slides. It is only loaded on phones that use them. */
@Component({
  selector: 'app-home-slides',
  imports: [ionic],
  template: '<ion-nav class="homeBase" [root]="slides" />',
  host: { style: 'display: contents' },
})
export class HomeSlidesComponent {
  protected readonly slides = MobileSlidesComponent;
}
