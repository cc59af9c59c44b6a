/*
 * Lists the given teams with their icons and closes with the clicked one, without a separate step
 * to confirm. The result wraps the whole label object, not just its id.
 */
import { Component, input } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';

/** Lets the user choose a team. */
@Component({
  selector: 'app-team-list-dropdown',
  imports: [ionic, ContactLabelIconComponent],
  template: `
    <ion-list>
      @for (team of teamsList(); track team.contactLabelId) {
        <ion-item button [detail]="false" (click)="close({ pickedTeam: team })">
          <app-contact-label-icon slot="start" [contactLabel]="team" />
          <ion-label>{{ team.name }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class TeamListDropdownComponent extends ModalScreen<{ pickedTeam: ContactLabel }> {
  /**
   * Rows keep this order and are tracked by contactLabelId, so ids must be unique. An empty list
   * shows no rows and no message.
   */
  readonly teamsList = input.required<readonly ContactLabel[]>();
}
