import { Directive, effect, inject, input } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';

/** Scrolls a page with several steps to its top when it shows another one. */
@Directive({ selector: 'ion-content[appStep]' })
export class StepDirective {
  readonly appStep = input.required<unknown>();

  constructor() {
    const content = inject(IonContent);
    effect(() => {
      this.appStep();
      void content.scrollToTop();
    });
  }
}
