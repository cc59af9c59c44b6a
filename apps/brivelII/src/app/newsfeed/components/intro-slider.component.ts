import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** Welcomes members to a feed in which little was written yet. */
@Component({
  selector: 'app-intro-slider',
  imports: [ionic, TranslatePipe],
  template: `
    <p>{{ 'introSlides.playerWelcome' | translate }}</p>
    <ul tabindex="0">
      @for (icon of icons; track icon) {
        <li>
          <span class="avatar"><ion-icon [name]="icon" /></span>
          <h3>{{ 'introSlides.slide' + ($index + 1) + 'Head' | translate }}</h3>
          <p>{{ 'introSlides.slide' + ($index + 1) + 'Msg' | translate }}</p>
        </li>
      }
    </ul>
  `,
  styles: `
    ul {
      display: flex;
      gap: var(--space-3);
      margin: var(--space-3) calc(-1 * var(--space-4)) 0;
      padding-inline: var(--space-4);
      overflow-x: auto;
      scroll-snap-type: x mandatory;
      scroll-padding: var(--space-4);
      scrollbar-width: none;
    }
    li {
      flex: none;
      display: grid;
      align-content: start;
      gap: var(--space-2);
      inline-size: 78%;
      padding: var(--space-4);
      border-radius: var(--radius-control);
      background: var(--sunk);
      scroll-snap-align: start;
    }
    h3 {
      font: var(--text-name);
    }
    li p {
      color: var(--ink-soft);
      font: var(--text-small);
    }
  `,
  host: { '(click)': '$event.stopPropagation()' },
})
export class IntroSliderComponent {
  protected readonly icons = [
    'calendar-outline',
    'chatbubbles-outline',
    'people-outline',
    'newspaper-outline',
    'gift-outline',
  ];
}
