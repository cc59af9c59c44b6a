import { Component, input, linkedSignal } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ModalScreen } from '@app/shared/modal.service';
import type { SessionFolder } from '@common/wire/club-folders';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamLocksComponent } from '../components/team-locks.component';

@Component({
  selector: 'app-lock-folder',
  imports: [
    IonButton,
    IonContent,
    IonFooter,
    IonToolbar,
    TeamLocksComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  template: `
    <app-vimbly-header [otherTitle]="'clubFolders.whoSees' | translate" [swipeClose]="false" />
    <ion-content>
      <p class="clip">{{ folder().folderName }}</p>
      <app-team-locks [(chosen)]="teams" />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(teams())">{{ 'Save' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class LockFolderPage extends ModalScreen<number[]> {
  readonly folder = input.required<SessionFolder>();

  protected readonly teams = linkedSignal(() => this.folder().contactLabelIds);
}
