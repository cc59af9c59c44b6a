/*
 * Shows a button for each helper below the content that the parent puts inside. A tap only emits
 * the helper's page link, so the parent has to open it. Every helper needs a link in helperLinks
 * and a text under "search.ask.".
 */
import { Component, input, output } from '@angular/core';
import type { PageLink } from '@app/home/data/goto-page.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { type Helper, helperLinks } from '../data/helpers';

/** Says whom people can ask if they don't find what they are looking for. */
@Component({
  selector: 'app-ask-somebody',
  imports: [ionic, TranslatePipe],
  template: `
    <ng-content />
    <div class="helpers">
      @for (helper of helpers(); track helper) {
        <ion-button size="small" fill="outline" (click)="chosen.emit(helperLinks[helper])">
          {{ 'search.ask.' + helper | translate }}
        </ion-button>
      }
    </div>
  `,
  styles: `
    :host {
      display: grid;
      justify-items: center;
      gap: var(--space-2);
      padding-inline: var(--space-2);
      text-align: center;
    }
    .helpers {
      display: flex;
      flex-wrap: wrap;
      justify-content: center;
      gap: var(--space-2);
    }
  `,
})
export class AskSomebodyComponent {
  readonly helpers = input.required<readonly Helper[]>();
  readonly chosen = output<PageLink>();
  /**
   * Templates can only read members of their class, so the imported constant is repeated here.
   */
  protected readonly helperLinks = helperLinks;
}
