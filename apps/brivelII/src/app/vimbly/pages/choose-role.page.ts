import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRole } from '@common/wire/contacts';

/** Lets the user choose a role in a team. */
@Component({
  selector: 'app-choose-role',
  imports: [ionic],
  template: `
    <ion-list>
      @for (role of roles(); track role.clubRoleId) {
        <ion-item button [detail]="false" (click)="close(role)">
          <ion-label>{{ role.name }}</ion-label>
          @if (role.clubRoleId === current()?.clubRoleId) {
            <ion-icon slot="end" name="checkmark" />
          }
        </ion-item>
      }
    </ion-list>
  `,
})
export class ChooseRoleComponent extends ModalScreen<ClubRole> {
  readonly roles = input.required<readonly ClubRole[]>();
  readonly current = input<ClubRole>();
}
