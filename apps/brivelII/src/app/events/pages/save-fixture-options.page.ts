/*
 * Lists the actions for one match and closes with the name of the tapped one, so the opener has to
 * carry out the action itself. Once the match is saved, every entry but the preview is disabled.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { SaveFixtureChoice } from '../events.screens';

/** The menu for one match of an imported table. */
@Component({
  selector: 'app-save-fixs-import-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options; track option.name) {
          <ion-item
            button
            [detail]="false"
            [disabled]="saved() && option.name !== 'preview'"
            (click)="close(option.name)"
          >
            <ion-icon slot="start" [name]="option.icon" />
            <ion-label [color]="option.name === 'delete' ? 'danger' : undefined">{{
              'fixtures.options.' + option.name | translate
            }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class SaveFixturesImportOptionsComponent extends ModalScreen<SaveFixtureChoice> {
  /** Whether the match is already in the calendar. */
  readonly saved = input(false);

  protected readonly options: { name: SaveFixtureChoice; icon: string }[] = [
    { name: 'save', icon: 'save-outline' },
    { name: 'saveAll', icon: 'arrow-down-outline' },
    { name: 'delete', icon: 'trash-outline' },
    { name: 'preview', icon: 'eye-outline' },
  ];
}
