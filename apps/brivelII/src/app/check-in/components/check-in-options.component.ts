/*
 * Lists the people it is given, with picture and first name, and closes the modal with the one
 * that is tapped. It records nothing itself; the caller starts the check-in with the result.
 */
import { Component, input } from '@angular/core';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** A menu in which the person chooses the family member who checks in. */
@Component({
  selector: 'app-check-in-options',
  imports: [ionic, UserImageComponent],
  template: `
    <ion-list>
      @for (person of checkInsRequired(); track person.userAccountId) {
        <ion-item button [detail]="false" (click)="close(person)">
          <app-user-image slot="start" [contact]="person" />
          <ion-label>{{ person.firstName }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class CheckInOptionsComponent extends ModalScreen<Contact | CurrentUser> {
  /**
   * Rows are tracked by `userAccountId`, so each person should be in the list once.
   */
  readonly checkInsRequired = input.required<(Contact | CurrentUser)[]>();
}
