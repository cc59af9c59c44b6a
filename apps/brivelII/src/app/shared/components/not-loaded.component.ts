import { booleanAttribute, Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * In the place of what could not be loaded: says so, and lets the person try again. With `partly` it is a line above
 * the rest, which is there.
 */
@Component({
  selector: 'app-not-loaded',
  imports: [ionic, TranslatePipe],
  template: `
    <div [class]="partly() ? 'line' : 'empty'">
      <p>{{ (partly() ? 'shared.partlyLoaded' : 'shared.notLoaded') | translate }}</p>
      <ion-button [size]="partly() ? 'small' : undefined" fill="outline" (click)="again.emit()">
        {{ 'shared.tryAgain' | translate }}
      </ion-button>
    </div>
  `,
  styles: `
    .line {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
    }
    .line p {
      margin: 0;
    }
    .line ion-button {
      flex: none;
    }
  `,
})
export class NotLoadedComponent {
  readonly partly = input(false, { transform: booleanAttribute });
  readonly again = output<void>();
}
