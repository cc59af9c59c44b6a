import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { MobileSlidesComponent } from './mobile-slides.component';

/** The stack of pages that a phone's home is where it has slides. Elsewhere nobody loads it. */
@Component({
  selector: 'app-home-slides',
  imports: [ionic],
  template: '<ion-nav class="homeBase" [root]="slides" />',
  host: { style: 'display: contents' },
})
export class HomeSlidesComponent {
  protected readonly slides = MobileSlidesComponent;
}
