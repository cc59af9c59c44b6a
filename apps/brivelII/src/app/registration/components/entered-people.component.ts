import { Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';

/** Who of a family is entered so far, each to be changed. */
@Component({
  selector: 'app-entered-people',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="card list">
      @for (person of people(); track $index) {
        <div class="row">
          <strong class="clip">{{ person.fullName }}</strong>
          <ion-button
            fill="clear"
            [attr.aria-label]="'createProfilePage.edit' | translate: { name: person.firstName }"
            (click)="edit.emit($index)"
            >{{ 'clubRegPage5.edit' | translate }}</ion-button
          >
        </div>
      }
    </div>
  `,
  styles: `
    .row {
      display: flex;
      align-items: center;
      padding: var(--space-2) var(--space-2) var(--space-2) var(--space-4);
    }
    strong {
      flex: 1;
    }
  `,
})
export class EnteredPeopleComponent {
  readonly people = input.required<readonly RegistrationPerson[]>();
  /** The place of who is to be changed. */
  readonly edit = output<number>();
}
