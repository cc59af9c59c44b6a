import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** Stands beside a list until something in it is chosen. A route names the icon in its data. */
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
  /** What there is to do, in the route's data as well. */
  readonly hint = input('');
}
