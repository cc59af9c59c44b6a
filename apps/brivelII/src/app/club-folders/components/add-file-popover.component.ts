/*
 * Shows two choices and passes a click on to the parent as an event, without adding anything or
 * closing itself.
 */
import { Component, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A menu to add something to a folder. */
@Component({
  selector: 'app-add-file-popover',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-item button [detail]="false" (click)="addFile.emit()">
        <ion-icon slot="start" name="cloud-upload-outline" />
        <ion-label>{{ 'clubFolders.addFile' | translate }}</ion-label>
      </ion-item>
      <ion-item button [detail]="false" (click)="createFolder.emit()">
        <ion-icon slot="start" name="folder-open-outline" />
        <ion-label>{{ 'clubFolders.createFolder' | translate }}</ion-label>
      </ion-item>
    </ion-list>
  `,
})
export class AddFilePopoverComponent {
  /**
   * Neither output carries a value, so the parent must know itself which folder the new file or
   * folder belongs to.
   */
  readonly addFile = output();
  readonly createFolder = output();
}
