/*
 * Wraps the standard header, adds a help button and schedules the offer of a tutorial. The button
 * shows the tutorial directly, while the timer leaves it to the tour service whether to open it.
 * The timer starts after the first render and is cancelled when the component is destroyed.
 */
import {
  afterNextRender,
  Component,
  DestroyRef,
  ElementRef,
  inject,
  input,
  numberAttribute,
} from '@angular/core';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteTourService } from '../data/site-tour.service';

/**
 * The header of the pages for webmasters, with a button for the tutorial. On the first visit, the tutorial opens by
 * itself after `tutorialDelay` milliseconds.
 */
@Component({
  selector: 'app-site-head',
  imports: [ionic, StandardHeaderComponent, TranslatePipe],
  template: `
    <app-standard-header
      [backButton]="true"
      [parentTitleKey]="parentTitle()"
      [defaultHref]="defaultBackUrl()"
      [title]="heading() | translate"
    >
      <ng-content />
      <ion-button
        fill="clear"
        [attr.aria-label]="'siteTutorial.heading' | translate"
        (click)="tours.showTutorial(tutorial())"
      >
        <ion-icon slot="icon-only" name="help-circle-outline" />
      </ion-button>
      <ng-content select="ion-button" />
    </app-standard-header>
  `,
})
export class SiteHeadComponent {
  protected readonly tours = inject(SiteTourService);

  readonly heading = input.required<string>();
  readonly tutorial = input.required<SiteTutorialView>();
  readonly defaultBackUrl = input('/app/website');
  readonly parentTitle = input('website.heading');
  /**
   * The transform allows a plain attribute in a template, where the value arrives as text: "500"
   * becomes 500.
   */
  readonly tutorialDelay = input(0, { transform: numberAttribute });

  constructor() {
    // Handed to the tour service with the offer. `inject` works here only because the constructor
    // runs in an injection context.
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    let tutorialTimer: ReturnType<typeof setTimeout>;
    // Required inputs can't be read in the constructor yet, as they have no value there. After the
    // render they are set.
    afterNextRender(() => {
      const offerTutorial = () => void this.tours.offerTutorial(this.tutorial(), element);
      tutorialTimer = setTimeout(offerTutorial, this.tutorialDelay());
    });
    // Keeps the tutorial from being offered after the user has left the page. If no timer was
    // started, `clearTimeout` gets undefined and does nothing.
    inject(DestroyRef).onDestroy(() => clearTimeout(tutorialTimer));
  }
}
