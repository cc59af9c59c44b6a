import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A placeholder beside a list in which nothing is selected. A route can set the inputs through its `data`. */
@Component({
  selector: 'app-nothing-selected',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content [scrollY]="false">
      <div>
        <ion-icon [name]="icon()" aria-hidden="true" />
        @if (hint(); as hint) {
          <p>{{ hint | translate }}</p>
        }
      </div>
    </ion-content>
  `,
  styles: `
    div {
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-3);
      block-size: 100%;
      color: var(--ink-soft);
    }
    ion-icon {
      font-size: 160px;
      color: var(--line);
    }
  `,
})
export class NothingSelectedComponent {
  readonly icon = input<string>('people');
  /** The translation key of a hint, such as "Choose a member". */
  readonly hint = input('');
}
