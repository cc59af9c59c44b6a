import { Component, output } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cloudUploadOutline, folderOpenOutline } from 'ionicons/icons';

/** What can be added to a folder. */
@Component({
  selector: 'app-add-file-popover',
  imports: [IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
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
  readonly addFile = output();
  readonly createFolder = output();

  constructor() {
    addIcons({ cloudUploadOutline, folderOpenOutline });
  }
}
