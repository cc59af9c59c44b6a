/*
 * Offers two choices, true for a horizontal menu and false for a vertical one, and closes the
 * modal with the tapped value. Nothing is saved here, so acting on the answer is up to whoever
 * opened the modal.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets the webmaster choose whether the menu is above the pages or beside them. */
@Component({
  selector: 'app-menu-settings',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list role="radiogroup" [attr.aria-label]="'website.builder.menuSettings' | translate">
        @for (choice of [true, false]; track choice) {
          <ion-item button [detail]="false" (click)="close(choice)">
            <ion-label>{{
              (choice ? 'website.builder.horizontal' : 'website.builder.vertical') | translate
            }}</ion-label>
            @if (choice === horizontal()) {
              <ion-icon slot="end" name="checkmark" />
            }
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class MenuSettingsComponent extends ModalScreen<boolean> {
  /**
   * Only decides which item has the checkmark. Tapping the checked item also closes the modal with
   * its value.
   */
  readonly horizontal = input.required<boolean>();
}
