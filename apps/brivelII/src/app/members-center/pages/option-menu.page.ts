/*
 * Draws a button for each option and passes the value of the tapped one to the close method
 * inherited from ModalScreen. Labels are translation keys, and an icon is optional. Values should
 * be unique, because the loop tracks its items by them.
 */
import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { MenuOption } from '../reg-forms.screens';

/** A small menu. Closes with the chosen value. */
@Component({
  selector: 'app-option-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option.value) {
          <ion-item button [detail]="false" (click)="close(option.value)">
            @if (option.icon) {
              <ion-icon slot="start" [name]="option.icon" />
            }
            <ion-label>{{ option.label | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class OptionMenuPage extends ModalScreen<string> {
  readonly options = input.required<MenuOption[]>();
}
